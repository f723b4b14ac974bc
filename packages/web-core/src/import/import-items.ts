import { type NewItems, restoreBackupItems } from '../backup/restore.ts'
import { type ItemPayload, stampPayload, textOf } from '../item-types/index.ts'
import { parseTotpInput } from '../totp.ts'

/** Saves imported payloads as new items, as a restored backup is saved, with dates and working one-time codes. */
export function importItems({ items, ...options }: NewItems) {
  return restoreBackupItems({ ...options, items: readyToSave(items) })
}

/** Prepares each payload when its turn comes: the date is that of its own save. */
function* readyToSave(items: Iterable<ItemPayload>): Generator<ItemPayload, void> {
  for (const item of items) yield stampPayload(withOneAddress(withTotpSecret(item)))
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

/** Exports join the addresses of a login with commas, and such a link leads nowhere. The notes keep the others. */
function withOneAddress(item: ItemPayload): ItemPayload {
  const [url, ...others] = textOf(item.url).split(/,\s*(?=https?:\/\/)/i)
  if (others.length === 0) return item
  return { ...item, url, notes: [textOf(item.notes), ...others].filter(Boolean).join('\n') }
}
