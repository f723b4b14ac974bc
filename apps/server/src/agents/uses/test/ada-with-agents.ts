import { randomUUID } from 'node:crypto'
import type { AccessGrant } from '@orvane-tavra/agent-broker'
import type { AgentUseRequest } from '@orvane-tavra/web-core/records'
import { aClock } from '../../../../test/clock.ts'
import type { AgentPrincipal } from '../../../http/callers.ts'
import { AgentCredentials } from '../../access/credentials/agent-credentials.ts'
import { AgentPassports } from '../../access/passports/agent-passports.ts'
import { aSigner } from '../../evidence/receipts/test/sample-receipts.ts'
import { adaAndBob } from '../../test/ada-and-bob.ts'
import { aGrant } from '../../test/records.ts'
import { AgentUses, type AgentUsesOptions } from '../agent-uses.ts'

const SIGN_UP = `
  INSERT INTO accounts (id, email, password_record, created_at, credentials_updated_at)
  VALUES ('ada', 'ada@example.org', '', 0, 0)`

/** What Ada's session says when she has just signed in. */
export const ADA = { accountId: 'ada', fresh: true }

/** Ada with her vaults, and as many agents and grants as a test gives her. With a path, she is in a file. */
export function adaWithAgents({ path, ...options }: Partial<AgentUsesOptions> & { path?: string } = {}) {
  const clock = aClock(Date.parse('2027-01-01T12:00:00.000Z'))
  const store = adaAndBob(path)
  store.db.exec(SIGN_UP)
  const credentials = new AgentCredentials(store.db, { now: clock.now })
  const passports = new AgentPassports({ store, credentials, now: clock.now })
  const signer = aSigner()
  const posture = { requireAgentShieldApproval: false, approvalCategories: false }
  const uses = new AgentUses({ store, credentials, now: clock.now, signer, passports, ...posture, ...options })

  /** A new credential, which belongs to the install that has the name already. */
  function anAgent(agentId = 'bot') {
    const { credential } = credentials.issue(ADA, { agentId, label: 'Laptop', channel: 'cli' })
    const { accountId: userId, ...agent } = credentials.authenticate(credential)
    const principal: AgentPrincipal = { kind: 'agent', userId, ...agent, session: null }
    return { credential, principal }
  }

  const giveGrant = (over: Partial<AccessGrant> = {}) =>
    store.putAgentGrant('ada', aGrant({ id: randomUUID(), ...over })).record

  return { clock, store, credentials, passports, signer, uses, anAgent, giveGrant }
}

/** The use of a grant for "login-1", as the agent sends it. */
export function aUseOf({ id, revision, purpose }: AccessGrant, over: object = {}): AgentUseRequest {
  return {
    version: 1,
    grantId: id,
    expectedRevision: revision,
    runId: 'run-1',
    operation: 'USE',
    targetType: 'item',
    targetId: 'login-1',
    purpose,
    ...over,
  }
}
