/*
 * Checks the watermark from the change feed or a write, through the comparison, to the storage.
 * The records are bare objects cast to their types, with little more than the fields that the
 * functions read, so neither a server nor encryption is needed. Most expectations are whole
 * objects, so an entry too many fails as well as a missing one.
 */
import { expect, it } from 'vitest'
import type { ItemRecord, SyncChange, VaultRecord } from '../records/index.ts'
import type { DecryptedItem } from '../vault/index.ts'
import {
  checkFreshness,
  createWatermarkStore,
  latestRevisions,
  sharingRevisions,
  type TextStorage,
  writtenRevisions,
} from './watermark.ts'

it('takes the highest revision of each record, in whatever order the feed has them', () => {
  const change = (entityType: string, entityId: string, revision: number) =>
    ({ entityType, entityId, revision }) as SyncChange
  // Item a ends at 3 although its 1 comes last, and the vault with the same id keeps an entry of
  // its own. Without the prefix, assigning a number to `__proto__` on a plain object would store
  // nothing.
  const changes = [change('item', 'a', 2), change('item', 'a', 3), change('item', 'a', 1), change('vault', 'a', 1)]
  expect(latestRevisions([...changes, change('item', '__proto__', 4)])).toEqual({
    'item:a': 3,
    'vault:a': 1,
    'item:__proto__': 4,
  })
})

// The columns are the stored watermark, the served revisions, the next watermark and the
// violations. In the last row item a stays at 3 and the missing item at 1, while the new item b
// still enters. Rollbacks come before missing records, because they are looked for first.
it.each([
  ['a device that has seen nothing', {}, { 'item:a': 3 }, { 'item:a': 3 }, []],
  [
    'newer and equal revisions',
    { 'item:a': 3, 'item:b': 1 },
    { 'item:b': 2, 'item:a': 3 },
    { 'item:a': 3, 'item:b': 2 },
    [],
  ],
  [
    'older revisions, and records left out',
    { 'item:gone': 1, 'item:a': 3 },
    { 'item:a': 2, 'item:b': 1 },
    { 'item:gone': 1, 'item:a': 3, 'item:b': 1 },
    [
      { kind: 'rollback', key: 'item:a', seen: 3, served: 2 },
      { kind: 'missing', key: 'item:gone', seen: 1 },
    ],
  ],
])('only moves the watermark forward: %s', (_name, stored, latest, watermark, violations) => {
  expect(checkFreshness(stored, latest)).toEqual({ watermark, violations })
})

it.each([
  ['none', undefined],
  ['a word', 'new'],
  ['a number that JSON can not write', Number.POSITIVE_INFINITY],
])('reports a record as missing when its revision is %s, and keeps the revision seen before', (_name, revision) => {
  // None of the three is a safe integer once converted: the first two become NaN. So
  // `latestRevisions` returns no entry for the item, and the 3 seen before is carried over.
  const served = { entityType: 'item', entityId: 'a', revision } as SyncChange
  expect(checkFreshness({ 'item:a': 3 }, latestRevisions([served]))).toEqual({
    watermark: { 'item:a': 3 },
    violations: [{ kind: 'missing', key: 'item:a', seen: 3 }],
  })
})

it('returns the revisions that a write adds to the feed, including all of a rotation', () => {
  const item = (id: string, revision: number) => ({ kind: 'item', id, revision }) as ItemRecord
  const vault = { kind: 'vault', id: 'home', revision: 2 } as VaultRecord
  expect(writtenRevisions({ record: item('a', 3) })).toEqual({ 'item:a': 3 })
  expect(writtenRevisions({ plan: { item: item('a', 4), shares: [] } })).toEqual({ 'item:a': 4 })
  const rotation = { vault, items: [item('a', 5), item('b', 2)] }
  expect(writtenRevisions({ plan: rotation })).toEqual({ 'vault:home': 2, 'item:a': 5, 'item:b': 2 })
  // A share is neither a vault, an item nor a key bundle, so it adds no entry.
  expect(writtenRevisions({ record: { kind: 'itemShare' } })).toEqual({})
})

it('takes confirmed keys that can’t be read for unchanged, and none from a vault that can be shared', () => {
  const item = (vaultId: string, payload: object) => ({ record: { vaultId }, payload }) as DecryptedItem
  const seen = { 'item:a': 3, recipientPins: 2 }
  // The payload has no `pins`, so counting them throws, and the count of 2 is taken from `seen`.
  // The revision of item a isn't passed on: the caller gets sharing entries alone.
  const malformed = item('__system', { type: '__recipient_pins', version: 2 })
  expect(sharingRevisions([malformed], seen)).toEqual({ recipientPins: 2 })
  expect(sharingRevisions([item('personal', { type: '__sharing_identity', keyId: 'planted' })], seen)).toEqual({})
})

it('keeps the watermark of each person', () => {
  const stored = new Map<string, string>()
  const storage = {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => void stored.set(key, value),
  }
  createWatermarkStore(storage, 'ada').save({ 'item:a': 3 })
  expect(stored).toEqual(new Map([['orvane-tavra:watermark:ada', '{"item:a":3}']]))
  expect(createWatermarkStore(storage, 'ada').load()).toEqual({ 'item:a': 3 })
  expect(createWatermarkStore(storage, 'bob').load()).toEqual({})
})

const refuse = () => {
  throw new Error('The operation is insecure.')
}

// A missing storage is skipped, and one that throws is caught. The texts are valid JSON of the
// wrong shape, except the last, which breaks off and can't be parsed.
it.each<[string, TextStorage | null]>([
  ['no storage', null],
  ['a storage that refuses', { getItem: refuse, setItem: refuse }],
  ...['[1]', 'null', '7', '{"item:a":'].map((text): [string, TextStorage] => [
    text,
    { getItem: () => text, setItem: refuse },
  ]),
])('starts empty and never throws: %s', (_name, storage) => {
  const store = createWatermarkStore(storage, 'ada')
  store.save({ 'item:a': 3 })
  expect(store.load()).toEqual({})
})
