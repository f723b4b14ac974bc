/*
 * Checks `agentOverview` with one set of records judged at the fixed time `NOW`, so that expiry
 * doesn't depend on when the test runs. The grants are listed out of order on purpose of the
 * sorting: neither their ids nor their positions give the expected result.
 */
import { expect, it } from 'vitest'
import { AGENT, aGrant, anAccessRequest, anApproval, anEvent, aToken, inHours, NOW } from '../test/agent-records.ts'
import { agentOverview } from './agent-overview.ts'

it('lists agents that can do something now, the most recently active first', () => {
  const overview = agentOverview(
    {
      grants: [
        aGrant({ id: '1', agentId: 'quiet-b' }),
        aGrant({ id: '2', agentId: 'early' }),
        aGrant({ id: '3', agentId: 'late' }),
        aGrant({ id: '4', agentId: 'late' }),
        aGrant({ id: '5', agentId: 'quiet-a' }),
        aGrant({ id: '6', agentId: 'expired', expiresAt: inHours(-1) }),
        aGrant({ id: '7', agentId: 'used-up', usedCount: 5 }),
      ],
      bindings: {},
      approvals: [anApproval(), anApproval({ id: 'answered', status: 'denied' })],
      accessRequests: [anAccessRequest()],
      audit: [
        anEvent({ agentId: 'late', createdAt: inHours(-1) }),
        anEvent({ agentId: 'early', createdAt: inHours(-2) }),
        anEvent({ agentId: 'late', createdAt: inHours(-3) }),
      ],
      tokens: [aToken(), aToken({ credentialId: 'expired', expiresAt: inHours(-1) })],
    },
    NOW,
  )
  // `late` acted one hour ago and `early` two; the older event of `late` changes nothing. The
  // other three have no events and follow by id, `AGENT` through its token alone.
  expect(overview.agentIds).toEqual(['late', 'early', AGENT, 'quiet-a', 'quiet-b'])
  expect(overview.activeTokens).toHaveLength(1)
  // One pending approval and one access request; the denied approval doesn't count.
  expect(overview.waiting).toBe(2)
})
