/** What callers get of one opened item, and for how long. */
import type { ItemPayload } from '@orvane-tavra/web-core/vault'
import {
  type ApiSecret,
  ItemUnavailableError,
  type Login,
  type LoginPlace,
  type ProviderItem,
} from '../../lending/lending-vault.ts'

const SHOWN_LENGTH = 200
/** A number behind the colon is a port: `bank.example:8443`. */
const SCHEME = /^[a-z][a-z\d+.-]*:(?!\d)/i

/** Refuses an item that can't be lent. */
export function assertLent(condition: unknown): asserts condition {
  if (!condition) throw new ItemUnavailableError()
}

export function apiSecretIn({ type, endpoint, service, secret }: ItemPayload): ApiSecret {
  assertLent(type === 'api_secret' && typeof secret === 'string')
  return { kind: 'api_secret', endpoint: onlyText(endpoint), service: onlyText(service), secret }
}

/** Only the exact origin that the login was saved for gets it: not its subdomains, and not without encryption. */
export function loginIn(item: ItemPayload, { origin, makeTotp }: LoginPlace): Login {
  const { type, url, username, password } = item
  assertLent(type === 'login' && typeof password === 'string' && password)
  const savedOrigin = originOf(url)
  assertLent(savedOrigin && savedOrigin === origin)
  return {
    username: onlyText(username),
    password,
    // Read when it is asked for: once the login is wiped, there is no seed.
    totp: () => (item.totpSecret && makeTotp ? makeTotp(item.totpSecret) : null),
  }
}

export function describeItem({ type, title, service, endpoint, secret }: ItemPayload): ProviderItem {
  assertLent(type === 'api_secret')
  return {
    title: onlyText(title).slice(0, SHOWN_LENGTH),
    service: onlyText(service).slice(0, SHOWN_LENGTH),
    endpoint: onlyText(endpoint),
    hasSecret: onlyText(secret) !== '',
  }
}

/** Returns the origin of a login's address, which may lack its scheme. An opaque origin is no site's. */
function originOf(url: unknown): string | null {
  const address = onlyText(url)
  const { origin } = (address && URL.parse(SCHEME.test(address) ? address : `https://${address}`)) || {}
  return origin && origin !== 'null' ? origin : null
}

/** Other clients may have stored anything in a field. */
function onlyText(value: unknown): string {
  return typeof value === 'string' ? value : ''
}
