import { type ItemPayload, titleOf } from '../item-types/index.ts'
import type { DecryptedItem } from '../vault/index.ts'

export interface SavedLogin {
  itemId: string
  title: string
  password: string
  payload: ItemPayload
}

/** The logins that have a password, without what the product itself keeps in its internal vaults. */
export function savedLogins(items: readonly DecryptedItem[]): SavedLogin[] {
  const logins: SavedLogin[] = []
  for (const { record, payload } of items) {
    const { type, password } = payload
    if (type !== 'login' || typeof password !== 'string' || !password || record.vaultId.startsWith('__')) continue
    logins.push({ itemId: record.id, title: titleOf(payload), password, payload })
  }
  return logins
}
