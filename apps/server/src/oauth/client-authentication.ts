/** How a client with a secret proves who it is (RFC 6749, section 2.3.1). */
import type { IncomingMessage } from 'node:http'
import { sameDigest, sha256Hex } from '../lib/tokens.ts'
import { OAuthError } from './oauth-error.ts'

export interface ClientCredentials {
  id: string
  secret: string
}

/** Returns the credentials of a Basic `Authorization` header, or undefined when there is no such header. */
export function basicCredentials({ headers }: IncomingMessage): ClientCredentials | undefined {
  const { authorization = '' } = headers
  if (authorization.slice(0, 6).toLowerCase() !== 'basic ') return undefined
  const encoded = authorization.slice(6).trim()
  if (!/^[A-Za-z0-9+/]+={0,2}$/.test(encoded)) throw unauthenticated({ basic: true })
  const text = Buffer.from(encoded, 'base64').toString('utf8')
  const separator = text.indexOf(':')
  if (separator < 1) throw unauthenticated({ basic: true })
  return { id: formDecoded(text.slice(0, separator)), secret: formDecoded(text.slice(separator + 1)) }
}

/** Takes the same time for an unknown client, whose `storedSha256` is undefined: nobody can find out who is known. */
export function isClientSecret(secret: string | undefined, storedSha256: string | undefined): boolean {
  const isSame = sameDigest(sha256Hex(secret ?? ''), storedSha256)
  return isSame && Boolean(secret)
}

/** `basic`: the client used the `Authorization` header, so it is told which scheme belongs there. */
export function unauthenticated({ basic }: { basic: boolean }): OAuthError {
  const headers = basic ? { 'www-authenticate': 'Basic realm="oidc"' } : {}
  return new OAuthError('invalid_client', 'client authentication failed', 401, headers)
}

function formDecoded(text: string): string {
  try {
    return decodeURIComponent(text.replaceAll('+', ' '))
  } catch {
    throw unauthenticated({ basic: true })
  }
}
