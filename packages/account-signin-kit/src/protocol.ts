/**
 * What both halves of the kit must know of a sign-in.
 *
 * An application sends the browser to the accounts site, the part of the account authority that people see, with the
 * digest of a secret. The browser comes back with a code. Only with the secret can the application turn the code into a
 * delegation handle, which lets it do what the person has allowed (OAuth 2.0 with PKCE, RFC 7636).
 */

/** What the application keeps from the start of a sign-in until the browser comes back. */
export interface SignInTransaction {
  version: 1
  state: string
  nonce: string
  /** The secret whose digest is sent as the challenge. */
  verifier: string
  createdAt: number
}

export interface SignedInSession {
  /** The delegation handle. It is a secret. */
  handle: string
  accountId: string
  /** ISO 8601 in UTC. */
  expiresAt: string
  scope: readonly string[]
}

interface Client {
  clientId: string
  redirectUri: string
}

const TRANSACTION_LIFETIME_MS = 5 * 60_000

export function createTransaction(
  crypto: Pick<typeof globalThis.crypto, 'getRandomValues'>,
  now: number,
): SignInTransaction {
  const randomText = () => base64url(crypto.getRandomValues(new Uint8Array(32)))
  return { version: 1, state: randomText(), nonce: randomText(), verifier: randomText(), createdAt: now }
}

export function isCurrent({ createdAt }: { createdAt?: unknown }, now: number): boolean {
  const ageMs = now - (createdAt as number)
  return Number.isInteger(createdAt) && ageMs >= 0 && ageMs <= TRANSACTION_LIFETIME_MS
}

/** Returns the address at which the person signs in. `challenge` is the SHA-256 of the transaction's verifier. */
export function authorizationUrl(
  issuer: string,
  { clientId, redirectUri, scopes }: Client & { scopes: readonly string[] },
  { state, nonce }: SignInTransaction,
  challenge: string,
): string {
  const query = new URLSearchParams({
    client_id: clientId,
    redirect_uri: redirectUri,
    response_type: 'code',
    state,
    nonce,
    code_challenge: challenge,
    code_challenge_method: 'S256',
  })
  if (scopes.length > 0) query.set('scope', scopes.join(' '))
  return `${new URL(issuer).origin}/v1/authorise?${query}`
}

/** Returns the body of the request that turns a code into a delegation. */
export function tokenRequest(
  { clientId, redirectUri }: Client,
  { code, verifier, nonce }: { code: string; verifier: string; nonce: string },
) {
  return {
    version: 1,
    grant_type: 'authorization_code',
    client_id: clientId,
    code,
    redirect_uri: redirectUri,
    code_verifier: verifier,
    nonce,
  }
}

/** Whether an answer is a delegation by this issuer for this client. `sessionIn` checks the rest of its fields. */
export function isDelegation(answer: unknown, issuer: string, clientId: string): answer is Record<string, unknown> {
  return isObject(answer) && answer.version === 1 && answer.iss === issuer && answer.aud === clientId
}

/** Returns the session in a delegation or in a stored value, or null when one of the fields is malformed. */
export function sessionIn({ handle, accountId, expiresAt, scope }: Record<string, unknown>): SignedInSession | null {
  const isWellFormed =
    isHandle(handle) &&
    typeof accountId === 'string' &&
    typeof expiresAt === 'string' &&
    !Number.isNaN(Date.parse(expiresAt)) &&
    Array.isArray(scope) &&
    scope.every((entry) => typeof entry === 'string')
  return isWellFormed ? { handle, accountId, expiresAt, scope } : null
}

export function isHandle(value: unknown): value is string {
  return typeof value === 'string' && /^[\w-]{43,1024}$/.test(value)
}

export function isObject(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

export function base64url(bytes: Uint8Array): string {
  return btoa(String.fromCharCode(...bytes))
    .replaceAll('+', '-')
    .replaceAll('/', '_')
    .replaceAll('=', '')
}
