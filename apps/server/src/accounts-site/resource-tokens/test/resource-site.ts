/*
 * Starts a test server with two resources and gives tests short functions for each step of the
 * OAuth flow. The usual path is `client` to register, `person` to sign somebody up, `codeFor` to
 * allow the request on the consent page, `exchange` to trade the code for tokens and `introspect`
 * to ask about them. The defaults of these steps fit together, so a test passes only the field
 * that it wants to differ. The registry, resources and signing key are made once when the module
 * loads and shared by the sites started from it, while accounts and server are new for each site.
 */
import { generateKeyPairSync } from 'node:crypto'
import { startTestServer } from '../../../../test/test-server.ts'
import { anAccountService } from '../../../accounts/test/an-account-service.ts'
import { sha256Hex } from '../../../lib/tokens.ts'
import { challengeOf } from '../../../oauth/pkce.ts'
import { createClientRegistry } from '../../clients/client-registry.ts'
import { SESSION_COOKIE } from '../../common/session-cookie.ts'
import { createOidcSigner } from '../../openid/signer.ts'
import { parseOAuthResources } from '../resources-file.ts'

export const ORIGIN = 'http://accounts.example'
export const NOTES = 'https://notes.example/mcp'
export const PLANS = 'https://plans.example/mcp'
export const SECRET = 'secret of the resource servers'
export const CALLBACK = 'http://127.0.0.1:8080/cb'
export const STATE = 'state of the client'
/**
 * 43 characters is the shortest verifier that PKCE allows.
 */
export const VERIFIER = 'v'.repeat(43)

/**
 * Both resource servers have the same secret, so a test that changes only the `id` in `introspect`
 * becomes the other server with valid credentials.
 */
const registry = createClientRegistry({
  oidc: true,
  oauthResources: true,
  clients: Object.fromEntries(
    ['notes', 'plans'].map((id) => [id, { kind: 'introspection', clientSecretSha256: sha256Hex(SECRET) }]),
  ),
})
/**
 * Both resources have `read`, which shows that a shared scope is listed once, and that the same
 * scope name doesn't make a token good for both.
 */
const resources = parseOAuthResources(
  {
    [NOTES]: { scopes: ['read', 'write'], introspectors: ['notes'] },
    [PLANS]: { scopes: ['plan', 'read'], introspectors: ['plans'] },
  },
  registry.introspectionClients!,
)
const { privateKey } = generateKeyPairSync('rsa', { modulusLength: 2048 })
const signer = createOidcSigner({ privateKey, keyId: 'tests' })

type Fields = Record<string, string>

/** The real server issuing tokens for two resources, the people who allow them and the clients that ask. */
export async function startResourceSite() {
  const accounts = anAccountService()
  // `as const` keeps `mode` as the literal `'accounts'` instead of widening it to `string`.
  const auth = {
    mode: 'accounts',
    accounts: accounts.service,
    v1: { origin: ORIGIN, csrfKey: Buffer.alloc(32, 3) },
    oidc: { issuer: ORIGIN, registry, signer, resources },
    trustProxy: true,
  } as const
  const server = await startTestServer({ store: accounts.store, auth })

  // A request with a body is a POST, even if that body is empty text. Redirects aren't followed,
  // because tests read the code from the `location` header and nothing has to listen at the
  // callback. The body is read once as text and parsed only if the server calls it JSON, so pages
  // come back as plain HTML.
  async function send(path: string, { body, headers }: { body?: string | URLSearchParams; headers?: Fields } = {}) {
    const method = body === undefined ? 'GET' : 'POST'
    const response = await fetch(server.url + path, { method, redirect: 'manual', headers, body })
    const text = await response.text()
    const isJson = response.headers.get('content-type')?.startsWith('application/json')
    return { status: response.status, headers: response.headers, body: isJson ? JSON.parse(text) : text }
  }

  // Text is sent as it is, so a test can also send metadata that is not valid JSON.
  const register = (metadata: object | string, headers: Fields = {}) =>
    send('/oidc/register', {
      body: typeof metadata === 'string' ? metadata : JSON.stringify(metadata),
      headers: { 'content-type': 'application/json', ...headers },
    })

  /** A client that has registered itself. */
  async function client(metadata: object = {}): Promise<string> {
    const grant_types = ['authorization_code', 'refresh_token']
    return (await register({ redirect_uris: [CALLBACK], grant_types, ...metadata })).body.client_id
  }

  /** Somebody who is signed in on the accounts site. */
  async function person(email: string) {
    const { accountId, sessionToken } = await accounts.signUp(email)
    const headers = { cookie: `${SESSION_COOKIE}=${sessionToken}` }
    const session = accounts.service.authenticate(sessionToken)

    /** Sends the form of the consent page with this choice, and returns what the server answers. */
    async function answer(path: string, choice: 'allow' | 'deny', changed: Fields = {}) {
      // The form has to be fetched first, since the CSRF value and the address to post to are
      // taken from its HTML. The address is an escaped attribute, so `&amp;` is turned back into
      // `&`. If the server answers with something other than the form, the match is null and the
      // test fails right here.
      const page = (await send(path, { headers })).body
      const csrf = /name="csrf" value="([^"]*)"/.exec(page)![1]!
      const action = /action="([^"]*)"/.exec(page)![1]!.replaceAll('&amp;', '&')
      return send(action, { headers, body: new URLSearchParams({ csrf, answer: choice, ...changed }) })
    }

    async function codeFor(clientId: string, more: Fields = {}): Promise<string> {
      // Allowing leads to a redirect whose address carries the code. Without a `location` header,
      // `new URL` throws.
      const { headers: sent } = await answer(authorizePath(clientId, more), 'allow')
      return new URL(sent.get('location')!).searchParams.get('code')!
    }
    return { accountId, session, headers, answer, codeFor, read: (path: string) => send(path, { headers }) }
  }

  const token = (fields: Fields, headers: Fields = {}) =>
    send('/oidc/token', { body: new URLSearchParams(fields), headers })

  // The callback, verifier and resource repeat what `authorizePath` sent. A test that changes one
  // of them there has to change it here too, unless the mismatch is what it tests.
  const exchange = (clientId: string, code: string, changed: Fields = {}) =>
    token({
      grant_type: 'authorization_code',
      client_id: clientId,
      code,
      redirect_uri: CALLBACK,
      code_verifier: VERIFIER,
      resource: NOTES,
      ...changed,
    })

  const refresh = (clientId: string, refreshToken: string, more: Fields = {}) =>
    token({ grant_type: 'refresh_token', client_id: clientId, refresh_token: refreshToken, ...more })

  // A string body goes out as `text/plain` unless the headers say otherwise, while
  // `URLSearchParams` sets the form type by itself. The given headers come last, so an
  // `authorization` among them replaces the Basic credentials.
  const introspect = (fields: Fields | string, { id = 'notes', secret = SECRET, headers = {} as Fields } = {}) =>
    send('/oidc/introspect', {
      body: typeof fields === 'string' ? fields : new URLSearchParams(fields),
      headers: { authorization: `Basic ${btoa(`${id}:${secret}`)}`, ...headers },
    })

  // Asks as `notes`, so a valid token for `PLANS` counts as inactive here.
  async function isActive(accessToken: string): Promise<boolean> {
    return (await introspect({ token: accessToken })).body.active
  }

  async function stop() {
    accounts.service.close()
    await server.stop()
  }
  return {
    ...accounts,
    url: server.url,
    send,
    register,
    client,
    person,
    token,
    exchange,
    refresh,
    introspect,
    isActive,
    stop,
  }
}

export type ResourceSite = Awaited<ReturnType<typeof startResourceSite>>

/** The address to which a client sends the browser. */
export function authorizePath(clientId: string, more: Fields = {}): string {
  // The server sees only the hash of the verifier at this point; `exchange` shows the verifier
  // itself later.
  const parameters = new URLSearchParams({
    client_id: clientId,
    redirect_uri: CALLBACK,
    response_type: 'code',
    state: STATE,
    code_challenge: challengeOf(VERIFIER),
    code_challenge_method: 'S256',
    resource: NOTES,
    ...more,
  })
  return `/oidc/authorize?${parameters}`
}
