import { drawnName, type ItemPayload, textOf, titleOf } from '../item-types/index.ts'
import type { ItemRecord } from '../records/index.ts'

export interface NamedItem {
  record: Pick<ItemRecord, 'id'>
  payload: ItemPayload
}

/**
 * Returns the user names, by the ids of the items, of those that have the same name as another. Browsers export the logins of
 * one site under the same title.
 */
export function tellingUsernames(
  items: readonly NamedItem[],
  nameOf: (payload: ItemPayload) => string = titleOf,
): ReadonlyMap<string, string> {
  const alike = [...Map.groupBy(items, ({ payload }) => nameOf(payload)).values()].filter(({ length }) => length > 1)
  return new Map(alike.flat().map(({ record, payload }) => [record.id, drawnName(textOf(payload.username))]))
}

/** Returns by its id what each item is called where the owner decides about it. No two logins of a site are called the same. */
export function itemNames(
  items: readonly NamedItem[],
  nameOf: (payload: ItemPayload) => string = titleOf,
): ReadonlyMap<string, string> {
  const usernames = tellingUsernames(items, nameOf)
  return new Map(
    items.map(({ record, payload }) => {
      const username = usernames.get(record.id)
      return [record.id, username ? `${nameOf(payload)}, ${username}` : nameOf(payload)]
    }),
  )
}

export const loginTitle = (payload: ItemPayload): string => drawnName(textOf(payload.title)) || 'Untitled login'
