import { createServer, type Server } from 'node:http'
import { createAuthorityV1 } from './accounts-site/authority-v1.ts'
import { delegationRegistry } from './accounts-site/back-channel/back-channel-server.ts'
import { createOidcProvider } from './accounts-site/openid/provider.ts'
import { AgentPassports } from './agents/access/passports/agent-passports.ts'
import { createApprovalPosture } from './agents/access/posture/agent-shield-approval.ts'
import type { ReceiptSigner } from './agents/evidence/receipts/receipt-signer.ts'
import { ReceiptTransparency } from './agents/evidence/transparency/receipt-transparency.ts'
import { Machines } from './agents/machines/machines.ts'
import { AgentUses } from './agents/uses/agent-uses.ts'
import type { AuthConfig } from './api/auth-config.ts'
import { createRequestHandler } from './api/pipeline.ts'
import { createLeftoverDeletion } from './data-deletion/leftover-deletion.ts'
import { RemoteMcp, type RemoteMcpOptions } from './hosted-mcp/remote-mcp.ts'
import { tendConnections, whenClosing } from './http/connections.ts'
import { createCloudTickets } from './relay/cloud-tickets.ts'
import { agentApprovalCategoriesMode, strictAgentShieldMode } from './settings/agent-settings.ts'
import { localStore } from './settings/local-store.ts'
import { cloudTicketsEnabled } from './settings/relay-settings.ts'
import { webOriginFromEnv } from './settings/server-settings.ts'
import { privacyPassIssuerFromEnv } from './settings/token-issuer-settings.ts'
import { createRdapEvidenceService, type SiteEvidenceService } from './site-evidence/site-evidence-service.ts'
import type { CiphertextStore } from './store/ciphertext-store.ts'
import { createPrivacyPassIssuer, type PrivacyPassIssuerConfig } from './token-issuer/token-issuer.ts'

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
  /** Signs the receipts of agents' uses. Without it they are unsigned. */
  receiptSigner?: ReceiptSigner | null
  /** Keeps what proves why each use by an agent was allowed. Only for trying such proofs out; never in production. */
  localProofValidation?: boolean
  /** Lets agents elsewhere reach the owner's computer through a relay. Only in accounts mode. */
  cloudTickets?: boolean
  /** How often their expired routes are deleted. */
  relayCleanupMs?: number
}

const TEN_MINUTES_MS = 10 * 60_000

/**
 * Builds the vault server's services in their order, and the HTTP server that uses them. The server doesn't listen yet,
 * and closing it leaves the store open. By default the store is the one that holds the accounts. Without accounts it is
 * this process's default store.
 */
export function createOrvaneTavraServer(
  given?: CiphertextStore,
  {
    auth,
    webOrigin = webOriginFromEnv(),
    allowInsecureTestKdf = false,
    siteContinuityEvidence,
    privacyPassIssuer = privacyPassIssuerFromEnv(),
    receiptSigner = null,
    localProofValidation = false,
    cloudTickets = cloudTicketsEnabled(),
    relayCleanupMs = TEN_MINUTES_MS,
  }: ServerOptions = {} as ServerOptions,
): Server {
  if (!auth) throw new Error('auth configuration is required')
  if (!['accounts', 'dev-token'].includes(auth.mode)) throw new Error(`unknown auth mode: ${auth.mode}`)

  const accountsAuth = auth.mode === 'accounts' ? auth : null
  // A host that doesn't say whether it is in production may be.
  if (localProofValidation !== false && !(localProofValidation === true && accountsAuth?.production === false)) {
    throw new Error('local proof validation is restricted to non-production accounts instances')
  }
  if (typeof cloudTickets !== 'boolean') throw new TypeError('cloudTickets must be boolean')
  // The deletion of an account deletes its vault in the same database. In another one, the vault would stay.
  const store = given ?? accountsAuth?.accounts.store ?? localStore()
  const now = accountsAuth?.accounts.now ?? Date.now
  const posture = approvalPostureOf(auth)
  const agentCredentials = accountsAuth?.accounts.agentCredentials ?? null
  const passports = agentCredentials && new AgentPassports({ store, credentials: agentCredentials, now })
  const agentUses =
    agentCredentials &&
    new AgentUses({
      store,
      credentials: agentCredentials,
      passports,
      now,
      signer: receiptSigner,
      localProofValidation,
      requireAgentShieldApproval: posture.strictMode,
      approvalCategories: posture.categoriesMode,
      useIntentV2: accountsAuth?.useIntentV2,
    })
  const tickets =
    cloudTickets && accountsAuth ? createCloudTickets({ db: store.db, now, cleanupMs: relayCleanupMs }) : null
  const cloudRoutes = tickets?.relayRoutes
  const services = {
    now,
    store,
    accounts: accountsAuth?.accounts ?? null,
    agentCredentials,
    passports,
    agentUses,
    machines: accountsAuth && new Machines({ store, passports, signer: receiptSigner, now }),
    posture,
    intentKeys: agentUses?.intentKeys ?? null,
    remoteMcp: agentUses && remoteMcpOf(auth, { store, agentUses, passports, posture, webOrigin, now, cloudRoutes }),
    cloudTickets: tickets,
    receiptSigner,
    receiptTransparency: accountsAuth && receiptSigner && new ReceiptTransparency({ store, signer: receiptSigner }),
    devOutbox: accountsAuth?.devOutbox ?? null,
    deletion: accountsAuth?.deletion ?? null,
    siteEvidence: siteContinuityEvidence ?? createRdapEvidenceService(),
    tokenIssuer: createPrivacyPassIssuer(privacyPassIssuer, store, now),
    webOrigin,
    allowInsecureTestKdf: allowInsecureTestKdf && auth.production !== true,
  }
  const accountsSite = accountsSiteOf(auth, store)
  const oidc = oidcProviderOf(auth)
  const server = createServer(createRequestHandler({ auth, services, accountsSite, oidc }))
  tendConnections(server)
  const leftoverDeletion = createLeftoverDeletion(store.db).start()
  whenClosing(server, leftoverDeletion.stop)
  if (tickets) {
    tickets.start()
    // The server waits for its open requests, and some of them wait for the owner to stop all agents.
    whenClosing(server, tickets.stop)
  }
  return server
}

function approvalPostureOf(auth: AuthConfig) {
  const strictMode = auth.agentShieldRequireApproval ?? strictAgentShieldMode()
  const categoriesMode = auth.agentApprovalCategories ?? agentApprovalCategoriesMode()
  const posture = createApprovalPosture({ strictMode, categoriesMode })
  // With the development token there are no agents, and approvals would only stop the calls made on their behalf.
  return auth.mode === 'accounts' ? posture : { strictMode: false, categoriesMode: false }
}

function remoteMcpOf(auth: AuthConfig, services: Omit<RemoteMcpOptions, 'accounts' | 'publicOrigin'>) {
  if (auth.mode !== 'accounts' || !auth.remoteMcp) return null
  const { accounts, publicOrigin, remoteMcpOptions } = auth
  if (!publicOrigin) throw new Error('the hosted MCP endpoint needs the public origin of the server')
  return new RemoteMcp({ ...services, accounts, publicOrigin, ...remoteMcpOptions })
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
