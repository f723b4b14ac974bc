/*
 * Feeds made by small builders go through `newestRecords`, which must either reduce them or throw,
 * and password parameters go through `isKdfWithinBounds`. One honest feed gives the expected
 * result, and also follows the faulty changes of the refusal table, so that what stands in front
 * of it is the reason for the throw.
 */
import type { KeyBundle, SyncChange } from '@orvane-tavra/web-core/records'
import { describe, expect, it } from 'vitest'
import { aKeyBundle, anItem, aVault } from '../../../../server/src/store/test/records.ts'
import { isKdfWithinBounds, newestRecords } from './newest-records.ts'

const MIB = 2 ** 20

/**
 * The entity id defaults to the record's own id, or to its user id when it has none. Passing
 * another one makes the mismatch that the refusal table needs.
 */
function changeOf(record: SyncChange['record'], entityId = 'id' in record ? record.id : record.userId) {
  return { seq: 1, entityType: record.kind, entityId, revision: record.revision, record } as SyncChange
}

/** An item whose record has so many bytes as JSON. */
function anItemOf(bytes: number, id = 'login') {
  const filled = (text: string) => changeOf(Object.assign(anItem({ id }), { text }))
  // The size with an empty text is subtracted first. If 8 bytes are missing, `repeat` cuts 8 / 3
  // down to two `€`, and 8 % 3 adds `aa`: 8 bytes in 4 characters.
  const missing = bytes - Buffer.byteLength(JSON.stringify(filled('').record))
  // A character of three bytes each, so that the text has far fewer characters.
  return filled('€'.repeat(missing / 3) + 'a'.repeat(missing % 3))
}

const anHonestFeed = () => [
  changeOf(aKeyBundle()),
  changeOf(aVault()),
  changeOf(anItem()),
  changeOf(aKeyBundle({ revision: 2 })),
  changeOf(anItem({ revision: 2 })),
]

it('takes the newest version of each record, also from a server that sends them all', () => {
  expect(newestRecords(anHonestFeed(), 'ada')).toEqual({
    keyBundle: aKeyBundle({ revision: 2 }),
    vaults: new Map([['ada-home', aVault()]]),
    items: new Map([['login', anItem({ revision: 2 })]]),
  })
})

it.each<[string, unknown]>([
  ['no list', { length: 1 }],
  ['a change without a record', [{ entityType: 'item', entityId: 'login' }]],
  ["somebody else's item", [changeOf(anItem({ userId: 'eve' }))]],
  ['an item under another id', [changeOf(anItem(), 'other')]],
  ['a vault under another id', [changeOf(aVault(), 'other')]],
  ['the keys of somebody else', [changeOf(aKeyBundle(), 'eve')]],
  ['older keys after the newer ones', [changeOf(aKeyBundle({ revision: 3 }))]],
  ['keys without a number', [changeOf(aKeyBundle({ revision: Number.NaN }))]],
  ['a record that is a byte too long', [anItemOf(MIB + 1)]],
  ['records that are too long together', Array.from({ length: 17 }, (_, n) => anItemOf(MIB - 1, `item-${n}`))],
  ['too many changes', Array(10_001 - anHonestFeed().length).fill(changeOf(anItem()))],
])('refuses a feed with %s', (_about, changes) => {
  // Order matters for the key bundle: revision 3 comes first, so the honest older one behind it is
  // refused. For the count, 9,996 copies and the 5 honest changes make 10,001.
  const feed = Array.isArray(changes) ? [...changes, ...anHonestFeed()] : changes
  expect(() => newestRecords(feed as SyncChange[], 'ada')).toThrow()
})

it('takes the longest feed that is allowed', () => {
  const long = Array.from({ length: 15 }, (_, n) => anItemOf(MIB, `item-${n}`))
  const many = Array(10_000 - long.length).fill(changeOf(anItem()))
  // The 15 long items have ids of their own, while the 100 copies share `login`, so 15 + 1 items
  // remain.
  expect(newestRecords([...long, ...many.slice(0, 100)], 'ada').items.size).toBe(16)
  expect(newestRecords(many, 'ada').items.size).toBe(1)
})

describe('the parameters of a password', () => {
  const allowed = { memoryKiB: 262_144, iterations: 10, parallelism: 16 }

  it('may be the highest and the lowest', () => {
    expect(isKdfWithinBounds(allowed)).toBe(true)
    expect(isKdfWithinBounds({ memoryKiB: 1, iterations: 1, parallelism: 1 })).toBe(true)
  })

  // The rows that spread `allowed` change one value of a set that is accepted, so that value alone
  // decides. The text `'1'` would pass a plain comparison with 10, so the type counts too.
  it.each<[string, object | undefined]>([
    ['none', undefined],
    ['one missing', { memoryKiB: 8, iterations: 1 }],
    ['too much memory', { ...allowed, memoryKiB: 262_145 }],
    ['too many iterations', { ...allowed, iterations: 11 }],
    ['too many lanes', { ...allowed, parallelism: 17 }],
    ['no iteration', { ...allowed, iterations: 0 }],
    ['half an iteration', { ...allowed, iterations: 1.5 }],
    ['a text', { ...allowed, iterations: '1' }],
  ])('are refused: %s', (_about, kdf) => {
    expect(isKdfWithinBounds(kdf as KeyBundle['kdf'])).toBe(false)
  })
})
