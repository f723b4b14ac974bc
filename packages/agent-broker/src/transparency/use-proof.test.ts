/*
 * Checks how a receipt's claims are held against the snapshot of what allowed the use. `snapshot`
 * and `claims` agree as they stand, and the tests vary them to see which differences count.
 * Snapshots without `capApproval` and the bounds of what a use may cost have cases of their own.
 */
import { expect, it } from 'vitest'
import { claimsMatchUse, claimsSoundSpend, claimsUnknownApproval, type UseSnapshot } from './use-proof.ts'

const snapshot: UseSnapshot = {
  grant: { id: 'grant-1', ownerUserId: 'ada', purpose: 'Read the invoices' },
  request: {
    ownerUserId: 'ada',
    agentId: 'bot',
    itemId: 'login-1',
    purpose: 'Read the invoices',
    runId: 'run-1',
    operation: 'USE',
  },
  principal: { userId: 'ada', agentId: 'bot', hosted: false },
  policy: { strictMode: false, categoriesMode: false },
  reservation: { reservedAt: 0, useOrdinal: 3, grantRevision: 4 },
  approval: { id: 'approval-1' },
  capApproval: { id: 'approval-2' },
}

/**
 * Holds just the claims that `claimsMatchUse` compares: the table below makes a case of each key,
 * so one that isn't compared would fail there.
 */
const claims = {
  ownerUserId: 'ada',
  agentId: 'bot',
  grantId: 'grant-1',
  grantRevision: 4,
  useOrdinal: 3,
  runId: 'run-1',
  operation: 'USE',
  targetType: 'item',
  targetId: 'login-1',
  purpose: 'Read the invoices',
  approvalId: 'approval-1',
  capApprovalId: 'approval-2',
  plaintextDisclosed: false,
}

it('a receipt that says what the snapshot says is that of the use', () => {
  expect(claimsMatchUse({ ...claims, status: 'succeeded' }, snapshot, 'ada')).toBe(true)
  const unapproved = { ...claims, approvalId: null, capApprovalId: null }
  expect(claimsMatchUse(unapproved, { ...snapshot, approval: null, capApproval: null }, 'ada')).toBe(true)
})

it.each(Object.keys(claims))('a receipt with another %s, or without it, is not', (name) => {
  expect(claimsMatchUse({ ...claims, [name]: 'other' }, snapshot, 'ada')).toBe(false)
  // An absent claim reads as undefined too, so this covers a receipt without it. Even an expected
  // null, as for a use without approval, isn't equal to that.
  expect(claimsMatchUse({ ...claims, [name]: undefined }, snapshot, 'ada')).toBe(false)
})

it('an older snapshot fits every receipt that names no approval for a pause', () => {
  // Removed, not set to null: an undefined `capApproval` takes `capApprovalId` out of the
  // comparison, whereas null would demand a null claim.
  const { capApproval: _, ...older } = snapshot
  const { capApprovalId: __, ...unpaused } = claims
  for (const said of [unpaused, { ...claims, capApprovalId: null }]) {
    expect(claimsMatchUse(said, older, 'ada')).toBe(true)
    expect(claimsUnknownApproval(said, older)).toBe(false)
  }
  expect(claimsUnknownApproval(claims, older)).toBe(true)
  expect(claimsUnknownApproval(claims, snapshot)).toBe(false)
})

it.each([
  ['no amount, as in older receipts', {}, true],
  ['nothing', { spendCents: 0, currency: 'AUD' }, true],
  ['the largest amount', { spendCents: 1_000_000_000, currency: 'AUD' }, true],
  ['a cent more', { spendCents: 1_000_000_001, currency: 'AUD' }, false],
  ['half a cent', { spendCents: 0.5, currency: 'AUD' }, false],
  ['less than nothing', { spendCents: -1, currency: 'AUD' }, false],
  ['another currency', { spendCents: 1, currency: 'USD' }, false],
  ['an amount without a currency', { spendCents: 1 }, false],
  ['a currency without an amount', { currency: 'AUD' }, false],
])('what a use has cost may be %s', (_what, said, isSound) => {
  expect(claimsSoundSpend(said)).toBe(isSound)
})
