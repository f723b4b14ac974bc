/*
 * Pins down how vault ids are made, recognised and chosen. Near misses, foreign kinds and values
 * that are no strings must be refused, and the choice among several ids must not depend on the
 * order in which they come.
 */
import { expect, it } from 'vitest'
import { isVaultOfKind, newVaultId, ownVaultId, VaultKind } from './vault-ids.ts'

const { personal, system } = VaultKind
const low = 'personal-0d3f0a52-1111-4222-8333-444455556666'
const high = 'personal-9d3f0a52-1111-4222-8333-444455556666'

it.each([personal, system])('a new id of kind "%s" is unique and belongs to the kind', (kind) => {
  const ids = [newVaultId(kind), newVaultId(kind)]
  expect(ids[0]).not.toBe(ids[1])
  for (const id of ids) {
    // Both kinds have eight characters, so with the hyphen and the 36 characters of a UUID each id
    // has 45.
    expect(id).toHaveLength(45)
    expect(isVaultOfKind(id, kind)).toBe(true)
  }
})

it('refuses a new id of an unknown kind', () => {
  expect(() => newVaultId('shared' as never)).toThrow('unknown vault kind: shared')
})

it.each([
  ['the id of an older vault', '__system', system, true],
  ['an upper-case UUID', high.toUpperCase().replace('PERSONAL', 'personal'), personal, false],
  ['a kind and a hyphen', 'personal-', personal, false],
  ['one letter more', 'personals', personal, false],
  ['text after the UUID', `${high}\n`, personal, false],
  ['the other kind', high, system, false],
  ['an unknown kind', 'shared', 'shared' as never, false],
  ['a number', 7, personal, false],
])('says whether an id belongs to a kind: %s', (_name, id, kind, belongs) => {
  expect(isVaultOfKind(id, kind)).toBe(belongs)
})

// A prefix sorts first, so the bare `personal` wins over a longer id. Between the two new ids the
// first differing digit decides: 0 comes before 9.
it.each([
  ['an older vault before any new one', [low, 'personal', high], 'personal'],
  ['the lower of two new ids', [high, low], low],
  ['none among vaults of another kind', ['__system', 'work'], null],
])('finds the own vault: %s', (_name, ids, own) => {
  expect(ownVaultId(ids, personal)).toBe(own)
})
