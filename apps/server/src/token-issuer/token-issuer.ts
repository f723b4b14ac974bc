/**
 * Anonymous tokens (RFC 9578). People who are signed in get a few each day. Anybody can check a token against the
 * published key, but nobody can tell whom the token was given to, not even this server.
 */
import type { KeyObject } from 'node:crypto'
import type { IncomingMessage } from 'node:http'
import { BodyTooLargeError, readBytes } from '../http/bodies.ts'
import { prepareIssuerKey } from './issuer-key.ts'

export const DIRECTORY_PATH = '/.well-known/private-token-issuer-directory'
export const REQUEST_PATH = '/api/privacy-pass/token-request'

const TOKEN_TYPE = 2
/** The token type in two bytes, the last byte of the key's id, and the blinded message. */
const REQUEST_BYTES = 2 + 1 + 256

export interface PrivacyPassIssuerConfig {
  /** The issuer's public host, by which sites that accept tokens know it. */
  issuerName: string
  privateKey: KeyObject
  /** How many tokens an account gets on one day in UTC. */
  cap: number
}

/** The store as this room needs it. */
interface TokenCounts {
  consumePrivacyPassDailyCount(accountId: string, day: string, cap: number): boolean
}

export type IssuerAnswer = { status: 200; response: Buffer } | { status: 400 | 415 | 429 }

export type PrivacyPassIssuer = NonNullable<ReturnType<typeof createPrivacyPassIssuer>>

export function isPrivacyPassIssuerPath(path: string): boolean {
  return path === DIRECTORY_PATH || path === REQUEST_PATH
}

/** Returns null for a server that issues no tokens. */
export function createPrivacyPassIssuer(config: PrivacyPassIssuerConfig | null, store: TokenCounts, now: () => number) {
  if (!config) return null
  const { privateKey, cap } = config
  const preparedKey = Promise.resolve(privateKey).then(prepareIssuerKey)
  // When the key is unusable, each request that needs it fails. Without this line, Node would end the process at once.
  preparedKey.catch(() => {})

  async function directory() {
    const { tokenKey, keyId } = await preparedKey
    const key = {
      'token-type': TOKEN_TYPE,
      'token-key': tokenKey.toString('base64url'),
      'token-key-id': keyId.toString('base64url'),
      'not-before': 0,
    }
    return { 'issuer-request-uri': REQUEST_PATH, 'token-keys': [key] }
  }

  /**
   * Issues one token. `assertStillAllowed` runs when the whole request has arrived. That can take minutes, in which the
   * person may have signed out.
   */
  async function issue(
    request: IncomingMessage,
    accountId: string,
    assertStillAllowed = () => {},
  ): Promise<IssuerAnswer> {
    if (request.headers['content-type'] !== 'application/private-token-request') return { status: 415 }
    const body = await readRequest(request)
    if (body?.length !== REQUEST_BYTES) return { status: 400 }
    const { keyId, signBlinded } = await preparedKey
    assertStillAllowed()
    try {
      if (body.readUInt16BE(0) !== TOKEN_TYPE || body[2] !== keyId.at(-1)) return { status: 400 }
      const response = signBlinded(body.subarray(3))
      // Counted last, so that a request that can't be signed doesn't use up one of the day's tokens.
      const day = new Date(now()).toISOString().slice(0, 10)
      return store.consumePrivacyPassDailyCount(accountId, day, cap) ? { status: 200, response } : { status: 429 }
    } catch {
      // For example, the blinded message is a larger number than the key can sign.
      return { status: 400 }
    }
  }

  return { directory, issue }
}

/** Returns null for a body that is too long. */
async function readRequest(request: IncomingMessage): Promise<Buffer | null> {
  try {
    return await readBytes(request, REQUEST_BYTES)
  } catch (error) {
    if (error instanceof BodyTooLargeError) return null
    throw error
  }
}
