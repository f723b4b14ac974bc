/*
 * Checks how a purpose is tidied, what a new grant contains and which records the check refuses.
 * One grant made at a fixed time is the base: it is compared with the expected defaults, handed
 * back to createGrant as input, and copied with one field changed for each refusal. The shared
 * grant itself is never modified, so the tests don't depend on their order.
 */
import { describe, expect, it } from 'vitest'
import { assertGrant, createGrant, GrantValidationError, normalizePurpose } from './index.ts'

const NOON = '2027-01-01T12:00:00.000Z'
/**
 * Expiry, number of uses and approval mode are left out so that the defaults show.
 */
const grant = createGrant({
  id: 'grant-1',
  ownerUserId: 'ada',
  agentId: 'bot',
  target: { type: 'item', id: 'login-1' },
  operations: ['USE'],
  purpose: 'Read the invoices',
  now: NOON,
})

const refusal = (message: string) => new GrantValidationError(message)

it('a purpose is kept with single spaces between its words', () => {
  // Tabs, line breaks and no-break spaces count as spaces too.
  expect(normalizePurpose('  Read\t\n the \u00a0 invoices ')).toBe('Read the invoices')
  // A value that isn't a text becomes an empty purpose instead of an error. No grant can match it,
  // since a blank purpose is refused there.
  expect(normalizePurpose(7)).toBe('')
})

describe('a new grant', () => {
  it('allows one use and asks before it', () => {
    // Compares the whole record, so a default that changes or a field that is added fails here.
    expect(grant).toEqual({
      kind: 'vaultAccessGrant',
      version: 1,
      id: 'grant-1',
      ownerUserId: 'ada',
      agentId: 'bot',
      target: { type: 'item', id: 'login-1' },
      operations: ['USE'],
      purpose: 'Read the invoices',
      expiresAt: null,
      maxUses: 1,
      usedCount: 0,
      approvalMode: 'per_use',
      status: 'active',
      revision: 1,
      createdAt: NOON,
      updatedAt: NOON,
    })
  })

  it('takes over only what belongs into it', () => {
    const allowedHosts = ['api.example']
    const target = { type: 'vault', id: 'vault-1', name: 'Work' } as const
    // The repeated SHARE is dropped and the first one keeps its place, because the check would
    // refuse a list with duplicates.
    const created = createGrant({
      ...grant,
      target,
      operations: ['SHARE', 'USE', 'SHARE'],
      purpose: ' Read  it ',
      allowedHosts,
    })
    // The grant must hold its own copy of the list. Otherwise the caller could add a host after
    // the grant was checked.
    allowedHosts.push('elsewhere.example')
    expect(created).toMatchObject({
      target: { type: 'vault', id: 'vault-1' },
      operations: ['SHARE', 'USE'],
      purpose: 'Read it',
      allowedHosts: ['api.example'],
    })
    // toMatchObject ignores additional members, even in nested objects, so the dropped name needs
    // its own check.
    expect(created.target).not.toHaveProperty('name')
    // The key must be absent altogether: the check refuses a list that is null.
    expect(created).not.toHaveProperty('allowedOrigins')
  })

  it('is checked like any other', () => {
    const unlisted = refusal('allowedOrigins must be a non-empty list of unique entries')
    // An empty list is an error, and is not taken as a grant without restrictions.
    expect(() => createGrant({ ...grant, allowedOrigins: [] })).toThrow(unlisted)
    // The cast gets the missing list past the compiler. It fails with a TypeError while the grant
    // is being built, before the check could name the field.
    expect(() => createGrant({ ...grant, operations: undefined as never })).toThrow(TypeError)
  })
})

describe('the check of a grant', () => {
  it('returns the same grant, with the fields that the server added', () => {
    // An unknown field, an undefined expiry and a null updatedAt are all accepted, and the record
    // comes back as the same object.
    const stored = { ...grant, spendPerUseCents: 100, expiresAt: undefined, updatedAt: null }
    expect(assertGrant(stored)).toBe(stored)
  })

  it.each([
    ['grant must be an object', []],
    ['unsupported grant format', { ...grant, kind: 'vaultApproval' }],
    ['unsupported grant format', { ...grant, version: '1' }],
  ])('refuses another record: %s', (message, record) => {
    expect(() => assertGrant(record)).toThrow(refusal(message))
  })

  // The index keeps the origins distinct. Each call starts again at 0, so joining two lists of one
  // gives a duplicate.
  const origins = (count: number) => Array.from({ length: count }, (_, index) => `https://${index}.example`)

  it('accepts 20 destinations, a purpose that needs tidying and ids of 160 characters', () => {
    // These are the upper limits: 21 origins or an id of 161 characters are refused below. The
    // check accepts an untidy purpose without rewriting it.
    assertGrant({ ...grant, allowedOrigins: origins(20), purpose: ' Read  it ', id: 'a'.repeat(160) })
  })

  // The base allows one use, so a usedCount of 2 exceeds it. 2 ** 53 is an integer, but no longer
  // a safe one. "toString" is a name that every plain object inherits, so it must not pass for an
  // operation. The origin fails for its final slash, and "*.example" because its base has only one
  // label.
  it.each<[string, object]>([
    ['id must be an opaque id', { id: 'a'.repeat(161) }],
    ['ownerUserId must be an opaque id', { ownerUserId: 'ada/1' }],
    ['agentId must be an opaque id', { agentId: '' }],
    ['invalid grant target', { target: null }],
    ['invalid grant target', { target: { type: 'folder', id: 'login-1' } }],
    ['target.id must be an opaque id', { target: { type: 'item' } }],
    ['internal vault material cannot be granted', { target: { type: 'item', id: '__history' } }],
    ['grant requires at least one operation', { operations: [] }],
    ['grant requires at least one operation', { operations: 'USE' }],
    ['grant operations are invalid', { operations: ['USE', 'USE'] }],
    ['grant operations are invalid', { operations: ['toString'] }],
    ['purpose is required', { purpose: ' \n ' }],
    ['expiresAt must be an ISO timestamp', { expiresAt: 'tomorrow' }],
    // As a text, this would be a year.
    ['expiresAt must be an ISO timestamp', { expiresAt: 2027 }],
    ['maxUses must be a positive integer', { maxUses: 0 }],
    ['maxUses must be a positive integer', { maxUses: 2 ** 53 }],
    ['usedCount is invalid', { usedCount: 2 }],
    ['usedCount is invalid', { usedCount: 0.5 }],
    ['usedCount is invalid', { usedCount: -1 }],
    ['invalid approvalMode', { approvalMode: 'always' }],
    ['invalid grant status', { status: 'expired' }],
    ['invalid grant revision', { revision: 0 }],
    ['invalid grant revision', { revision: 1.5 }],
    ['createdAt must be an ISO timestamp', { createdAt: '' }],
    ['updatedAt must be an ISO timestamp', { updatedAt: false }],
    ['allowedOrigins must be a non-empty list of unique entries', { allowedOrigins: null }],
    ['allowedOrigins must be a non-empty list of unique entries', { allowedOrigins: [] }],
    ['allowedOrigins must be a non-empty list of unique entries', { allowedOrigins: [...origins(1), ...origins(1)] }],
    ['allowedOrigins must be a non-empty list of unique entries', { allowedOrigins: origins(21) }],
    ['allowedOrigins is invalid', { allowedOrigins: ['https://shop.example/'] }],
    ['allowedHosts must be a non-empty list of unique entries', { allowedHosts: 'api.example' }],
    ['allowedHosts is invalid', { allowedHosts: ['api.example', '*.example'] }],
  ])('refuses with "%s": %j', (message, change) => {
    // Only one field differs from a valid grant, so the message can come from no other.
    expect(() => assertGrant({ ...grant, ...change })).toThrow(refusal(message))
  })
})
