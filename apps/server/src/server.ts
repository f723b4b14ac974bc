import { createServer, type Server } from 'node:http'
import { createAuthorityV1 } from './accounts-site/authority-v1.ts'
import { delegationRegistry } from './accounts-site/back-channel/back-channel-server.ts'
import { createOidcProvider } from './accounts-site/openid/provider.ts'
import type { AuthConfig } from './api/auth-config.ts'
import { createRequestHandler } from './api/pipeline.ts'
import { tendConnections } from './http/connections.ts'
import { localStore } from './settings/local-store.ts'
import { webOriginFromEnv } from './settings/server-settings.ts'
import { privacyPassIssuerFromEnv } from './settings/token-issuer-settings.ts'
import type { CiphertextStore } from './store/ciphertext-store.ts'
import { createRdapEvidenceService, type SiteEvidenceService } from './vault/site-evidence/site-evidence-service.ts'
import { createPrivacyPassIssuer, type PrivacyPassIssuerConfig } from './vault/token-issuer/token-issuer.ts'

export interface ServerOptions {
  auth: AuthConfig
  /** Where the web vault is served. With an https origin everything under /api/ is answered over HTTPS only. */
  webOrigin?: string
  /** Accepts key bundles with a password derivation too weak for anything but tests; never in production. */
  allowInsecureTestKdf?: boolean
  /** Looks up who a domain belongs to; by default in the public registries. */
  siteContinuityEvidence?: SiteEvidenceService | null
  /** Null issues no anonymous tokens. */
  privacyPassIssuer?: PrivacyPassIssuerConfig | null
}

/**
 * Builds the vault server's services in their order, and the HTTP server that uses them. The server doesn't listen yet,
 * and closing it leaves the store open. By default the store is the one that holds the accounts. Without accounts it is
 * this process's default store.
 */
export function createOrvaneTavraServer(
  given?: CiphertextStore,
  {
    auth,
    webOrigin = webOriginFromEnv(process.env),
    allowInsecureTestKdf = false,
    siteContinuityEvidence,
    privacyPassIssuer = privacyPassIssuerFromEnv(),
  }: ServerOptions = {} as ServerOptions,
): Server {
  if (!auth) throw new Error('auth configuration is required')
  if (!['accounts', 'dev-token'].includes(auth.mode)) throw new Error(`unknown auth mode: ${auth.mode}`)

  const accountsAuth = auth.mode === 'accounts' ? auth : null
  // The deletion of an account deletes its vault in the same database. In another one, the vault would stay.
  const store = given ?? accountsAuth?.accounts.store ?? localStore()
  const services = {
    store,
    accounts: accountsAuth?.accounts ?? null,
    devOutbox: accountsAuth?.devOutbox ?? null,
    deletion: accountsAuth?.deletion ?? null,
    siteEvidence: siteContinuityEvidence ?? createRdapEvidenceService(),
    tokenIssuer: createPrivacyPassIssuer(privacyPassIssuer, store, accountsAuth?.accounts.now ?? Date.now),
    webOrigin,
    allowInsecureTestKdf: allowInsecureTestKdf && auth.production !== true,
  }
  const accountsSite = accountsSiteOf(auth, store)
  const oidc = oidcProviderOf(auth)
  const server = createServer(createRequestHandler({ auth, services, accountsSite, oidc, strictApproval: false }))
  tendConnections(server)
  return server
}

function accountsSiteOf(auth: AuthConfig, store: CiphertextStore) {
  if (auth.mode !== 'accounts' || !auth.v1) return null
  const { accounts, v1, delegation, deletion } = auth
  const registry = delegation ? delegationRegistry(delegation) : undefined
  return createAuthorityV1({ accounts, store, ...v1, registry, deletion })
}

function oidcProviderOf(auth: AuthConfig) {
  if (auth.mode !== 'accounts' || !auth.oidc) return null
  if (!auth.v1) throw new Error('the OIDC provider needs accounts mode with the v1 routes')
  return createOidcProvider({ accounts: auth.accounts, csrfKey: auth.v1.csrfKey, ...auth.oidc })
}
