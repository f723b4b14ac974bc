/**
 * Signs people in to an application's page with their account.
 *
 * The kit keeps everything in the tab's session storage, in two entries for each client id: the transaction while the
 * person is at the accounts site, then the session. The session is only for display. A backend must not trust it, and
 * asks the account authority through the other half of this kit.
 */
import {
  authorizationUrl,
  base64url,
  createTransaction,
  isCurrent,
  isDelegation,
  isObject,
  type SignedInSession,
  type SignInTransaction,
  sessionIn,
  tokenRequest,
} from './protocol.ts'

export type { SignedInSession }

/** What the kit uses of the browser. The options can replace each part. */
interface Platform {
  fetch: typeof globalThis.fetch
  location: Pick<Location, 'href' | 'assign'>
  history: Pick<History, 'state' | 'replaceState'>
  /** By default the session storage, which the browser empties when the tab is closed. */
  storage: Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>
  crypto: Pick<Crypto, 'getRandomValues'> & { subtle: Pick<SubtleCrypto, 'digest'> }
  now: () => number
}

export interface OrvaneSignInOptions extends Partial<Platform> {
  /** The accounts site. Only its origin counts. */
  issuer: string
  clientId: string
  /** The address, registered for the client, to which the browser comes back. */
  redirectUri: string
  scopes?: readonly string[]
}

export interface OrvaneSignIn {
  /** Leaves the page for the accounts site. */
  signIn(): Promise<void>
  /** Finishes a sign-in on the page at the redirect address. */
  handleCallback(): Promise<SignedInSession>
  session(): SignedInSession | null
  /** Leaves the page for the accounts site, which sends the browser on to `returnTo`. */
  signOut(returnTo: string): Promise<void>
}

type SignInErrorCode =
  | 'authorization_error'
  | 'invalid_callback'
  | 'expired_transaction'
  | 'invalid_state'
  | 'account_request_failed'
  | 'invalid_delegation'
  | 'invalid_nonce'
  | 'invalid_return_to'
  | 'revoke_failed'

export class OrvaneSignInError extends Error {
  override name = 'OrvaneSignInError'
  readonly code: SignInErrorCode

  constructor(code: SignInErrorCode) {
    super(code)
    this.code = code
  }
}

const CLIENT_ID = /^[\w.-]{1,64}$/
const SCOPE = /^[A-Za-z\d][\w:.-]{0,127}$/
const CALLBACK_PARAMETERS = ['code', 'state', 'error', 'error_description']

export function createOrvaneSignIn(options: OrvaneSignInOptions): OrvaneSignIn {
  const { clientId, scopes = [] } = options
  const issuer = new URL(options.issuer).origin
  const redirect = new URL(options.redirectUri)
  if (!isText(clientId, CLIENT_ID) || redirect.protocol !== 'https:') {
    throw new TypeError('invalid Orvane Account client configuration')
  }
  if (!isScopeList(scopes)) throw new TypeError('invalid Orvane Account scopes')
  const { fetch, location, history, storage, crypto, now } = platformOf(options)

  const client = { clientId, redirectUri: redirect.href, scopes: [...scopes] }
  const transactionKey = `orvane.account.transaction.v1:${clientId}`
  const sessionKey = `orvane.account.session.v1:${clientId}`

  async function signIn() {
    const transaction = createTransaction(crypto, now())
    const digest = await crypto.subtle.digest('SHA-256', new TextEncoder().encode(transaction.verifier))
    storage.setItem(transactionKey, JSON.stringify(transaction))
    location.assign(authorizationUrl(issuer, client, transaction, base64url(new Uint8Array(digest))))
  }

  async function handleCallback() {
    // Comes first, so that the code never stays in the address or in the history, even when something below fails.
    const { code, state, error } = takeCallbackParameters()
    const transaction = readObject(transactionKey)
    // A transaction is good for one callback, even if the callback fails.
    storage.removeItem(transactionKey)

    if (error !== null) throw new OrvaneSignInError('authorization_error')
    if (!code || !state || !isTransaction(transaction)) throw new OrvaneSignInError('invalid_callback')
    if (!isCurrent(transaction, now())) throw new OrvaneSignInError('expired_transaction')
    if (state !== transaction.state) throw new OrvaneSignInError('invalid_state')

    const { verifier, nonce } = transaction
    const answer = await post('/v1/public/token', tokenRequest(client, { code, verifier, nonce }))
    const session = acceptDelegation(answer, nonce)
    storage.setItem(sessionKey, JSON.stringify(session))
    return frozen(session)
  }

  function takeCallbackParameters() {
    const address = new URL(location.href)
    const query = address.searchParams
    const taken = { code: query.get('code'), state: query.get('state'), error: query.get('error') }
    for (const name of CALLBACK_PARAMETERS) query.delete(name)
    history.replaceState(history.state, '', address.pathname + address.search + address.hash)
    return taken
  }

  function acceptDelegation(answer: unknown, nonce: string): SignedInSession {
    if (!isDelegation(answer, issuer, clientId)) throw new OrvaneSignInError('invalid_delegation')
    if (answer.nonce !== nonce) throw new OrvaneSignInError('invalid_nonce')
    const session = sessionIn({ scope: [], ...answer })
    if (!session || !isLive(session)) throw new OrvaneSignInError('invalid_delegation')
    return session
  }

  function session() {
    const stored = sessionIn(readObject(sessionKey) ?? {})
    if (stored && isLive(stored)) return frozen(stored)
    storage.removeItem(sessionKey)
    return null
  }

  async function signOut(returnTo: string) {
    // Safari 17 lacks `URL.parse`.
    const address = URL.canParse(returnTo) ? new URL(returnTo) : null
    const isOurs = address?.protocol === 'https:' && address.origin === redirect.origin
    if (!isOurs || address.username || address.password) throw new OrvaneSignInError('invalid_return_to')

    const current = session()
    if (current) {
      await post('/v1/public/revoke', { version: 1, client_id: clientId, handle: current.handle }).catch(() => {
        // The session stays, so that the person can try again: the handle may still be good.
        throw new OrvaneSignInError('revoke_failed')
      })
    }
    storage.removeItem(sessionKey)
    location.assign(`${issuer}/sign-out?${new URLSearchParams({ returnTo: address.href })}`)
  }

  async function post(path: string, body: object): Promise<unknown> {
    const response = await fetch(issuer + path, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      credentials: 'omit',
      body: JSON.stringify(body),
    })
    if (!response.ok) throw new OrvaneSignInError('account_request_failed')
    return response.status === 204 ? null : response.json()
  }

  function readObject(key: string): Record<string, unknown> | null {
    try {
      const value: unknown = JSON.parse(storage.getItem(key) ?? 'null')
      return isObject(value) ? value : null
    } catch {
      return null
    }
  }

  const isLive = ({ expiresAt }: SignedInSession) => Date.parse(expiresAt) > now()

  return Object.freeze({ signIn, handleCallback, session, signOut })
}

function platformOf({
  fetch = globalThis.fetch,
  location = globalThis.location,
  history = globalThis.history,
  storage = tabStorage(),
  crypto = globalThis.crypto,
  now = Date.now,
}: Partial<Platform>): Platform {
  // `crypto.subtle` is missing in a page that didn't come over HTTPS.
  if (!fetch || !location || !history || !storage || !crypto?.subtle) {
    throw new TypeError('browser sign-in APIs are unavailable')
  }
  return { fetch, location, history, storage, crypto, now }
}

/** In a browser that is set to store nothing for a site, even reading `sessionStorage` throws. */
function tabStorage(): Storage | undefined {
  try {
    return globalThis.sessionStorage
  } catch {
    return undefined
  }
}

function isScopeList(scopes: unknown): boolean {
  return Array.isArray(scopes) && new Set(scopes).size === scopes.length && scopes.every((one) => isText(one, SCOPE))
}

function isText(value: unknown, form: RegExp): boolean {
  return typeof value === 'string' && form.test(value)
}

function isTransaction(stored: Record<string, unknown> | null): stored is Record<string, unknown> & SignInTransaction {
  return stored?.version === 1
}

function frozen(session: SignedInSession): SignedInSession {
  return Object.freeze({ ...session, scope: Object.freeze([...session.scope]) })
}
