/** Clients that prove themselves with a fixed token each, for a private or tunnelled deployment. */

import { createHash, timingSafeEqual } from 'node:crypto'
import type { AuthInfo } from '../tools/protocol.ts'

/**
 * Counted in characters of the string: 31 are refused, 32 are enough.
 */
const MIN_TOKEN_LENGTH = 32

export interface StaticBearerClient {
  clientId: string
  token: string
  scopes?: readonly string[]
}

type Authenticate = (request: Request) => AuthInfo | null

/**
 * Checks and hashes all tokens once, so a bad configuration throws at the start and not at a
 * request. The returned function hashes the token of each request and looks for the same digest.
 */
export function createStaticBearerSetAuthenticator({
  clients,
  scopes: defaultScopes = ['mcp'],
}: {
  clients: readonly StaticBearerClient[]
  scopes?: readonly string[]
}): Authenticate {
  if (!Array.isArray(clients) || clients.length === 0) throw new TypeError('clients are required')
  const known = clients.map((client) => {
    assertClient(client)
    const { clientId, token, scopes } = client
    // An empty list counts as given: `scopes: []` grants none, and only a missing list falls back
    // to the defaults. The copy keeps later changes to the caller's array out.
    return { clientId, digest: digestOf(token), scopes: [...(Array.isArray(scopes) ? scopes : defaultScopes)] }
  })
  if (hasRepeated(known.map(({ clientId }) => clientId))) throw new TypeError('duplicate clientId')
  if (hasRepeated(clients.map(({ token }) => token))) throw new TypeError('bearer tokens must be unique per client')

  return (request) => {
    const token = bearerOf(request)
    if (!token) return null
    const digest = digestOf(token)
    // `timingSafeEqual` throws on different lengths, which can't happen between two SHA-256
    // digests.
    const client = known.find((candidate) => timingSafeEqual(candidate.digest, digest))
    // A fresh copy each time, so a change to one result doesn't reach later requests.
    return client ? { token, clientId: client.clientId, scopes: [...client.scopes] } : null
  }
}

export function createStaticBearerAuthenticator({
  clientId = 'orvane-tavra-mcp-client',
  ...client
}: Partial<Pick<StaticBearerClient, 'clientId'>> & Omit<StaticBearerClient, 'clientId'>): Authenticate {
  return createStaticBearerSetAuthenticator({ clients: [{ clientId, ...client }] })
}

function assertClient(client: unknown): asserts client is StaticBearerClient {
  if (typeof client !== 'object' || client === null) throw new TypeError('invalid bearer client')
  const { clientId, token } = client as Partial<StaticBearerClient>
  if (typeof clientId !== 'string' || clientId === '') throw new TypeError('clientId is required')
  if (typeof token !== 'string' || token.length < MIN_TOKEN_LENGTH) {
    throw new TypeError(`token must be at least ${MIN_TOKEN_LENGTH} characters`)
  }
}

function hasRepeated(texts: readonly string[]): boolean {
  // A set drops repeats: `['a', 'b', 'a']` leaves 2 of 3, so the answer is true.
  return new Set(texts).size < texts.length
}

function bearerOf(request: Request): string | undefined {
  // `Bearer abc` gives `abc`, in any case of the scheme; `Basic abc` or a missing header gives
  // undefined.
  return /^bearer\s+(\S.*)$/i.exec(request.headers.get('authorization') ?? '')?.[1]
}

/** Digests have one length, so comparing them tells nothing about a token, not even how long it is. */
function digestOf(token: string): Buffer {
  return createHash('sha256').update(token).digest()
}
