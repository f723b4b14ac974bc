/*
 * Checks that a person is shown every record, an agent just those of its own name and install, and
 * a machine none, with the same four grant ids tried as grants and then as approvals.
 */
import { expect, it } from 'vitest'
import type { AgentPrincipal, Principal } from '../../http/callers.ts'
import { aGrant, anApproval } from '../test/records.ts'
import { ownRecords } from './own-records.ts'

const agent: AgentPrincipal = {
  kind: 'agent',
  userId: 'ada',
  agentId: 'bot',
  agentUid: 'agt_new',
  credentialId: 'credential',
  channel: 'cli',
  session: null,
}

const machine: Principal = {
  kind: 'machine',
  userId: 'ada',
  machineUid: 'mach_1',
  environment: 'production',
  tokenId: 'token',
  session: null,
}

it.each<[string, Principal, string[]]>([
  ['everything to a person', { kind: 'user', userId: 'ada', session: null }, ['free', 'own', 'earlier', 'foreign']],
  ["an agent what is its own or nobody's yet", agent, ['free', 'own']],
  ['a machine nothing', machine, []],
])('shows %s', (_case, principal, expected) => {
  // `free` has no entry, so its lookup gives null and the agent still sees it. `foreign` is bound
  // to the agent's own install, so its other agent name is all that keeps it out.
  const bindings = new Map(Object.entries({ own: 'agt_new', earlier: 'agt_old', foreign: 'agt_new' }))
  const grantBoundTo = (grantId: string) => bindings.get(grantId) ?? null
  const agentIds = { free: 'bot', own: 'bot', earlier: 'bot', foreign: 'other' }
  // A grant is looked up by its own id, any other record by that of its grant.
  const grants = Object.entries(agentIds).map(([id, agentId]) => aGrant({ id, agentId }))
  // Every approval has the id `own`, which is bound to the agent's install. If the lookup took
  // that id instead of `grantId`, `earlier` would be shown too.
  const approvals = Object.entries(agentIds).map(([grantId, agentId]) => anApproval({ id: 'own', grantId, agentId }))
  expect(ownRecords(principal, grants, grantBoundTo).map(({ id }) => id)).toEqual(expected)
  expect(ownRecords(principal, approvals, grantBoundTo).map(({ grantId }) => grantId)).toEqual(expected)
})
