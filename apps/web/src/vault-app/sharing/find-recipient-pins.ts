import { type DecryptedItem, type FoundRecipientPins, findRecipientPins } from '@orvane-tavra/web-core'

const UNREADABLE = { record: null, extraRecords: [], payload: null } as const

/**
 * Returns the sharing keys that the person has confirmed. Their payload is null if another client has stored malformed
 * ones, and while the server withholds some: a changed key would then pass for one that was never confirmed.
 */
export function recipientPinsIn(
  items: readonly DecryptedItem[],
  arePinsStale: boolean,
): FoundRecipientPins | typeof UNREADABLE {
  if (arePinsStale) return UNREADABLE
  try {
    return findRecipientPins(items)
  } catch {
    return UNREADABLE
  }
}
