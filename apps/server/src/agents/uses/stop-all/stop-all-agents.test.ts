/*
 * Runs the emergency stop through `AgentUses.stopAll`, without HTTP, and reads its effects back
 * from the store, the credentials and the account row. One test stops everything, stops again and
 * then issues a new credential; the other checks the refusal of a stale session and the rollback
 * after a fault. `beforeEach` builds a new Ada, so the counts can be exact.
 */
import { beforeEach, expect, it } from 'vitest'
import { refusal } from '../../../accounts/test/an-account-service.ts'
import { query } from '../../../database/query.ts'
import { anApproval } from '../../test/records.ts'
import { ADA, adaWithAgents } from '../test/ada-with-agents.ts'

let ada: ReturnType<typeof adaWithAgents>
beforeEach(() => {
  ada = adaWithAgents()
})

const epoch = () => query<{ agent_stop_epoch: number }>(ada.store.db, 'SELECT agent_stop_epoch FROM accounts').get()

it('the owner stops every credential, grant and waiting approval at once', () => {
  const agents = [ada.anAgent('bot'), ada.anAgent('bot'), ada.anAgent('clerk')]
  const { id: grantId } = ada.giveGrant()
  ada.giveGrant({ agentId: 'clerk' })
  ada.store.requestAgentApproval('ada', anApproval({ grantId }))

  // Credentials are counted, not agents: two for "bot" and one for "clerk" make 3.
  expect(ada.uses.stopAll(ADA)).toEqual({ revoked: 2, denied: 1, credentials: 3 })
  for (const { credential } of agents) expect(() => ada.credentials.authenticate(credential)).toThrow('unauthorised')
  expect(ada.store.listAgentGrants('ada').map(({ status }) => status)).toEqual(['revoked', 'revoked'])
  const decision = { status: 'denied', decidedBy: 'user:ada', decidedAt: '2027-01-01T12:00:00.000Z' }
  expect(ada.store.listAgentApprovals('ada')).toMatchObject([decision])

  expect(ada.uses.stopAll(ADA)).toEqual({ revoked: 0, denied: 0, credentials: 0 })
  // The epoch rises with each stop, even with the second, which found nothing to end.
  expect(epoch()).toMatchObject({ agent_stop_epoch: 2 })
  expect(ada.credentials.authenticate(ada.anAgent().credential)).toMatchObject({ agentId: 'bot' })
})

it('needs a fresh sign-in, and stops everything or nothing', () => {
  ada.giveGrant()
  const stale = () => ada.uses.stopAll({ ...ADA, fresh: false })
  expect(refusal(stale)).toBe('401 reauth_required: sign in again to stop all agents')

  // Grants are revoked in the last step, after the credentials have ended. A fault there shows
  // that the transaction takes the earlier steps back: the credential works and the epoch is still
  // 0.
  ada.store.db.exec(`
    CREATE TRIGGER fault BEFORE UPDATE ON vault_access_grants BEGIN SELECT RAISE(ABORT, 'no room on the disk'); END`)
  const { credential } = ada.anAgent()
  expect(() => ada.uses.stopAll(ADA)).toThrow('no room on the disk')
  expect(ada.credentials.authenticate(credential)).toMatchObject({ agentId: 'bot' })
  expect(epoch()).toMatchObject({ agent_stop_epoch: 0 })
})
