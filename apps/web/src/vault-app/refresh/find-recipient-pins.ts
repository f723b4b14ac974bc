import { type DecryptedItem, type FoundRecipientPins, findRecipientPins } from '@orvane-tavra/web-core'

/** The sharing keys that the person has confirmed. None count when another client has left malformed ones. */
export function recipientPinsIn(
  items: readonly DecryptedItem[],
): FoundRecipientPins | { record: null; extraRecords: []; payload: null } {
  try {
    return findRecipientPins(items)
  } catch {
    return { record: null, extraRecords: [], payload: null }
  }
}
