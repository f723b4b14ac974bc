import { type ItemPayload, itemTypeOf, textOf } from '@orvane-tavra/web-core'

/** What the card of an opened share says about an item's secrets, without showing any. Only a note is shown in full. */
export function whatIsInside(payload: ItemPayload): string {
  switch (itemTypeOf(payload)) {
    case 'login':
      return textOf(payload.password) ? 'Password decrypted locally' : 'No password'
    case 'api_secret':
      return textOf(payload.secret) ? 'API secret decrypted locally' : 'No secret'
    case 'secure_note':
      return textOf(payload.notes)
    case 'card':
    case 'identity':
      return 'Details decrypted locally'
    default:
      return ''
  }
}
