import { type NewItems, restoreBackupItems } from '../backup/restore.ts'
import { type ItemPayload, stampPayload } from '../item-types/index.ts'
import { parseTotpInput } from '../totp.ts'

/** Saves imported payloads as new items, as a restored backup is saved, with dates and working one-time codes. */
export function importItems({ items, ...options }: NewItems) {
  return restoreBackupItems({ ...options, items: readyToSave(items) })
}

/** Prepares each payload when its turn comes: the date is that of its own save. */
function* readyToSave(items: Iterable<ItemPayload>): Generator<ItemPayload, void> {
  for (const item of items) yield stampPayload(withTotpSecret(item))
}

/** Exports often hold a whole authenticator link, and no code comes of that. What can't be read stays as it is. */
function withTotpSecret(item: ItemPayload): ItemPayload {
  if (!item.totpSecret) return item
  try {
    return { ...item, totpSecret: parseTotpInput(item.totpSecret) }
  } catch {
    return item
  }
}
