import { generateKeyPairSync } from 'node:crypto'
import { aClock } from '../../../test/clock.ts'
import { recordDeletion } from '../../../test/deletion-operation.ts'
import { startTestServer } from '../../../test/test-server.ts'
import { ACCOUNT_LIMITS } from '../../accounts/limits.ts'
import { anAccountService } from '../../accounts/test/an-account-service.ts'
import { sha256Hex } from '../../lib/tokens.ts'
import { challengeOf } from '../../oauth/pkce.ts'
import { createClientRegistry } from '../clients/client-registry.ts'
import { SESSION_COOKIE } from '../common/session-cookie.ts'
import type { OidcConfig } from '../openid/provider.ts'
import { createOidcSigner } from '../openid/signer.ts'

export const ISSUER = 'https://accounts.example'
export const CALLBACK = 'https://party.example/callback'
export const SECRET = 'the secret of the relying party'

/** The tests sign people in more often than the usual limits allow. */
const limits = { ...ACCOUNT_LIMITS, loginPerEmail: { max: 100, windowMs: 60_000 } }

export const signingKey = generateKeyPairSync('rsa', { modulusLength: 2048 }).privateKey

/** A relying party that may ask for an address, and one that may not. */
const client = { kind: 'oidc', clientSecretSha256: sha256Hex(SECRET) }
const registry = createClientRegistry({
  oidc: true,
  clients: {
    party: { ...client, redirectUris: [CALLBACK, `${CALLBACK}?from=sign-in&state=old`], scopes: ['openid', 'email'] },
    other: { ...client, redirectUris: ['https://other.example/callback'], scopes: ['openid'] },
  },
})

/** The real server with an OpenID Connect provider, behind a proxy that speaks HTTPS. */
export async function startOpenIdSite(config: Partial<OidcConfig> = {}) {
  // Starts at the real time, with which the libraries of relying parties compare tokens.
  const clock = aClock(Date.now())
  const { service, store, signUp, signIn } = anAccountService({ now: clock.now, limits })
  const signer = createOidcSigner({ privateKey: signingKey, keyId: 'key-1' })
  const server = await startTestServer({
    store,
    auth: {
      mode: 'accounts',
      accounts: service,
      trustProxy: true,
      v1: { origin: ISSUER, csrfKey: Buffer.alloc(32, 3) },
      oidc: { issuer: ISSUER, registry, signer, ...config },
    },
  })

  /** Fetches a path, or an address of the issuer, as the proxy would. Redirects are not followed. */
  function visit(address: string, init: RequestInit = {}) {
    const headers = new Headers(init.headers)
    if (!headers.has('x-forwarded-proto')) headers.set('x-forwarded-proto', 'https')
    return fetch(server.url + address.replace(ISSUER, ''), { ...init, headers, redirect: 'manual' })
  }

  /** The cookie of a new session. */
  const cookieOf = (signedIn: object) => `${SESSION_COOKIE}=${(signedIn as { sessionToken: string }).sessionToken}`

  const beginDeletion = (accountId: string) => recordDeletion(store.db, accountId)

  async function stop() {
    service.close()
    await server.stop()
  }
  return { accounts: service, store, db: store.db, clock, visit, signUp, signIn, cookieOf, beginDeletion, stop }
}

export type OpenIdSite = Awaited<ReturnType<typeof startOpenIdSite>>

export const VERIFIER = 'v'.repeat(43)
export const STATE = 'the state, with a blank'

/** The address at which a relying party asks for a sign-in. Parameters without a value are left out. */
export function authorizePath(more: Record<string, string | undefined> = {}) {
  const parameters = {
    client_id: 'party',
    redirect_uri: CALLBACK,
    response_type: 'code',
    scope: 'openid email',
    state: STATE,
    code_challenge: challengeOf(VERIFIER),
    code_challenge_method: 'S256',
    ...more,
  }
  const given = Object.entries(parameters).filter((entry): entry is [string, string] => entry[1] !== undefined)
  return `/oidc/authorize?${new URLSearchParams(given)}`
}
