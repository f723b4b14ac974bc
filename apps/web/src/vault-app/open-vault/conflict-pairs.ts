import { type DecryptedItem, textOf } from '@orvane-tavra/web-core'
import type { ConflictPair } from '../state.ts'

/** Pairs each conflict copy with the item that it is a copy of. A pair is found under the ids of both. */
export function conflictPairs(items: readonly DecryptedItem[]): ReadonlyMap<string, ConflictPair> {
  const copies = items.filter(({ payload }) => payload.conflictOf)
  // The usual vault has none.
  if (copies.length === 0) return new Map()

  const byId = new Map(items.map((item) => [item.record.id, item]))
  const pairs = new Map<string, ConflictPair>()
  for (const copy of copies) {
    const current = byId.get(textOf(copy.payload.conflictOf))
    if (current && current !== copy) pairs.set(copy.record.id, { current, copy })
  }
  for (const pair of [...pairs.values()]) {
    const { id } = pair.current.record
    if (!pairs.has(id)) pairs.set(id, pair)
  }
  return pairs
}
