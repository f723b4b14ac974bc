/** Texts that the web vault and the browser extension share. */

export const PERMISSION_LABELS = { use: 'Use', reveal: 'Reveal', edit: 'Edit', share: 'Share' } as const

/**
 * Has the same four keys as `PERMISSION_LABELS`, so one permission name finds both its label and
 * its sentence. No type ties the two objects together, so a permission added to one must be added
 * to the other by hand.
 */
export const PERMISSION_DESCRIPTIONS = {
  use: 'Can log in, but can’t see the password.',
  reveal: 'Can see the password or secret.',
  edit: 'Can change the item.',
  share: 'Can share the item with others.',
} as const

export const AGENT_ACCESS_INTRO =
  'You choose what each agent can do with each item. With Use, an agent can log in but never sees the password. If you revoke access, it stops straight away.'

export const CAPTCHAS_LOCAL = 'The check runs on your device. You don’t upload a photo or ID.'
export const CAPTCHAS_IMAGE_PUZZLES =
  'Sites that only use image puzzles will still show them. Orvane Tavra doesn’t solve CAPTCHAs.'
export const CAPTCHAS_VERIFIED = 'Done. Supported sites won’t show you a CAPTCHA now.'
export const TURN_OFF_CAPTCHAS = 'Turn off on this device'

export const DELETE_ITEM_BODY = 'Deletes every item in your vault. You can’t undo this.'
export const ALLOWED_ONCE = 'Allowed this one time.'
export const OPEN_SOURCE_LICENCES = 'Open source licences'
export const NOTIFICATIONS_EMPTY = 'You’re all caught up.'

/**
 * `lockedOut` is computed while the module loads, before the line that declares `lockedOutWait` is
 * reached. That works because function declarations are hoisted; as a `const` arrow function it
 * would throw here.
 */
export const UNLOCK_ERRORS = {
  empty: 'Enter your vault password.',
  wrong: 'That password doesn’t match this vault. Check it and try again.',
  lockedOut: lockedOutWait(30),
} as const

export function lockedOutWait(seconds: number): string {
  // Only exactly 1 takes the singular, so 0 gives "0 seconds".
  return `Too many attempts. Wait ${seconds} ${seconds === 1 ? 'second' : 'seconds'}, or use your recovery key.`
}

export const DELETE_VAULT = {
  title: 'Delete your vault?',
  body: 'This deletes every item on all your devices and signs them out. You can’t undo this. Download an encrypted backup first if you might need anything.',
  field: 'Type DELETE to confirm',
  passwordField: 'Vault password',
  cancel: 'Cancel',
  confirm: 'Delete vault forever',
} as const

/**
 * Takes a single parameter, so it can be passed straight to `map`, whose extra index argument is
 * ignored.
 */
export function itemCount(count: number): string {
  return `${count} ${count === 1 ? 'item' : 'items'}`
}
