/**
 * Whether loading an address may change something, judged by the address alone.
 *
 * A plain link can cancel an order or confirm a payment. Its path or query often says so, or carries a token that works
 * only once.
 */

/** Every other method can change something. */
export const SAFE_METHODS: readonly string[] = ['GET', 'HEAD', 'OPTIONS']

// biome-ignore format: a list of words
const RISK_WORDS = [
  'delete', 'remove', 'cancel', 'unsubscribe', 'transfer', 'confirm', 'destroy', 'revoke', 'disable', 'deactivate',
  'erase', 'purchase', 'checkout', 'logout', 'signout', 'sign-out',
]
const RISKY_PATH = new RegExp(`(?:^|[/_.-])(?:${RISK_WORDS.join('|')})(?=$|[/_.-])`)

// biome-ignore format: a list of words
const ACTION_KEYS = [
  'action', 'act', 'op', 'do', 'cmd', 'command', 'delete', 'remove', 'cancel', 'unsubscribe', 'confirm', 'transfer',
]
// biome-ignore format: a list of words
export const TOKEN_KEYS = [
  'token', 'nonce', 'otp', 'csrf', 'xsrf', 'sig', 'signature', 'auth', 'authenticity_token', 'code', 'key',
]

/** Servers take no longer ones. A page can make up one whose query takes seconds to read, and the app would stand still. */
const MAX_ADDRESS = 2 ** 14

export type AddressRisk = 'unreadable_address' | 'path' | 'query_key' | 'query_value' | 'token_like'

export function urlRisk(address: string): { risky: boolean; reason: AddressRisk | null } {
  const reason = riskOf(parsedAddress(address))
  return { risky: reason !== null, reason }
}

function riskOf(url: URL | null): AddressRisk | null {
  if (!url) return 'unreadable_address'
  if (isRiskyPath(url.pathname)) return 'path'
  for (const [key, value] of url.searchParams) {
    if ([...ACTION_KEYS, ...TOKEN_KEYS].includes(key.toLowerCase())) return 'query_key'
    if (RISK_WORDS.includes(value.toLowerCase())) return 'query_value'
    if (isTokenLike(value)) return 'token_like'
  }
  return null
}

export const isRiskyPath = (path: string) => RISKY_PATH.test(plainPath(path))

/** Whether an address names what it changes, and doesn't only carry a token: sites lead to a sign-in and back with one. */
export function namesChange(address: string): boolean {
  const url = parsedAddress(address)
  if (!url || isRiskyPath(url.pathname)) return true
  return [...url.searchParams].some(
    ([key, value]) => ACTION_KEYS.includes(key.toLowerCase()) || RISK_WORDS.includes(value.toLowerCase()),
  )
}

/** What belongs to an order or a sign-in that was let through. */
const OWN_WORDS = ['confirm', 'checkout', 'purchase']

/** Whether the page to which a change leads would do something else, such as delete. Only a payment may end in a transfer. */
export function namesAnotherChange(address: string, isPayment: boolean): boolean {
  const url = parsedAddress(address)
  if (!url) return true
  const others = RISK_WORDS.filter((word) => !OWN_WORDS.includes(word) && !(isPayment && word === 'transfer'))
  const path = plainPath(url.pathname).split(/[/_.-]/)
  return others.some(
    (word) => path.includes(word) || [...url.searchParams].flat().some((text) => text.toLowerCase() === word),
  )
}

export const parsedAddress = (address: string) => (address.length > MAX_ADDRESS ? null : URL.parse(address))

/** Returns the path in lower case and without the escapes in which plain letters can hide. */
export function plainPath(path: string): string {
  return path.replace(/%[0-7][\da-f]/gi, (letter) => decodeURIComponent(letter)).toLowerCase()
}

/** Twenty letters and digits with a digit among them, or sixteen hexadecimal digits. */
export function isTokenLike(text: string): boolean {
  return (/^[\w-]{20,}$/.test(text) && /\d/.test(text)) || /^[0-9a-f]{16,}$/i.test(text)
}
