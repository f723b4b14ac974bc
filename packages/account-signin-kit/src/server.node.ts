/**
 * Signs people in to an application's backend with their account.
 *
 * The browser holds the delegation handle in a cookie that its pages can't read, and never sees the transaction. The
 * backend asks the account authority about the handle at every request and remembers no answer, so a sign-out or a
 * deletion counts at once. When the authority can't be reached, that is an error, never an inactive session.
 */
import { createHash } from 'node:crypto'
import { type BackChannel, postToAuthority } from './back-channel.node.ts'
import {
  authorizationUrl,
  createTransaction,
  isCurrent,
  isDelegation,
  isHandle,
  isObject,
  type SignedInSession,
  type SignInTransaction,
  sessionIn,
  tokenRequest,
} from './protocol.ts'
import { OrvaneAccountServerError } from './server-error.ts'

export { OrvaneAccountServerError, type SignInTransaction }

export interface TransactionOptions {
  /** The accounts site. Only its origin counts. */
  issuer: string
  clientId: string
  redirectUri: string
  scopes?: readonly string[]
  now?: () => number
}

export interface ExchangeOptions extends BackChannel {
  /** The accounts site's origin, if it differs from the origin of the back channel. */
  expectedIssuer?: string
  clientId: string
  redirectUri: string
}

export interface CallbackOptions extends ExchangeOptions {
  cookieName?: string
  now?: () => number
}

/** What the authority answers for a code. */
export interface Delegation extends SignedInSession {
  version: 1
  iss: string
  aud: string
  nonce: string
  parentSessionId: string
  /** Absent for a client that needs no app membership. */
  generation?: number
  issuedAt: string
}

/** What the authority answers about a handle. */
export type Introspection =
  | {
      version: 1
      active: true
      iss: string
      aud: string
      accountId: string
      parentSessionId: string
      generation?: number
      scope: string[]
      expiresAt: string
      email?: string
      displayName: null
      orgs?: { id: string; role: 'owner' | 'admin' | 'member'; generation: number }[]
    }
  | {
      version: 1
      active: false
      reason: 'revoked' | 'expired' | 'deleting' | 'missing_membership' | 'generation_mismatch'
    }

type ActiveIntrospection = Extract<Introspection, { active: true }>

export const DEFAULT_COOKIE_NAME = '__Host-orvane_kol_account'
const MAX_COOKIE_SECONDS = 12 * 60 * 60

/** The transactions that have had their callback. This set alone keeps none of them in memory. */
const handledTransactions = new WeakSet<object>()

/** Starts a sign-in. Keep the transaction on the server until the browser comes back. */
export function createBffTransaction({
  issuer,
  clientId,
  redirectUri,
  scopes = [],
  now = Date.now,
}: TransactionOptions) {
  const transaction = createTransaction(globalThis.crypto, now())
  const challenge = createHash('sha256').update(transaction.verifier).digest('base64url')
  const client = { clientId, redirectUri, scopes }
  return { authorizationUrl: authorizationUrl(issuer, client, transaction, challenge), transaction }
}

/** Turns a code into a delegation. */
export async function exchangeCode(
  grant: { code: string; verifier: string; nonce: string },
  { expectedIssuer, clientId, redirectUri, ...backChannel }: ExchangeOptions,
): Promise<Delegation> {
  const issuer = expectedIssuer ?? new URL(backChannel.issuer).origin
  const answer = await postToAuthority('/v1/token', tokenRequest({ clientId, redirectUri }, grant), backChannel)
  if (isDelegation(answer, issuer, clientId) && answer.nonce === grant.nonce) {
    const session = sessionIn({ scope: [], ...answer })
    if (session) return { ...answer, ...session } as Delegation
  }
  throw new OrvaneAccountServerError('invalid_delegation', 502)
}

/** Finishes a sign-in. `setCookie` is the header that signs the browser in; the page may see everything else. */
export async function handleCallback(
  { code, state, transaction }: { code: string; state: string; transaction: SignInTransaction },
  { cookieName = DEFAULT_COOKIE_NAME, now = Date.now, ...options }: CallbackOptions,
) {
  // Marked before anything else: a transaction is good for one callback, even if the callback fails.
  if (!isObject(transaction) || handledTransactions.has(transaction)) {
    throw new OrvaneAccountServerError('invalid_callback', 400)
  }
  handledTransactions.add(transaction)
  if (!code || !state || state !== transaction.state) throw new OrvaneAccountServerError('invalid_state', 400)
  if (!isCurrent(transaction, now())) throw new OrvaneAccountServerError('expired_transaction', 400)

  const { verifier, nonce } = transaction
  const { handle, accountId, expiresAt, scope } = await exchangeCode({ code, verifier, nonce }, options)
  const setCookie = sessionCookie(cookieName, handle, Date.parse(expiresAt) - now())
  return { setCookie, accountId, expiresAt, scope: Object.freeze([...scope]) }
}

function sessionCookie(name: string, handle: string, lifetimeMs: number): string {
  if (!/^__Host-[\w-]+$/.test(name)) throw new TypeError('invalid cookie name')
  const seconds = Math.max(0, Math.min(MAX_COOKIE_SECONDS, Math.floor(lifetimeMs / 1000)))
  return `${name}=${handle}; Path=/; Secure; HttpOnly; SameSite=Lax; Max-Age=${seconds}`
}

/** Asks whether a handle is good for the client `aud`. For an inactive one it doesn't throw: `requireScope` does. */
export async function introspect(
  handle: string,
  { aud, ...backChannel }: BackChannel & { aud: string },
): Promise<Introspection> {
  if (!isHandle(handle) || typeof aud !== 'string' || !aud) throw new TypeError('invalid introspection input')
  const answer = await postToAuthority('/v1/introspect', { version: 1, handle, aud }, backChannel)
  if (!isIntrospection(answer, aud)) throw new OrvaneAccountServerError('invalid_account_response', 502)
  return answer
}

function isIntrospection(answer: unknown, aud: string): answer is Introspection {
  if (!isObject(answer) || answer.version !== 1) return false
  return answer.active === false || (answer.active === true && answer.aud === aud && Array.isArray(answer.scope))
}

/** Returns an active session that has the scope, and throws for any other. */
export function requireScope(introspection: Introspection, scope: string): ActiveIntrospection {
  if (introspection?.active !== true) throw new OrvaneAccountServerError('inactive', 401)
  if (!Array.isArray(introspection.scope) || !introspection.scope.includes(scope)) {
    throw new OrvaneAccountServerError('insufficient_scope', 403)
  }
  return introspection
}
