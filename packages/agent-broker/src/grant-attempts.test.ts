/*
 * Checks the test of an execution context, the decision about one attempt under a grant, and the
 * rule for approvals. One item grant is the base: the vault grant and the refused grants are
 * copies of it with some fields replaced, and the attempt helper fills in a use that the base
 * allows, so a row names only what differs. Since checking stops at the first reason, rows that
 * are wrong in several ways also fix the order of the checks.
 */
import { describe, expect, it } from 'vitest'
import {
  type AccessGrant,
  assertGrantCanAttempt,
  assertTrustedExecutionContext,
  createGrant,
  type GrantAttempt,
  GrantValidationError,
  operationRequiresApproval,
  VaultOperation,
} from './index.ts'

/**
 * Passed as the time of each attempt, so that no result hangs on the clock. A grant that ends
 * exactly now has expired; one that ends a millisecond later still holds.
 */
const NOON = '2027-01-01T12:00:00.000Z'
/**
 * The agent and the initiating user must equal the grant's agent and owner. The actor only has to
 * be a well-formed id: the attempt check never compares it with the grant.
 */
const context = {
  actorId: 'companion',
  initiatingUserId: 'ada',
  agentId: 'bot',
  runId: 'run-1',
  traceId: 'trace-1',
  scope: { type: 'connection', id: 'connection-1' },
}
/**
 * Serves both grants: the item grant matches its id, the vault grant its vaultId.
 */
const item = { type: 'item', id: 'login-1', vaultId: 'vault-1' }
const vault = { type: 'vault', id: 'vault-1' }

/**
 * EDIT is left out so that a valid operation can still be one that isn't granted. No number of
 * uses is given, so the grant allows one, and a usedCount of 1 exhausts it.
 */
const itemGrant = createGrant({
  id: 'grant-1',
  ownerUserId: 'ada',
  agentId: 'bot',
  target: { type: 'item', id: 'login-1' },
  operations: ['USE', 'REVEAL', 'SHARE'],
  purpose: 'Read the invoices',
})
const vaultGrant = { ...itemGrant, target: { type: 'vault', id: 'vault-1' } } as const

/**
 * What the row asks is spread last, so a key set to undefined replaces the default as well: a row
 * with an undefined target really tests a missing target.
 */
function attempt(grant: AccessGrant, asked: Partial<GrantAttempt> = {}) {
  const now = Date.parse(NOON)
  const use = { context, operation: 'USE', target: item, purpose: 'Read the invoices', now }
  return assertGrantCanAttempt(grant, { ...use, ...asked })
}
/**
 * With an error, toThrow compares the whole message; with a text, it would accept any message that
 * contains it.
 */
const refusal = (message: string) => new GrantValidationError(message)

describe('the execution context', () => {
  it('is handed back when it is whole', () => {
    const capable = { ...context, effectiveCapabilities: ['vault.use'] }
    // The same object must come back, not a copy.
    expect(assertTrustedExecutionContext(capable)).toBe(capable)
    // A null list of capabilities passes like one that is left out.
    expect(assertTrustedExecutionContext({ ...context, effectiveCapabilities: null })).toBeTruthy()
  })

  // The row with two wrong ids names initiatingUserId because the ids are checked in a fixed
  // order, and the row with a bad traceId and no scope shows that ids come before the scope. A
  // context inside a list is refused because lists don't count as plain objects.
  it.each<[string, unknown]>([
    ['trusted execution context is required', undefined],
    ['trusted execution context is required', [context]],
    ['actorId must be an opaque id', {}],
    ['initiatingUserId must be an opaque id', { ...context, initiatingUserId: 7, agentId: 7 }],
    ['agentId must be an opaque id', { ...context, agentId: '' }],
    ['traceId must be an opaque id', { ...context, traceId: 'a b', scope: null }],
    ['scope is required', { ...context, scope: null }],
    ['scope.type must be an opaque id', { ...context, scope: {} }],
    ['scope.id must be an opaque id', { ...context, scope: { type: 'connection' } }],
    ['effectiveCapabilities must be strings', { ...context, effectiveCapabilities: 'vault.use' }],
    ['effectiveCapabilities must be strings', { ...context, effectiveCapabilities: ['vault.use', 1] }],
  ])('is refused with "%s"', (message, value) => {
    expect(() => assertTrustedExecutionContext(value)).toThrow(refusal(message))
  })
})

describe('an attempt under a grant', () => {
  // The purpose with a line break passes because it is tidied before it is compared. The wildcard
  // matches since "api.shop.example" ends with ".shop.example". A REVEAL needs no destination even
  // when hosts are listed, because only USE looks at the lists.
  it.each<[string, AccessGrant, Partial<GrantAttempt>]>([
    ['uses its item', itemGrant, { purpose: ' Read the\ninvoices ' }],
    ['uses an item of its vault', vaultGrant, {}],
    ['shares its vault', vaultGrant, { operation: 'SHARE', target: vault }],
    ['comes a moment before the end', { ...itemGrant, expiresAt: '2027-01-01T12:00:00.001Z' }, {}],
    [
      'sends the login to a listed origin',
      { ...itemGrant, allowedOrigins: ['https://shop.example'] },
      { destination: { type: 'origin', value: 'https://shop.example' } },
    ],
    [
      'sends the secret below a listed domain',
      { ...itemGrant, allowedHosts: ['*.shop.example'] },
      { destination: { type: 'host', value: 'api.shop.example' } },
    ],
    ['reveals without a destination', { ...itemGrant, allowedHosts: ['api.example'] }, { operation: 'REVEAL' }],
    [
      'reports a destination that no list restricts',
      itemGrant,
      { destination: { type: 'host', value: 'api.example' } },
    ],
  ])('is allowed: it %s', (_what, grant, asked) => {
    expect(attempt(grant, asked)).toBe(true)
  })

  // The purpose with two spaces fails although both texts are equal: the attempt's is tidied to
  // single spaces, the grant's stays as stored. An id alone doesn't match either: a vault called
  // "login-1" is outside the grant for that item, and an item without a vaultId is outside every
  // vault grant.
  it.each<[string, Partial<AccessGrant>, Partial<GrantAttempt>]>([
    ['invalid grant revision', { revision: 0 }, {}],
    ['trusted execution context is required', {}, { context: null }],
    ['unsupported vault operation', {}, { operation: 'use' }],
    ['grant is revoked', { status: 'revoked' }, {}],
    ['grant agent mismatch', { agentId: 'other' }, {}],
    ['grant owner mismatch', { ownerUserId: 'eve' }, {}],
    ['operation is not granted', {}, { operation: 'EDIT' }],
    ['purpose mismatch', {}, { purpose: 'read the invoices' }],
    ['purpose mismatch', { purpose: 'Read  the invoices' }, { purpose: 'Read  the invoices' }],
    ['grant is expired', { expiresAt: NOON }, {}],
    ['grant is exhausted', { usedCount: 1 }, {}],
    ['invalid execution target', {}, { target: undefined }],
    ['invalid execution target', {}, { target: { type: 'folder', id: 'login-1' } }],
    ['target.id must be an opaque id', {}, { target: { type: 'item', id: 'a b' } }],
    ['internal vault material is not agent-accessible', {}, { target: { type: 'item', id: '__history' } }],
    ['internal vault material is not agent-accessible', {}, { target: { ...item, vaultId: '__internal' } }],
    ['target is outside item grant', {}, { target: { type: 'item', id: 'login-2' } }],
    ['target is outside item grant', {}, { operation: 'SHARE', target: { type: 'vault', id: 'login-1' } }],
    ['target is outside vault grant', vaultGrant, { target: { type: 'item', id: 'login-1' } }],
    ['target is outside vault grant', vaultGrant, { target: { type: 'item', id: 'vault-1' } }],
    ['target is outside vault grant', vaultGrant, { operation: 'SHARE', target: { type: 'vault', id: 'vault-2' } }],
    ['USE requires an item target', vaultGrant, { target: vault }],
    ['REVEAL requires an item target', vaultGrant, { operation: 'REVEAL', target: vault }],
  ])('is refused with "%s"', (message, grant, asked) => {
    expect(() => attempt({ ...itemGrant, ...grant }, asked)).toThrow(refusal(message))
  })

  it('is refused for the first of several reasons', () => {
    // Listed in the order in which the reasons must be reported. Revocation comes before the
    // mismatches, but expiry and exhaustion come after them, so an agent that the grant isn't for
    // doesn't learn that it has run out.
    const wrongFields = [
      ['status', 'revoked', 'grant is revoked'],
      ['agentId', 'other', 'grant agent mismatch'],
      ['ownerUserId', 'eve', 'grant owner mismatch'],
      ['operations', ['EDIT'], 'operation is not granted'],
      ['purpose', 'Pay', 'purpose mismatch'],
      ['expiresAt', NOON, 'grant is expired'],
      ['usedCount', 1, 'grant is exhausted'],
    ] as const
    for (const [index, [, , message]] of wrongFields.entries()) {
      // Each turn drops the reasons already seen: the first grant is wrong in all seven fields,
      // the last only in usedCount.
      const stillWrong = Object.fromEntries(wrongFields.slice(index).map(([field, value]) => [field, value]))
      // The null target is wrong in each turn but never reported, which shows that the target is
      // looked at last.
      expect(() => attempt({ ...itemGrant, ...stillWrong }, { target: null })).toThrow(refusal(message))
    }
  })

  const shop = { type: 'origin', value: 'https://shop.example' }
  // Capital letters make a host invalid, not merely unlisted, since nothing is lowercased first.
  // An origin is looked up only among origins and a host only among hosts, so "shop.example" in
  // one list doesn't admit the same name of the other type.
  it.each<[string, Partial<AccessGrant>, unknown]>([
    ['destination is required by this grant', { allowedHosts: ['api.example'] }, undefined],
    ['destination is invalid', { allowedHosts: ['api.example'] }, { type: 'host', value: 'API.example' }],
    ['destination is not allowed by this grant', { allowedHosts: ['shop.example'] }, shop],
    ['destination is not allowed by this grant', { allowedOrigins: ['https://www.shop.example'] }, shop],
    [
      'destination is not allowed by this grant',
      { allowedOrigins: ['https://shop.example'] },
      { type: 'host', value: 'shop.example' },
    ],
  ])('that lists destinations is refused with "%s"', (message, lists, destination) => {
    expect(() => attempt({ ...itemGrant, ...lists }, { destination })).toThrow(refusal(message))
  })
})

it('a use needs an approval only when the grant says so, everything else always', () => {
  // Keeps the order in which VaultOperation lists its values, so the expected lists depend on that
  // order too.
  const needing = (approvalMode: 'none' | 'per_use') =>
    Object.values(VaultOperation).filter((operation) => operationRequiresApproval({ approvalMode }, operation))
  expect(needing('none')).toEqual(['REVEAL', 'EDIT', 'SHARE'])
  expect(needing('per_use')).toEqual(['USE', 'REVEAL', 'EDIT', 'SHARE'])
})
