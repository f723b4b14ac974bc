/** The search of the unlocked vault. It runs on the device at every keystroke, and never looks at a secret. */
import { ITEM_TYPE_ORDER, type ItemPayload, secretFieldKeys, textOf } from './item-types/index.ts'

// biome-ignore format: a list of words
const SEARCHABLE = [
  'type', 'title', 'username', 'url', 'service', 'endpoint', 'notes', 'collection', 'cardholder', 'fullName', 'email',
  'phone', 'documentType',
]

const searchableKeys = new Map<unknown, string[]>(
  ITEM_TYPE_ORDER.map((type) => {
    const secret: string[] = secretFieldKeys(type)
    return [type, SEARCHABLE.filter((key) => !secret.includes(key))]
  }),
)

/** Returns the items with a field that contains the query, ignoring case. Without a query, returns the list itself. */
export function searchDecryptedItems<Item extends { payload: ItemPayload }>(items: Item[], query: string): Item[] {
  // The platform refuses very long patterns, so a pasted document is found by its beginning.
  const [wanted] = /^.{0,1000}/su.exec(query.trim())!
  if (!wanted) return items
  // A pattern that ignores case, since lower-casing long notes takes several times as long as searching them.
  const pattern = new RegExp(wanted.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&'), 'iu')
  return items.filter(({ payload }) => {
    const keys = searchableKeys.get(payload.type) ?? SEARCHABLE
    return keys.some((key) => pattern.test(textOf(payload[key])))
  })
}
