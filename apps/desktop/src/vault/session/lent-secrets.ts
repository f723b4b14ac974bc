/** What callers get of one opened item, and for how long. */
import type { VaultSession } from '@orvane-tavra/web-core/vault'

export type OpenedItem = Awaited<ReturnType<VaultSession['decryptItem']>> & object

/** One API key, lent for one callback. */
export interface ApiSecret {
  kind: 'api_secret'
  endpoint: string
  service: string
  secret: string
}

/** One login, lent for one callback. */
export interface Login {
  username: string
  password: string
  /** Returns the code of two-step sign-in, or null when the login has none. Its seed is never handed out. */
  totp(): unknown
}

export interface LoginPlace {
  /** Of the page that is signed in to. */
  origin: string
  /** Turns the seed of two-step sign-in into the current code. */
  makeTotp?: (seed: string) => unknown
}

/** What may be shown of an API key. */
export interface ProviderItem {
  title: string
  service: string
  endpoint: string
  hasSecret: boolean
}

const SECRET_FIELDS = ['secret', 'password', 'totpSecret']
const SHOWN_LENGTH = 200
const SCHEME = /^[a-z][a-z\d+.-]*:/i

export function apiSecretIn({ type, endpoint, service, secret }: OpenedItem): ApiSecret {
  if (type !== 'api_secret' || typeof secret !== 'string') throw new Error('no API key')
  return { kind: 'api_secret', endpoint: textOf(endpoint), service: textOf(service), secret }
}

/** Only the exact origin that the login was saved for gets it: not its subdomains, and not without encryption. */
export function loginIn(item: OpenedItem, { origin, makeTotp }: LoginPlace): Login {
  const { type, url, username, password } = item
  if (type !== 'login' || typeof password !== 'string' || !password) throw new Error('no login')
  const savedOrigin = originOf(url)
  if (savedOrigin === null || savedOrigin !== origin) throw new Error('a login for another site')
  return {
    username: textOf(username),
    password,
    // Read when it is asked for: once the login is wiped, there is no seed.
    totp: () => (item.totpSecret && makeTotp ? makeTotp(item.totpSecret) : null),
  }
}

export function describeItem({ type, title, service, endpoint, secret }: OpenedItem): ProviderItem {
  if (type !== 'api_secret') throw new Error('no API key')
  return {
    title: textOf(title).slice(0, SHOWN_LENGTH),
    service: textOf(service).slice(0, SHOWN_LENGTH),
    endpoint: textOf(endpoint),
    hasSecret: textOf(secret) !== '',
  }
}

/** Texts can't be zero-filled, but nobody who kept the object finds a secret in it later. */
export function wipeSecrets(holder: object): void {
  for (const field of SECRET_FIELDS) if (field in holder) Object.assign(holder, { [field]: '' })
}

/** Returns the origin of a login's address, which may lack its scheme. An opaque origin is no site's. */
function originOf(url: unknown): string | null {
  const address = textOf(url)
  const { origin } = (address && URL.parse(SCHEME.test(address) ? address : `https://${address}`)) || {}
  return origin && origin !== 'null' ? origin : null
}

function textOf(value: unknown): string {
  return typeof value === 'string' ? value : ''
}
