/*
 * Matches one use against the grant that covers it and the approval that the owner gave, and
 * checks when a grant has ended. The cases share one grant, the use derived from it and an
 * approval made from that use. Those that need other facts spread them into a copy, so the shared
 * objects stay as they are.
 */
import { describe, expect, it } from 'vitest'
import {
  type AccessGrant,
  type ApprovalBinding,
  approvalIsFor,
  createGrant,
  grantCovers,
  grantEnd,
  inputDigest,
  uncoveredPart,
  useUnder,
  type VaultUse,
} from './index.ts'

/**
 * Bound to run-1, because without a taskRunId the check of the run is skipped and another run
 * would be covered.
 */
const grant: AccessGrant = {
  ...createGrant({
    id: 'grant-1',
    ownerUserId: 'ada',
    agentId: 'bot',
    target: { type: 'item', id: 'login-1' },
    operations: ['USE', 'EDIT'],
    purpose: 'Read the invoices',
  }),
  taskRunId: 'run-1',
}
/**
 * The run, the target and the purpose come from the grant. No inputDigest is set, so approvalIsFor
 * falls back to comparing destinations.
 */
const use = useUnder(grant, { operation: 'USE' })
const approval: ApprovalBinding = { ...use, inputDigest: inputDigest({}) }

/** Each fact of the use with another value, and the part of a grant that rules it out. */
const otherFacts: {
  /**
   * The type checker demands an entry for each fact of VaultUse outside the input. The second
   * value is needed only where the part has another name: both target facts are reported as
   * 'target'.
   */
  [Fact in Exclude<keyof VaultUse, 'inputSummary' | 'inputDigest'>]: [VaultUse[Fact], ruledOutBy?: string]
} = {
  ownerUserId: ['bob'],
  agentId: ['eve'],
  grantId: ['grant-2'],
  grantRevision: [2],
  runId: ['run-2'],
  operation: ['REVEAL'],
  targetType: ['vault', 'target'],
  targetId: ['login-2', 'target'],
  purpose: ['Pay the invoices'],
}

it('a grant covers the use that it is for, and an approval is for the use about which the owner was asked', () => {
  expect(grantCovers(grant, use)).toBe(true)
  expect(approvalIsFor(approval, use)).toBe(true)
})

it.each(Object.entries(otherFacts))('neither holds for a use with another %s', (fact, [value, ruledOutBy = fact]) => {
  const other = { ...use, [fact]: value }
  // Even a lookup that finds every item in every vault changes nothing, since it is asked only
  // when the grant is for a vault.
  expect(uncoveredPart(grant, other, () => true)).toBe(ruledOutBy)
  expect(grantCovers(grant, other, () => true)).toBe(false)
  expect(approvalIsFor(approval, other)).toBe(false)
})

it('a grant from the owner covers every run', () => {
  const { taskRunId: _, ...ownersGrant } = grant
  expect(grantCovers(ownersGrant, { ...use, runId: 'run-2' })).toBe(true)
})

// An item with the id 'home' is refused because ids are compared directly only between targets of
// the same type.
it.each<[string, Partial<VaultUse>, boolean]>([
  ['the vault itself', { targetType: 'vault', targetId: 'home' }, true],
  ['no other vault', { targetType: 'vault', targetId: 'work' }, false],
  ['the items in it', { targetId: 'login-1' }, true],
  ['no item elsewhere', { targetId: 'login-2' }, false],
  ['no item that has the id of the vault', { targetId: 'home' }, false],
])('a grant for a vault covers %s', (_what, target, isCovered) => {
  const vaultGrant: AccessGrant = { ...grant, target: { type: 'vault', id: 'home' } }
  const isAtHome = (itemId: string, vaultId: string) => itemId === 'login-1' && vaultId === 'home'
  expect(grantCovers(vaultGrant, { ...use, ...target }, isAtHome)).toBe(isCovered)
})

// The order of the checks shows here: revoked comes before expired, and expired before exhausted.
// The text 'soon' parses to NaN, which is never later than now, and 0.5 is below the limit but no
// whole number.
it.each<[string, Partial<AccessGrant>, string | null]>([
  ['can be used', { maxUses: 2, usedCount: 1, expiresAt: '2027-01-01T12:00:00.001Z' }, null],
  ['is revoked, whatever else has ended it', { status: 'revoked', usedCount: 1 }, 'revoked'],
  ['expires at this very moment', { expiresAt: '2027-01-01T12:00:00.000Z', usedCount: 1 }, 'expired'],
  ['expires at a time that nobody can read', { expiresAt: 'soon' }, 'expired'],
  ['is used up', { usedCount: 1 }, 'exhausted'],
  ['is damaged, so that nobody knows its uses', { usedCount: 0.5 }, 'exhausted'],
])('a grant %s', (_state, over, end) => {
  expect(grantEnd({ ...grant, ...over }, Date.parse('2027-01-01T12:00:00.000Z'))).toBe(end)
})

describe('an approval', () => {
  const shop = { destination: { type: 'host', value: 'shop.example' } }
  const other = { destination: { type: 'host', value: 'other.example' } }
  const origin = { destination: { type: 'origin', value: 'shop.example' } }
  const signed = { intentHash: 'hash-1', maxSpendCents: 10 }

  it.each<[string, object, object, boolean]>([
    ['for one host is for that one', shop, shop, true],
    ['for one host is for no other', shop, other, false],
    ['for one host is for no origin with the same name', shop, origin, false],
    ['for one host is for no use without one', shop, {}, false],
    ['that names no host is for any', {}, shop, true],
    ['for a signed intent is for that one', signed, signed, true],
    ['for a signed intent is for no other', signed, { intentHash: 'hash-2' }, false],
    ['for a signed intent is for no use without one', signed, {}, false],
    ['for no signed intent is for no use with one', {}, signed, false],
  ])('%s', (_rule, approved, asked, isFor) => {
    // The use below has no digest, so the one given here isn't compared: the intent hash and the
    // destination decide.
    const given = { ...approval, inputSummary: { ...approved }, inputDigest: inputDigest(approved) }
    expect(approvalIsFor(given, { ...use, inputSummary: { ...asked } })).toBe(isFor)
  })

  it('is for the very input of which the digest is known', () => {
    const toShop = { ...approval, inputSummary: shop, inputDigest: inputDigest(shop) }
    // The use's own summary is empty and names no shop, yet the matching digest settles it before
    // destinations are compared.
    expect(approvalIsFor(toShop, { ...use, inputDigest: inputDigest(shop) })).toBe(true)
    expect(approvalIsFor(approval, { ...use, inputDigest: inputDigest(shop) })).toBe(false)
  })
})
