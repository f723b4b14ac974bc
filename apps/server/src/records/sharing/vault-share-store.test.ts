/*
 * Runs vault shares, single envelopes and a rotation against a store and checks what is accepted,
 * what is refused and what stays stored after a refusal. A fresh store before each test holds one
 * vault of ada's and one of ben's, so no memberships carry over. The share helper sends a matching
 * membership and envelope together, and the members helper reads back the stored generations. The
 * error builders at the end give the expected refusals.
 */
import type { VaultKeyEnvelope, VaultMembership } from '@orvane-tavra/web-core/records'
import { beforeEach, expect, it } from 'vitest'
import { AccessDeniedError, RevisionConflictError } from '../../lib/refusals.ts'
import { CiphertextStore } from '../../store/ciphertext-store.ts'
import { aMembership, aVaultKeyEnvelope, aVaultRotation } from '../../store/test/a-share.ts'
import { aVault } from '../../store/test/records.ts'

let store: CiphertextStore

beforeEach(() => {
  store = new CiphertextStore()
  store.putVault('ada', 'ada-home', aVault())
  // Gives ben a real vault, so that ada is refused for ownership and not just because the id is
  // unknown.
  store.putVault('ben', 'ben-home', aVault({ id: 'ben-home', userId: 'ben' }))
})

/** Ada shares her home vault; revision 1 is a first share. */
function share(member: string, generation: number, revision = 1) {
  const membership = aMembership(member, { generation, revision })
  // The last argument is the revision expected in the store: 0 for a first share, 2 when revision
  // 3 is sent.
  return store.commitVaultShare('ada', 'ada-home', membership, aVaultKeyEnvelope(member, { generation }), revision - 1)
}

const members = () =>
  store.listVaultMemberships('ada', 'ada-home').map(({ memberUserId, generation }) => [memberUserId, generation])

it('lets people in at the current generation, and moves an active member to the next', () => {
  const stale = new AccessDeniedError('stale vault share generation')
  // With no memberships the current generation counts as 1, so a first share at 2 is already too
  // high.
  expect(() => share('cleo', 2)).toThrow(stale)
  expect(share('cleo', 1)).toEqual({ membership: aMembership('cleo'), envelope: aVaultKeyEnvelope('cleo') })
  expect(() => share('ben', 2)).toThrow(stale)
  share('ben', 1)
  // An active member may go one generation up, from 1 to 2, but not two.
  expect(() => share('cleo', 3, 2)).toThrow(stale)
  share('cleo', 2, 2)
  // Cleo's move made 2 the highest generation in the vault, so a newcomer can no longer enter at
  // 1.
  expect(() => share('dan', 1)).toThrow(stale)
  share('dan', 2)
  expect(members()).toEqual([
    ['ben', 1],
    ['cleo', 2],
    ['dan', 2],
  ])
  // Moving cleo on leaves ben active at generation 1, and he still gets the envelope of that
  // generation.
  expect(store.getVaultShare('ben', 'ada-home')).toMatchObject({ envelope: { generation: 1 } })
})

it('lets somebody in again whom a rotation has shut out', () => {
  share('ben', 1)
  share('cleo', 1)
  store.commitVaultRotation('ada', 'ada-home', aVaultRotation(store, 'ben'))
  // The rotation made 2 the current generation. Only an active member may go to current + 1, and
  // ben is now revoked, so 3 is refused.
  expect(() => share('ben', 3, 3)).toThrow('stale vault share generation')
  // The revoked membership keeps its row, now at revision 2, so sharing again continues with
  // revision 3 instead of starting at 1.
  share('ben', 2, 3)
  expect(store.getSharedVaultSnapshot('ben', 'ada-home')).toMatchObject({ envelope: { generation: 2 } })
})

// Each row spoils one part of a share that would otherwise pass. The row with revision 7 would
// also be a conflict, but the check for an existing envelope comes first and decides the error.
it.each<[string, Partial<VaultMembership>, Partial<VaultKeyEnvelope>, number | null, Error]>([
  ['a membership of another vault', { vaultId: 'ben-home' }, {}, 1, mismatch()],
  ['a membership of another owner', { ownerUserId: 'ben' }, {}, 1, mismatch()],
  ['a revoked membership', { status: 'revoked' }, {}, 1, mismatch()],
  ['an envelope for another vault', {}, { vaultId: 'ben-home' }, 1, mismatch()],
  ['an envelope of another owner', {}, { ownerUserId: 'ben' }, 1, mismatch()],
  ['an envelope for somebody else', {}, { recipientUserId: 'cleo' }, 1, mismatch()],
  ['an envelope of another generation', {}, { generation: 3 }, 1, mismatch()],
  ['a generation that skips one', { generation: 3 }, { generation: 3 }, 1, stale()],
  ['a second envelope, whatever the revision', { generation: 1 }, { generation: 1 }, 7, taken()],
  ['a wrong revision', {}, {}, null, new RevisionConflictError(1)],
  // The membership has been written when this check fails.
  ['an envelope of another kind', {}, { kind: 'itemKeyEnvelope' as 'vaultKeyEnvelope' }, 1, identity()],
])('refuses %s', (_about, membershipFields, envelopeFields, ifRevision, refusal) => {
  share('ben', 1)
  const membership = aMembership('ben', { revision: 2, generation: 2, ...membershipFields })
  const envelope = aVaultKeyEnvelope('ben', { generation: 2, ...envelopeFields })
  const commit = () => store.commitVaultShare('ada', 'ada-home', membership, envelope, ifRevision)
  expect(commit).toThrow(refusal)
  // A refused share must leave nothing behind, even when the membership was written before the
  // envelope failed: ben stays at generation 1 and revision 1.
  expect(members()).toEqual([['ben', 1]])
  expect(store.getVaultShare('ben', 'ada-home')).toMatchObject({ membership: { revision: 1 } })
})

it('seals a key only to an active member of the same generation, and once', () => {
  const seal = (generation: number) =>
    store.putVaultKeyEnvelope('ada', 'ada-home', 'ben', aVaultKeyEnvelope('ben', { generation }))
  const inactive = new AccessDeniedError('active membership generation required')
  expect(() => seal(1)).toThrow(inactive)
  store.putVaultMembership('ada', 'ada-home', 'ben', aMembership('ben'))
  expect(() => seal(2)).toThrow(inactive)
  seal(1)
  expect(() => seal(1)).toThrow(taken())
  store.putVaultMembership('ada', 'ada-home', 'ben', aMembership('ben', { revision: 2, status: 'revoked' }), 1)
  // The envelope for generation 1 still exists, but the membership's status is checked before
  // duplicates, so the refusal is about the inactive member.
  expect(() => seal(1)).toThrow(inactive)
})

// The share row passes a membership made for ada's home vault. The vault checks run before the two
// records are compared, so the mismatch never shows.
it.each<[string, (vaultId: string) => unknown]>([
  ['the members of', (id) => store.listVaultMemberships('ada', id)],
  ['a membership of', (id) => store.putVaultMembership('ada', id, 'cleo', aMembership('cleo', { vaultId: id }))],
  ['an envelope of', (id) => store.putVaultKeyEnvelope('ada', id, 'cleo', aVaultKeyEnvelope('cleo', { vaultId: id }))],
  ['a share of', (id) => store.commitVaultShare('ada', id, aMembership('cleo'), aVaultKeyEnvelope('cleo'))],
  ['a new key for', (id) => store.commitVaultRotation('ada', id, aVaultRotation(store, 'cleo'))],
])('%s a vault: only for its owner, and never for an internal vault', (_about, use) => {
  const internal = new AccessDeniedError('internal vaults cannot be shared')
  store.putVault('ada', '__system', aVault({ id: '__system' }))
  expect(() => use('__system')).toThrow(internal)
  // The prefix alone decides: this vault doesn't exist, yet the answer is the same as for the
  // stored one.
  expect(() => use('__nobodys')).toThrow(internal)
  expect(() => use('ben-home')).toThrow(new AccessDeniedError())
  expect(() => use('nobodys')).toThrow(new AccessDeniedError())
})

/**
 * These builders are function declarations because the table of refusals calls them while the
 * module loads, before a const down here would have a value.
 */
function mismatch() {
  return new AccessDeniedError('membership and envelope mismatch')
}
function stale() {
  return new AccessDeniedError('stale vault share generation')
}
function taken() {
  return new AccessDeniedError('vault envelope already exists for generation')
}
function identity() {
  return new AccessDeniedError('vault envelope identity mismatch')
}
