import { type DecryptedItem, flaggedItems, secretChangedAt, type TouchedItem } from '@orvane-tavra/web-core'
import { itemNames } from '@orvane-tavra/web-core/agent-console'
import type { SecretsToRotate } from '../stop-all/use-stop-all.ts'

/**
 * Returns the items whose secret an agent had, until it is changed. Most of them carry a flag, which outlasts a lock.
 * `afterStop` also names those that couldn't be flagged.
 */
export function secretsToRotate(items: readonly DecryptedItem[], afterStop: SecretsToRotate | null): TouchedItem[] {
  const payloads = new Map(items.map(({ record, payload }) => [record.id, payload]))
  function isLeft({ itemId, lastTouchedAt }: TouchedItem) {
    const payload = payloads.get(itemId)
    return !payload || secretChangedAt(payload) <= lastTouchedAt
  }
  const found = afterStop ? [...afterStop.touched, ...afterStop.flagged].filter(isLeft) : []
  const entries = new Map([...found, ...flaggedItems(items)].map((entry) => [entry.itemId, entry]))
  const names = itemNames(items)
  return Array.from(entries.values(), (entry) => ({ ...entry, title: names.get(entry.itemId) ?? entry.title }))
}
