import { type DecryptedItem, type FoundRecipientPins, findRecipientPins } from '@orvane-tavra/web-core'

/** Returns the sharing keys that the person has confirmed, or none if another client has stored malformed ones. */
export function recipientPinsIn(
  items: readonly DecryptedItem[],
): FoundRecipientPins | { record: null; extraRecords: []; payload: null } {
  try {
    return findRecipientPins(items)
  } catch {
    return { record: null, extraRecords: [], payload: null }
  }
}
