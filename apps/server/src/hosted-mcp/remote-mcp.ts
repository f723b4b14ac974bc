import type { AgentCredentials } from '../agents/access/credentials/agent-credentials.ts'
import type { AgentPassports } from '../agents/access/passports/agent-passports.ts'
import type { ApprovalPosture } from '../agents/access/posture/agent-shield-approval.ts'
import type { AgentStore } from '../agents/uses/agent-store.ts'
import type { AgentUses } from '../agents/uses/agent-uses.ts'
import type { AccountSession, AgentPrincipal } from '../http/callers.ts'
import type { Received } from '../http/routes.ts'
import { createDpop } from '../oauth/dpop/dpop.ts'
import type { PlainObject } from '../validate/checks.ts'
import { AccessRequests } from './access-requests/access-requests.ts'
import { createAuthorisationServer } from './authorisation/authorisation-server.ts'
import { authorisationServerDocument, resourceDocument } from './authorisation/metadata-documents.ts'
import { createRateWindow } from './authorisation/rate-windows.ts'
import type { TokenForm } from './authorisation/tokens/token-exchange.ts'
import { type FetchClientMetadata, fetchClientMetadataDocument } from './clients/fetch-client-metadata.ts'
import { createMcpEndpoint } from './endpoint/mcp-endpoint.ts'
import type { CloudRoutes } from './tools/cloud-tickets.ts'
import { RemoteMcpService } from './tools/remote-mcp-service.ts'
import type { BrowserFills } from './uses/browser-fills.ts'
import { createHostedUses } from './uses/hosted-uses.ts'

export interface RemoteMcpOptions {
  store: AgentStore
  accounts: { agentCredentials: AgentCredentials }
  agentUses: AgentUses
  passports: AgentPassports | null
  posture: ApprovalPosture
  /** Where the web vault is served, which asks the owner for consent. */
  webOrigin: string
  /** The exact HTTPS origin at which clients reach this server. */
  publicOrigin: string
  /** Milliseconds. */
  now?: () => number
  fetchClientMetadata?: FetchClientMetadata
  /** Whether proofs of a client's key must carry a nonce of this server. */
  requireDpopNonce?: boolean
  /** From this version of the protocol on, clients are asked to authorise a use that waits for the owner. */
  stepUpProtocolVersion?: string | null
  /** The routes through the relay to the owner's computer. Without them, agents have no tool that asks about one. */
  cloudRoutes?: CloudRoutes | null
}

/**
 * The hosted MCP endpoint and its authorisation server: any AI client connects with the owner's consent, and uses logins
 * that it never sees.
 *
 * Each method only calls the module where its rule lives.
 */
export class RemoteMcp {
  readonly publicOrigin: string
  /** The address of the endpoint, which every token is for. */
  readonly resourceUrl: string
  readonly accessRequests: AccessRequests
  /** What the owner's browser has to fill in. */
  readonly fills: BrowserFills
  /** Counts how often an account's waiting fills are read. Refuses when it was too often. */
  readonly assertPendingRate: (accountId: string) => void
  readonly #credentials
  readonly #authorisation
  readonly #endpoint

  constructor({
    store,
    accounts,
    agentUses,
    passports,
    posture,
    webOrigin,
    publicOrigin,
    now = Date.now,
    fetchClientMetadata = fetchClientMetadataDocument,
    requireDpopNonce = true,
    stepUpProtocolVersion = null,
    cloudRoutes = null,
  }: RemoteMcpOptions) {
    const { agentCredentials: credentials } = accounts
    const resourceUrl = `${publicOrigin}/mcp`
    const dpop = createDpop({ now, requireNonce: requireDpopNonce })
    this.publicOrigin = publicOrigin
    this.resourceUrl = resourceUrl
    this.accessRequests = new AccessRequests({ store, credentials, now })
    this.assertPendingRate = createRateWindow({ now, perMinute: 12, refusal: 'Too many pending-fill requests' })
    this.#credentials = credentials
    const sources = { store, credentials, passports, now, ...posture }
    const ownsGrant = (principal: AgentPrincipal, grantId: string) => this.ownsGrant(principal, grantId)
    this.#authorisation = createAuthorisationServer({
      store,
      credentials,
      webOrigin,
      publicOrigin,
      resourceUrl,
      dpop,
      fetchClientMetadata,
      now,
    })
    const uses = createHostedUses({
      store,
      credentials,
      agentUses,
      accessRequests: this.accessRequests,
      decisionSources: sources,
      ownsGrant,
      now,
    })
    this.fills = uses.fills
    const tools = {
      sources,
      accessRequests: this.accessRequests,
      delegation: agentUses.delegation,
      uses,
      ownsGrant,
      cloudRoutes,
    }
    this.#endpoint = createMcpEndpoint({
      publicOrigin,
      webOrigin,
      resourceUrl,
      lookUpAccess: this.#authorisation.lookUpAccess,
      dpop,
      noteUse: (credentialId) => credentials.noteUse(credentialId),
      toolsFor: (principal, call) => new RemoteMcpService(tools, principal, call),
      stepUpProtocolVersion,
    })
  }

  // The authorisation server

  metadata(about: 'resource' | 'server') {
    if (about === 'resource') return resourceDocument(this.resourceUrl, this.publicOrigin)
    return authorisationServerDocument(this.publicOrigin)
  }

  register(body: unknown, address: string) {
    return this.#authorisation.register(body, address)
  }

  /**
   * Fetches what a client says about itself, where its id is the address of a document. To be called before the others.
   * `accountId` is that of the signed-in owner who asks, or null for a stranger.
   */
  prepareClient(clientId: unknown, accountId: string | null) {
    return this.#authorisation.prepareClient(clientId, accountId)
  }

  /** Returns the address of the page that asks the owner. */
  consentUrl(request: Record<string, string>) {
    return this.#authorisation.consent.pageFor(request)
  }

  consentInfo(request: PlainObject) {
    return this.#authorisation.consent.describe(request)
  }

  /** Connects the client. Returns where the browser goes with the code. */
  authorise(session: AccountSession, request: PlainObject) {
    return this.#authorisation.consent.approve(session, request)
  }

  /** Returns where the browser goes with the owner's refusal. */
  deny(request: PlainObject) {
    return this.#authorisation.consent.deny(request)
  }

  /** Returns tokens for a code or for a refresh token. */
  exchange(form: TokenForm, address: string, { dpop }: { dpop?: unknown } = {}) {
    return this.#authorisation.exchange(form, address, dpop)
  }

  // The endpoint

  /** Answers a request of a connected client. */
  answerMcp(received: Received) {
    return this.#endpoint.answer(received)
  }

  // For the tools

  /**
   * Whether a hosted connection may treat a grant as its own. A grant that answers a connection's request is for that
   * connection alone, although others of the same agent share its install.
   */
  ownsGrant({ userId, agentUid, credentialId }: AgentPrincipal, grantId: string): boolean {
    const boundTo = this.#credentials.grantBoundTo(userId, grantId)
    const connection = this.accessRequests.credentialFor(userId, grantId)
    return (boundTo ?? agentUid) === agentUid && (connection ?? credentialId) === credentialId
  }
}
