import { expect, it } from 'vitest'
import { assertRouteAllowed, type Callers, type Principal, USER_ONLY } from './callers.ts'

const ids = { userId: 'ada', session: null }
const person: Principal = { kind: 'user', ...ids }
const agent: Principal = { kind: 'agent', agentId: 'a', agentUid: 'agt_a', credentialId: 'c', channel: 'mcp', ...ids }
const machine: Principal = { kind: 'machine', machineUid: 'mach_a', environment: 'ci', tokenId: 't', ...ids }

const legacy: Callers = { user: 'legacy', agent: 'own', machine: 'no' }
const machines: Callers = { user: 'no', agent: 'no', machine: 'yes' }

it.each([
  ['a person on a route that says nothing else', person, USER_ONLY, {}, false, true],
  ['an agent there', agent, USER_ONLY, {}, false, false],
  ['a machine there', machine, USER_ONLY, {}, false, false],
  ['an agent that gets its own only', agent, legacy, {}, true, true],
  ['a machine on its route', machine, machines, {}, false, true],
  ['a person on that route', person, machines, {}, false, false],
  ['a person on an older route', person, legacy, {}, false, true],
  ['a person there while older calls are off', person, legacy, { agentLegacyUserReserve: false }, false, false],
  ['a person there while every use asks the owner', person, legacy, {}, true, false],
])('%s', (_about, principal, callers, auth, strictApproval, allowed) => {
  const pass = () => assertRouteAllowed(principal, callers, auth, strictApproval)
  if (allowed) expect(pass).not.toThrow()
  else expect(pass).toThrow("this credential can't use this route")
})
