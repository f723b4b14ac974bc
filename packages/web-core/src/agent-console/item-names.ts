import { type ItemPayload, textOf, titleOf } from '../item-types/index.ts'
import type { ItemRecord } from '../records/index.ts'

export interface NamedItem {
  record: Pick<ItemRecord, 'id'>
  payload: ItemPayload
}

/**
 * Returns by its id what each item is called where the owner decides about it. Browsers export the logins of one site under
 * the same title, so those that share theirs have the user name beside it.
 */
export function itemNames(
  items: readonly NamedItem[],
  nameOf: (payload: ItemPayload) => string = titleOf,
): ReadonlyMap<string, string> {
  const alike = Map.groupBy(items, ({ payload }) => nameOf(payload))
  return new Map(
    items.map(({ record, payload }) => {
      const name = nameOf(payload)
      const username = alike.get(name)!.length > 1 && textOf(payload.username)
      return [record.id, username ? `${name}, ${username}` : name]
    }),
  )
}

export const loginTitle = (payload: ItemPayload): string => textOf(payload.title) || 'Untitled login'
