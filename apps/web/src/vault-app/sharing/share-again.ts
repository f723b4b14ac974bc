/**
 * Tells the person that sharing must be repeated after a key change.
 */
export const SHARE_AGAIN =
  "A vault has a new key now. If you share it with people, they can't open it any more: share it with them again."
