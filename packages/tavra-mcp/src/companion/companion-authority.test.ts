/*
 * Puts the authority adapter through its possible answers about a use of a credential. Every case
 * starts from parts and a request that would be allowed, and overrides one of them. The cases
 * follow the order in which the adapter checks, from the locked vault to the final yes. Each
 * compares the whole decision, including the revision that names its ground.
 */
import type { AuthorityRequest } from '@orvane-tavra/agent-broker'
import type { VaultSession } from '@orvane-tavra/web-core/vault'
import { expect, it } from 'vitest'
import { CompanionAuthorityAdapter, type CompanionAuthorityParts } from './companion-authority.ts'

/**
 * Has no authorityRevision, so the decisions show the adapter's own fallback names. Only the case
 * with another scope sets one.
 */
const connection = {
  actorId: 'app-1',
  initiatingUserId: 'ada',
  agentId: 'reader',
  scope: { type: 'device', id: 'laptop' },
  effectiveCapabilities: ['vault.use'],
}
const request = {
  context: { ...connection, runId: 'run-1', traceId: 'trace-1' },
  operation: 'USE',
  target: { type: 'item', id: 'login-1' },
  purpose: 'Read the invoices',
  stage: 'pre_execution',
} as AuthorityRequest

const { effectiveCapabilities } = connection
/**
 * Carries no capabilities, since the first three refusals come before these are read. Later cases
 * add them, and the comparison fails if they turn up too early.
 */
const refused = (revision: string, reason: string) => ({ allowed: false, revision, reason })
const fails = () => Promise.reject(new Error('no'))

// Revisions come out as text: 7 from the connection becomes '7', and 3 from the check becomes '3'.
// A check that gives neither revision nor reason gets the defaults.
it.each<[string, Partial<CompanionAuthorityParts>, Partial<AuthorityRequest>, object]>([
  ['a locked vault', { getSession: () => null }, {}, refused('vault-locked', 'Orvane Tavra is locked')],
  [
    'a connection that nobody knows',
    { getCurrentContext: fails },
    {},
    refused('context-unavailable', 'trusted connection context is unavailable'),
  ],
  [
    'another scope than at the request',
    { getCurrentContext: () => ({ ...connection, scope: { type: 'device', id: 'phone' }, authorityRevision: 7 }) },
    {},
    refused('7', 'authenticated Orvane Tavra connection changed'),
  ],
  [
    'an edit',
    {},
    { operation: 'EDIT' },
    { ...refused('use-only', 'Orvane Tavra MCP is USE-only'), effectiveCapabilities },
  ],
  [
    'a connection without the capability',
    { getCurrentContext: () => ({ ...connection, effectiveCapabilities: ['vault.list'] }) },
    {},
    {
      ...refused('capability-denied', 'current connection does not permit credential use'),
      effectiveCapabilities: ['vault.list'],
    },
  ],
  [
    'a check that fails',
    { recheckAuthority: fails },
    {},
    { ...refused('authority-error', 'current authority check failed'), effectiveCapabilities },
  ],
  [
    'a check that says no',
    { recheckAuthority: () => ({ allowed: false }) },
    {},
    { ...refused('authority-denied', 'current authority denied this credential operation'), effectiveCapabilities },
  ],
  [
    'a check that says why',
    { recheckAuthority: () => ({ allowed: false, revision: 3, reason: 'another tab is open' }) },
    {},
    { ...refused('3', 'another tab is open'), effectiveCapabilities },
  ],
  ['a check that says yes', {}, {}, { allowed: true, revision: 'orvane-tavra-mcp', effectiveCapabilities }],
])('%s decides about a use', async (_what, parts, over, decision) => {
  const authority = new CompanionAuthorityAdapter({
    getCurrentContext: () => connection,
    // An empty object will do, because the adapter only looks at whether there is a session.
    getSession: () => ({}) as VaultSession,
    recheckAuthority: () => ({ allowed: true }),
    ...parts,
  })
  expect(await authority.recheck({ ...request, ...over })).toEqual(decision)
})
