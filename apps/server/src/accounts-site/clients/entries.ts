/** Each kind of entry of the client registry, checked field by field. */
import { isSanEntry } from '../../http/peer-identity.ts'
import { isPlainObject, type PlainObject } from '../../validate/checks.ts'
import { registryFault } from './registry-fault.ts'
import { assertCanonicalHttps, LOOPBACK } from './registry-redirects.ts'

/** An application that may act for people who sign in to it with their account. */
export interface Client {
  readonly id: string
  /**
   * "web": its server redeems the codes, over the back channel. "public": its pages redeem them. "native": a
   * command-line program on the person's device.
   */
  readonly kind: 'web' | 'public' | 'native'
  readonly redirectUris: readonly string[]
  /** The application in which people must be enrolled. */
  readonly membership: 'mirel' | 'kol' | 'none'
  /** The scopes that the client may ask for. A client without any must not send the `scope` parameter at all. */
  readonly scopes: readonly string[]
  readonly maxHandleSeconds: number
  /** Whether the client learns which companies people belong to. */
  readonly orgClaim: boolean
}

export interface OidcClient {
  readonly id: string
  readonly kind: 'oidc'
  readonly redirectUris: readonly string[]
  readonly scopes: readonly string[]
  readonly clientSecretSha256: string
}

/** A resource server that asks the OpenID Connect provider about tokens. */
export interface IntrospectionClient {
  readonly id: string
  readonly kind: 'introspection'
  readonly clientSecretSha256: string
}

/** The backend of an application, known on the back channel by its certificate. */
export interface ResourceServer {
  readonly id: string
  /** The name in its certificate, such as "DNS:backend.example". */
  readonly identity: string
  /** The clients whose codes it may exchange. */
  readonly redeems: readonly string[]
  /** The clients whose handles it may check and revoke. */
  readonly introspects: readonly string[]
}

export const DEFAULT_HANDLE_SECONDS = 30 * 24 * 60 * 60
export const OIDC_SCOPES: readonly string[] = ['openid', 'email', 'profile']

const CLIENT_FIELDS = ['kind', 'redirectUris', 'membership', 'scopes', 'maxHandleSeconds', 'orgClaim']
const CLIENT_KINDS = ['web', 'public', 'native'] as const
const MEMBERSHIPS = ['mirel', 'kol', 'none'] as const
/** The ids of our own applications, which can't be OpenID Connect or introspection clients. */
const OWN_APPLICATIONS = ['mirel', 'kol']

export const ID = /^[A-Za-z0-9][A-Za-z0-9._-]{0,63}$/
export const SCOPE = /^[A-Za-z0-9][A-Za-z0-9:._-]{0,127}$/
const SHA256 = /^[0-9a-f]{64}$/

export function clientEntry(id: string, value: unknown): Client {
  const entry = clientObject(id, value, CLIENT_FIELDS)
  const kind = oneOf(CLIENT_KINDS, entry.kind, `${id}.kind is invalid`)
  const redirectUris = redirectList(id, entry.redirectUris, { native: kind === 'native', strict: id === 'kol' })
  const membership = oneOf(MEMBERSHIPS, entry.membership, `${id}.membership must be mirel, kol or none`)
  const isKol = id === 'kol'
  if (isKol !== (membership === 'kol') || (isKol && kind !== 'web')) {
    throw registryFault(`${id}.membership and kind do not match the kol client`)
  }
  const scopes = textList(entry.scopes, SCOPE, `clients.${id}.scopes`)
  const maxHandleSeconds = (entry.maxHandleSeconds ?? DEFAULT_HANDLE_SECONDS) as number
  if (!Number.isInteger(maxHandleSeconds) || maxHandleSeconds < 1 || maxHandleSeconds > DEFAULT_HANDLE_SECONDS) {
    throw registryFault(`${id}.maxHandleSeconds is invalid`)
  }
  const { orgClaim = false } = entry
  if (typeof orgClaim !== 'boolean') throw registryFault(`${id}.orgClaim must be a boolean`)
  return { id, kind, redirectUris, membership, scopes, maxHandleSeconds, orgClaim }
}

export function oidcClientEntry(id: string, value: unknown): OidcClient {
  const entry = clientObject(id, value, ['kind', 'redirectUris', 'scopes', 'clientSecretSha256'])
  assertNotOwn(id, 'an oidc client')
  const redirectUris = redirectList(id, entry.redirectUris, { native: false, strict: true })
  const scopes = textList(entry.scopes, SCOPE, `clients.${id}.scopes`)
  if (!scopes.includes('openid') || scopes.some((scope) => !OIDC_SCOPES.includes(scope))) {
    throw registryFault(`${id}.scopes must include openid and only openid, email or profile`)
  }
  return { id, kind: 'oidc', redirectUris, scopes, clientSecretSha256: secretDigest(id, entry) }
}

export function introspectionClientEntry(id: string, value: unknown): IntrospectionClient {
  const entry = clientObject(id, value, ['kind', 'clientSecretSha256'])
  assertNotOwn(id, 'an introspection client')
  return { id, kind: 'introspection', clientSecretSha256: secretDigest(id, entry) }
}

export function resourceServerEntry(id: string, value: unknown, clients: ReadonlyMap<string, Client>): ResourceServer {
  if (!ID.test(id)) throw registryFault(`invalid resource server id ${id}`)
  const path = `resourceServers.${id}`
  const entry = objectWith(['identity', 'redeems', 'introspects'], path, value)
  const { identity } = entry
  if (!isSanEntry(identity)) throw registryFault(`${id}.identity must be an exact SAN entry`)
  const redeems = textList(entry.redeems, ID, `${path}.redeems`)
  const introspects = textList(entry.introspects, ID, `${path}.introspects`)
  const unknown = [...redeems, ...introspects].find((clientId) => !clients.has(clientId))
  if (unknown !== undefined) throw registryFault(`${id} refers to unknown client ${unknown}`)
  return { id, identity, redeems, introspects }
}

export function objectAt(path: string, value: unknown): PlainObject {
  if (!isPlainObject(value)) throw registryFault(`${path} must be an object`)
  return value
}

/** Returns the value as an object. Throws when it has other members than the allowed ones. */
export function objectWith(allowed: readonly string[], path: string, value: unknown): PlainObject {
  const object = objectAt(path, value)
  const unsupported = Object.keys(object).find((key) => !allowed.includes(key))
  if (unsupported !== undefined) throw registryFault(`${path}.${unsupported} is not supported`)
  return object
}

function clientObject(id: string, value: unknown, allowed: readonly string[]): PlainObject {
  if (!ID.test(id)) throw registryFault(`invalid client id ${id}`)
  return objectWith(allowed, `clients.${id}`, value)
}

function redirectList(id: string, value: unknown, { native, strict }: { native: boolean; strict: boolean }): string[] {
  if (!Array.isArray(value) || value.length === 0) throw registryFault(`${id}.redirectUris must not be empty`)
  if (native) {
    if (value.length === 1 && value[0] === LOOPBACK) return value
    throw registryFault(`${id}.redirectUris must be ["${LOOPBACK}"] for a native client`)
  }
  for (const [position, redirectUri] of value.entries()) {
    assertCanonicalHttps(redirectUri, `clients.${id}.redirectUris[${position}]`, { strict })
  }
  if (hasDuplicate(value)) throw registryFault(`${id}.redirectUris contains a duplicate`)
  return value
}

function oneOf<T>(allowed: readonly T[], value: unknown, detail: string): T {
  if (!allowed.includes(value as T)) throw registryFault(detail)
  return value as T
}

function textList(value: unknown, form: RegExp, path: string): string[] {
  const isValid = Array.isArray(value) && value.every((text) => typeof text === 'string' && form.test(text))
  if (!isValid) throw registryFault(`${path} must be an array of valid strings`)
  if (hasDuplicate(value)) throw registryFault(`${path} contains a duplicate`)
  return value
}

function secretDigest(id: string, { clientSecretSha256 }: PlainObject): string {
  if (typeof clientSecretSha256 === 'string' && SHA256.test(clientSecretSha256)) return clientSecretSha256
  throw registryFault(`${id}.clientSecretSha256 must be 64 lowercase hex characters`)
}

function assertNotOwn(id: string, kind: string) {
  if (OWN_APPLICATIONS.includes(id)) throw registryFault(`${id} is reserved and cannot be ${kind}`)
}

function hasDuplicate(list: readonly unknown[]): boolean {
  return new Set(list).size < list.length
}
