/*
 * Checks how a grant's target is traced to its vault, for items and vaults that are present,
 * deleted, internal, moved or owned by somebody else. Each test builds its own store from the same
 * two accounts and queries its database directly.
 */
import type { TargetType } from '@orvane-tavra/agent-broker'
import { expect, it } from 'vitest'
import { adaAndBob } from '../agents/test/ada-and-bob.ts'
import { anItem, aVault } from '../store/test/records.ts'
import { isInNamedVault, itemIsInVault, vaultOfTarget } from './targets.ts'

// The folder row uses the id of a real vault, so its null comes from the type and not from a
// failed lookup.
it.each([
  ['an item is found in its vault', 'item', 'login-1', 'home'],
  ['a vault is its own place', 'vault', 'work', 'work'],
  ['a missing item', 'item', 'nothing', null],
  ['the item of another account', 'item', 'bobs-login', null],
  ['the vault of another account', 'vault', 'bobs-home', null],
  ['an internal vault', 'vault', '__sharing', null],
  ['an item in an internal vault', 'item', 'sharing-keys', null],
  ['an internal item', 'item', '__keys', null],
  ['a deleted item', 'item', 'login-2', null],
  ['a deleted vault', 'vault', 'old', null],
  ['another kind of target', 'folder', 'home', null],
])('what an agent finds: %s', (_case, type, id, vaultId) => {
  const store = adaAndBob()
  const tombstone = { kind: 'item', vaultId: 'home', userId: 'ada', revision: 2, deleted: true } as const
  store.putItem('ada', 'login-2', { ...tombstone, id: 'login-2' }, 1)
  // This item lies in an ordinary vault, so only the check of the item's own id can hide it.
  store.putItem('ada', '__keys', anItem({ id: '__keys', vaultId: 'home' }))
  store.putVault('ada', 'old', aVault({ id: 'old' }))
  // A deleted vault keeps its row with a deleted mark, which the lookup has to filter out.
  store.putVault('ada', 'old', aVault({ id: 'old', revision: 2, deleted: true }), 1)

  expect(vaultOfTarget(store.db, 'ada', type, id)).toBe(vaultId)
})

// A named vault matters only for items: the vault home passes although work is named beside it.
it.each<[string, TargetType, string, string | null, boolean]>([
  ['an item in its vault', 'item', 'login-1', 'home', true],
  ['an item in another vault', 'item', 'login-1', 'work', false],
  ['an item in whichever vault', 'item', 'login-1', null, true],
  ['a vault, where no other vault counts', 'vault', 'home', 'work', true],
])('an agent that names %s', (_what, targetType, targetId, targetVaultId, isThere) => {
  const named = { targetType, targetId, targetVaultId }
  expect(isInNamedVault(adaAndBob().db, 'ada', named)).toBe(isThere)
})

it('an item is in the vault to which its owner has moved it', () => {
  const store = adaAndBob()
  // Moving an item means storing its next revision under another vault id, so the old place stops
  // matching at once.
  store.putItem('ada', 'login-1', anItem({ id: 'login-1', vaultId: 'work', revision: 2 }), 1)

  expect(itemIsInVault(store.db, 'ada', 'login-1', 'work')).toBe(true)
  expect(itemIsInVault(store.db, 'ada', 'login-1', 'home')).toBe(false)
  // The lookup also filters by owner, so bob gets false even with the right item and vault.
  expect(itemIsInVault(store.db, 'bob', 'login-1', 'work')).toBe(false)
})
