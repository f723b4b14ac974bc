import { type NewItems, restoreBackupItems } from '../backup/restore.ts'
import { addressesIn, type ItemPayload, stampPayload, textOf } from '../item-types/index.ts'
import { parseTotpInput } from '../totp.ts'

/** Saves imported payloads as new items, in the way of a restored backup, with dates and working one-time codes. */
export function importItems({ items, ...options }: NewItems) {
  return restoreBackupItems({ ...options, items: readyToSave(items) })
}

/** Prepares each payload only when it is about to be saved, so that its date is that of its own save. */
function* readyToSave(items: Iterable<ItemPayload>): Generator<ItemPayload, void> {
  for (const item of items) yield stampPayload(asSaved(item))
}

export const asSaved = (item: ItemPayload): ItemPayload => withOneAddress(withTotpSecret(item))

/** Exports often hold a whole authenticator link, but codes are made from its secret. An unreadable link stays. */
function withTotpSecret(item: ItemPayload): ItemPayload {
  if (!item.totpSecret) return item
  try {
    return { ...item, totpSecret: parseTotpInput(item.totpSecret) }
  } catch {
    return item
  }
}

/** Some exports write several addresses into one text. The first website becomes the link, the others go into the notes. */
function withOneAddress(item: ItemPayload): ItemPayload {
  const [url, ...others] = addressesIn(textOf(item.url))
  if (others.length === 0) return item
  return { ...item, url, notes: [textOf(item.notes), ...others].filter(Boolean).join('\n') }
}
