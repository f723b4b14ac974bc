/*
 * Checks which kinds of caller get past `assertRouteAllowed`. Each row pairs a principal with a
 * route's callers, the policy and the strict mode, and says whether the call must pass. The last
 * two matter only where the entry for the caller's kind is `legacy`.
 */
import { expect, it } from 'vitest'
import { assertRouteAllowed, type Callers, type Principal, USER_ONLY } from './callers.ts'

const ids = { userId: 'ada', session: null }
const person: Principal = { kind: 'user', ...ids }
const agent: Principal = { kind: 'agent', agentId: 'a', agentUid: 'agt_a', credentialId: 'c', channel: 'mcp', ...ids }
const machine: Principal = { kind: 'machine', machineUid: 'mach_a', environment: 'ci', tokenId: 't', ...ids }

/**
 * One route for both sides of the older calls: strict mode shuts out the person here, while the
 * agent still passes with `own`.
 */
const legacy: Callers = { user: 'legacy', agent: 'own', machine: 'no' }
const machines: Callers = { user: 'no', agent: 'no', machine: 'yes' }

// An empty policy leaves the older calls on, since only an explicit `false` turns them off.
it.each([
  ['a person may call a route for people', person, USER_ONLY, {}, false, true],
  ['an agent may not call a route for people', agent, USER_ONLY, {}, false, false],
  ['a machine may not call a route for people', machine, USER_ONLY, {}, false, false],
  ['an agent may call a route that shows it only its own', agent, legacy, {}, true, true],
  ['a machine may call a route for machines', machine, machines, {}, false, true],
  ['a person may not call a route for machines', person, machines, {}, false, false],
  ['a person may make an older call on behalf of an agent', person, legacy, {}, false, true],
  [
    'a person may not make an older call while those are off',
    person,
    legacy,
    { agentLegacyUserReserve: false },
    false,
    false,
  ],
  ['a person may not make an older call while the owner approves every use', person, legacy, {}, true, false],
])('%s', (_about, principal, callers, auth, strictApproval, allowed) => {
  const pass = () => assertRouteAllowed(principal, callers, auth, strictApproval)
  // Without throwing, the function returns nothing, so there is no result to compare.
  if (allowed) expect(pass).not.toThrow()
  else expect(pass).toThrow("this credential can't use this route")
})
