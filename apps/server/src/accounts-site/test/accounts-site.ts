/*
 * Starts a real server with the accounts site for tests and gives them the means to talk to it as
 * a browser would. The account service and the store behind the server are returned as well, so a
 * test can change state directly and watch the effect over HTTP. A person is signed up first and
 * then reads their session once to get the CSRF token, which their later changes carry. The fixed
 * origins, callbacks and sign-in values let tests on both sides of a sign-in agree without passing
 * them around. Whoever starts a site must stop it.
 */
import { startTestServer } from '../../../test/test-server.ts'
import { anAccountService } from '../../accounts/test/an-account-service.ts'
import { challengeOf } from '../../oauth/pkce.ts'
import { createClientRegistry } from '../clients/client-registry.ts'
import { SESSION_COOKIE } from '../common/session-cookie.ts'
import { createDelegations } from '../delegation/delegations.ts'

/**
 * Plain http, because the helpers here send unencrypted requests and a site with an https origin
 * answers over HTTPS only.
 */
export const ORIGIN = 'http://accounts.example'
export const MIREL_CALLBACK = 'https://mirel.example/auth/callback'
/**
 * Has a query of its own, which whatever adds parameters to a callback has to keep.
 */
export const PAGE_CALLBACK = 'https://page.example/cb?from=sign-in'
export const LOOPBACK_CALLBACK = 'http://127.0.0.1:50123/callback'

/** The random values that an application makes up for one sign-in. */
export const VERIFIER = 'v'.repeat(43)
/**
 * Derived from VERIFIER, so the two fit together; changing one by hand would break the exchange of
 * a code.
 */
export const CHALLENGE = challengeOf(VERIFIER)
export const NONCE = 'n'.repeat(43)
export const STATE = 's'.repeat(43)

/** Mirel, Kol, two pages and a command-line program. */
export const registry = createClientRegistry({
  mirelRedirectUris: [MIREL_CALLBACK],
  mirelIdentity: 'DNS:mirel.example',
  clients: {
    kol: { kind: 'web', redirectUris: ['https://kol.example/auth/callback'], membership: 'kol', scopes: [] },
    page: {
      kind: 'public',
      redirectUris: [PAGE_CALLBACK],
      membership: 'none',
      scopes: ['read', 'run'],
      orgClaim: true,
    },
    other: { kind: 'public', redirectUris: ['https://other.example/cb'], membership: 'none', scopes: [] },
    cli: { kind: 'native', redirectUris: ['loopback'], membership: 'none', scopes: ['run'], maxHandleSeconds: 43_200 },
  },
  resourceServers: {
    kol: { identity: 'DNS:kol.example', redeems: ['kol'], introspects: ['kol'] },
    page: { identity: 'URI:spiffe://page', redeems: ['page'], introspects: ['page', 'cli'] },
  },
})

/**
 * A string is sent as it stands, which allows broken JSON; any other value is turned into JSON,
 * and undefined sends no body at all.
 */
interface SiteCall {
  body?: unknown
  headers?: Record<string, string>
}

/** The real server with an accounts site, and the people who use it. */
export async function startAccountsSite(clients = registry) {
  const accounts = anAccountService()
  const { service, store } = accounts
  const auth = {
    mode: 'accounts',
    accounts: service,
    v1: { origin: ORIGIN, csrfKey: Buffer.alloc(32, 3) },
    delegation: {
      mirelIdentity: 'DNS:mirel.example',
      redirectUri: MIREL_CALLBACK,
      registry: clients,
      listen: { host: '127.0.0.1', port: 0 },
      tls: { cert: '', key: '', ca: '' },
    },
  } as const
  const server = await startTestServer({ store, auth })

  // Redirects are not followed, so a test can look at the redirect itself. Headers of the caller
  // come last and replace the default content type, but only when written in lower case; another
  // spelling would be sent along with it.
  async function send(method: string, path: string, { body, headers }: SiteCall = {}) {
    const response = await fetch(server.url + path, {
      method,
      redirect: 'manual',
      headers: { ...(body === undefined ? {} : { 'content-type': 'application/json' }), ...headers },
      body: typeof body === 'string' || body === undefined ? body : JSON.stringify(body),
    })
    const text = await response.text()
    // An empty body, as with a 204, stays an empty string, since parsing it would throw.
    return { status: response.status, headers: response.headers, body: text && JSON.parse(text) }
  }

  /** Signs somebody up, and returns their session with functions that send what the site's own pages would send. */
  async function person(email: string) {
    const { accountId, sessionToken } = await accounts.signUp(email)
    const headers = { cookie: `${SESSION_COOKIE}=${sessionToken}` }
    const { csrfToken } = (await send('GET', '/v1/session', { headers })).body
    // `more` is spread last, so a test can spoil a single header of a valid change.
    const change = (method: string, path: string, body: unknown, more: Record<string, string> = {}) =>
      send(method, path, { body, headers: { ...headers, origin: ORIGIN, 'x-csrf-token': csrfToken, ...more } })
    return { accountId, sessionToken, headers, change, read: (path: string) => send('GET', path, { headers }) }
  }

  /** The delegations as the back channel offers them to the backends of applications. */
  const delegations = () => createDelegations({ accounts: service, store, clients: clients.clients, issuer: ORIGIN })

  async function stop() {
    service.close()
    await server.stop()
  }
  return { ...accounts, auth, url: server.url, send, person, delegations, stop }
}

export type AccountsSite = Awaited<ReturnType<typeof startAccountsSite>>

/** The address at which an application asks for a sign-in. */
export function authorisePath(clientId: string, redirectUri: string, more: Record<string, string> = {}) {
  // Values in `more` replace the defaults of the same name. Everything is escaped, so the "?"
  // within PAGE_CALLBACK becomes "%3F" and its query stays part of the one parameter.
  const parameters = new URLSearchParams({
    client_id: clientId,
    redirect_uri: redirectUri,
    response_type: 'code',
    state: STATE,
    nonce: NONCE,
    code_challenge: CHALLENGE,
    code_challenge_method: 'S256',
    ...more,
  })
  return `/v1/authorise?${parameters}`
}
