/*
 * Sends reservations over HTTP to a test server and compares the answers with what the store holds
 * afterwards. The server works on the same store that the tests fill and read, so a test can add a
 * grant or answer an approval between two requests. Many cases are tried with and without the
 * header for approvals, because it changes both the body of the answer and who consumes the
 * approval. The case with categories starts a server of its own, since that mode is set when the
 * server starts.
 */
import type { AccessGrant } from '@orvane-tavra/agent-broker'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { startTestServer, type TestServer } from '../../../../test/test-server.ts'
import { adaAndBob } from '../../test/ada-and-bob.ts'
import { startAgentServer } from '../../test/agent-server.ts'
import { aGrant, anApproval, aReservationRequest } from '../../test/records.ts'
import type { ReservationRequest } from './reservation-types.ts'

let store: ReturnType<typeof adaAndBob>
let server: TestServer
beforeEach(async () => {
  store = adaAndBob()
  server = await startTestServer({ store })
})
afterEach(() => server.stop())

const RESERVE = '/api/agent/grants/grant-1/reserve'
/**
 * With this header the route consumes a matching approval itself and returns the approval fields.
 * Without it, the approval stays as it was and those fields are left out.
 */
const KNOWS_APPROVALS = { 'x-orvane-tavra-approval-contract': '2' }

async function reserve(over: Partial<ReservationRequest> = {}, headers: Record<string, string> = {}) {
  const { status, body } = await server.send('POST', RESERVE, { body: aReservationRequest(over), headers })
  return { status, body }
}

const addGrant = (over: Partial<AccessGrant> = {}) => store.putAgentGrant('ada', aGrant(over))
const usedCount = () => store.getAgentGrant('ada', 'grant-1')?.usedCount
/**
 * The body is the same whatever the cause, so a client can't tell a missing grant from a wrong
 * agent or operation.
 */
const forbidden = { status: 403, body: { error: 'forbidden' } }

it('spends one use, and says more to a client that knows approvals', async () => {
  addGrant()
  const { status, body } = await reserve()
  expect(status).toBe(200)
  // The whole body is compared, so an approval field sent to an older client would fail the test.
  expect(body).toEqual({
    grant: expect.objectContaining({ id: 'grant-1', usedCount: 1, revision: 2 }),
    accountCap: { spendCents: 0, currency: 'AUD', stepUpApprovalId: null },
    useOrdinal: 1,
    reservationId: 'use-grant-1-1',
  })
  const noApproval = { approvalConsumed: false, approvalId: null, capApprovalConsumed: false, capApprovalId: null }
  expect(await reserve({ expectedRevision: 2 }, KNOWS_APPROVALS)).toMatchObject({
    body: { useOrdinal: 2, ...noApproval },
  })
  // The request expects revision 1 by default, but two uses have raised the grant to 3. The answer
  // names the current revision, with which the client can try again.
  expect(await reserve()).toEqual({ status: 409, body: { error: 'revision_conflict', currentRevision: 3 } })
})

describe('a use that the owner has to approve', () => {
  beforeEach(() => {
    addGrant({ approvalMode: 'per_use' })
    store.requestAgentApproval('ada', anApproval())
  })

  it('waits, which only a client that knows approvals is told', async () => {
    const waiting = { error: 'approval_required', reason: 'grant_per_use' }
    expect(await reserve()).toEqual(forbidden)
    expect(await reserve({}, KNOWS_APPROVALS)).toEqual({ status: 403, body: waiting })
    expect(usedCount()).toBe(0)
  })

  it('consumes the approval for a client that knows it; an older one does so by itself', async () => {
    store.decideAgentApproval('ada', 'approval-1', 'approve', 'user:ada')
    const older = await reserve()
    expect(older).toMatchObject({ status: 200, body: { useOrdinal: 1 } })
    expect(older.body).not.toHaveProperty('approvalConsumed')
    expect(store.getAgentApproval('ada', 'approval-1')?.status).toBe('approved')

    // The use above raised the grant to revision 2, and the first approval was for revision 1. The
    // next use therefore needs an approval of its own.
    store.requestAgentApproval('ada', anApproval({ id: 'approval-2', grantRevision: 2 }))
    store.decideAgentApproval('ada', 'approval-2', 'approve', 'user:ada')
    expect(await reserve({ expectedRevision: 2 }, KNOWS_APPROVALS)).toMatchObject({
      body: { useOrdinal: 2, approvalConsumed: true, approvalId: 'approval-2' },
    })
    expect(store.getAgentApproval('ada', 'approval-2')?.status).toBe('consumed')
  })
})

it("keeps the record of a use that the owner's limits stop, and counts no use", async () => {
  // One use costs 5001 cents, which is more than the daily limit that holds before the test sets
  // another.
  addGrant({ spendPerUseCents: 5001, unmetered: undefined })
  const { status, body } = await reserve()
  const receiptId = expect.any(String)
  expect({ status, body }).toEqual({ status: 403, body: { version: 1, error: 'account_daily_spend_limit', receiptId } })
  // The audit event is still there although the use was refused, because the route commits what
  // was written before an `AccountCapRefusal`.
  expect(store.listAgentAudit('ada')).toMatchObject([{ eventType: 'grant.consume_failed', receiptId: body.receiptId }])
  expect(usedCount()).toBe(0)

  // Now 5001 cents fit into 6000, and the first use of the minute goes through. The second would
  // also exceed the daily limit with 10002 cents, but the answer names the speed.
  store.accountGrantCaps.setLimits('ada', { version: 1, dailySpendLimitCents: 6000, agentUsesPerMinute: 1 })
  await reserve()
  const tooFast = await reserve({ expectedRevision: 2 })
  // The refusal itself has stored this pending approval, and the body hands it to the client.
  const [approval] = store.listAgentApprovals('ada', 'pending')
  const waiting = { error: 'agent_velocity_paused', receiptId, status: 'awaiting_approval', approval }
  expect(tooFast).toEqual({ status: 429, body: { version: 1, ...waiting } })
})

it.each<[string, Partial<ReservationRequest>, Partial<AccessGrant>]>([
  ['another operation', { operation: 'REVEAL' }, {}],
  ['an internal vault', { targetId: 'sharing-keys' }, { target: { type: 'vault', id: 'home' } }],
  ["another agent's name", { agentId: 'other' }, {}],
])('refuses %s', async (_about, request, grant) => {
  addGrant(grant)
  expect(await reserve(request)).toEqual(forbidden)
  // A client that knows approvals learns no more here, since an approval by the owner would not
  // help.
  expect(await reserve(request, KNOWS_APPROVALS)).toEqual(forbidden)
  expect(usedCount()).toBe(0)
})

it('refuses a use of a grant that the owner doesn’t have', async () => {
  expect(await reserve()).toEqual(forbidden)
})

it('takes other operations as the grant allows them', async () => {
  addGrant({ operations: ['REVEAL'] })
  expect(await reserve({ operation: 'REVEAL' })).toMatchObject({ status: 200, body: { useOrdinal: 1 } })
})

it('with categories, names that of the grant and takes only uses', async () => {
  const accounts = await startAgentServer({ agentApprovalCategories: true })
  const { accountId: ownerUserId, sessionToken } = accounts
  const operations: AccessGrant['operations'] = ['USE', 'REVEAL']
  accounts.store.putAgentGrant(ownerUserId, aGrant({ ownerUserId, category: 'read', operations }))
  const ask = (operation: ReservationRequest['operation']) =>
    accounts.send(sessionToken, 'POST', RESERVE, aReservationRequest({ operation }))
  // The grant includes `REVEAL`, so it is the mode that refuses it. Nothing is counted, which is
  // why the `USE` below is still the first.
  expect(await ask('REVEAL')).toEqual(forbidden)
  expect(await ask('USE')).toMatchObject({ status: 200, body: { useOrdinal: 1, category: 'read' } })
  // `afterEach` stops the shared server but knows nothing of this one.
  await accounts.stop()
})
