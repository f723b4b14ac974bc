/**
 * The owner's consent: a client sends the browser here, the web vault's page asks the owner, and the browser goes back to
 * the client with a code or with the refusal.
 *
 * Anybody can register a client under any name. What the owner can rely on is where the answer goes, so a redirect that
 * the client hasn't registered is never followed, not even with a refusal.
 *
 * Every answer names this server (RFC 9207). A hostile server may have sent the client here, to be handed the code with
 * which it would get into the owner's vault. The client then sees that the code is from another server, and keeps it.
 */
import type { Database } from '../../../database/open-database.ts'
import { immediate } from '../../../database/transaction.ts'
import type { AccountSession } from '../../../http/callers.ts'
import { invalidRequest, OAuthError } from '../../../oauth/oauth-error.ts'
import { withAnswer } from '../../../oauth/redirect-uris.ts'
import type { PlainObject } from '../../../validate/checks.ts'
import type { HostedClient } from '../../clients/hosted-client.ts'
import { isHostedRedirect, isLoopbackRedirect, matchesRedirect } from '../../clients/hosted-redirects.ts'
import type { createMetadataClients } from '../../clients/metadata-clients.ts'
import { isClientMetadataId, parseClientMetadataUrl } from '../../clients/metadata-document.ts'
import type { RegisteredClients } from '../registered-clients.ts'
import { assertResource } from '../resource-indicator.ts'
import type { Connections } from '../tokens/connections.ts'
import type { ConsentCodes } from './consent-codes.ts'
import { REMOTE_AGENTS, suggestedAgentId } from './remote-agents.ts'
import type { createStepUp } from './step-up.ts'

interface ConsentParts {
  db: Database
  webOrigin: string
  /** This server, as its metadata names it. */
  issuer: string
  resourceUrl: string
  registeredClients: RegisteredClients
  metadataClients: ReturnType<typeof createMetadataClients>
  codes: ConsentCodes
  connections: Connections
  connectionWaitingFor: ReturnType<typeof createStepUp>
}

/** Also takes what is no SHA-256. The code for it can't be exchanged. */
const CHALLENGE = /^[\w-]{43,128}$/
const SCOPE = /^mcp(?: approval:([\w-]{1,128}))?$/

export function createConsent(parts: ConsentParts) {
  const { db, issuer, resourceUrl, registeredClients, metadataClients, codes, connections, connectionWaitingFor } =
    parts
  const consentPage = `${parts.webOrigin.replace(/\/$/, '')}/oauth/consent`

  /**
   * Returns the client whose request the owner decides about. Its document has been asked for by now. Only a program on
   * the owner's own device can go on without it.
   */
  function clientOf(request: PlainObject): HostedClient {
    const { client_id: clientId, redirect_uri: redirectUri } = request
    const clients = isClientMetadataId(clientId) ? metadataClients : registeredClients
    const known = typeof clientId === 'string' ? clients.find(clientId) : null
    const client = known ?? (isLoopbackRedirect(redirectUri) ? clientWithoutDocument(request) : null)
    if (!client) throw new OAuthError('unauthorized_client', 'Unknown client', 401)
    return client
  }

  /** Returns the client and where the browser goes back to. */
  function clientAndRedirect(request: PlainObject) {
    const { redirect_uri: redirectUri } = request
    const client = clientOf(request)
    if (!matchesRedirect(client.redirectUris, redirectUri)) throw invalidRequest('Invalid OAuth redirect URI')
    return { client, redirectUri }
  }

  /**
   * Returns what the page shows of the client, and where the browser would go back to. For a client whose document isn't
   * there, that is what the request itself says.
   */
  function clientToShow(request: PlainObject) {
    const client = clientWithoutDocument(request)
    if (!client || metadataClients.find(client.id)) return clientAndRedirect(request)
    return { client, redirectUri: client.redirectUris[0]! }
  }

  /** Returns the address of the page that asks the owner. It gets the client's whole request. */
  function pageFor(request: Record<string, string>): string {
    clientToShow(request)
    assertResource(request.resource, resourceUrl)
    return `${consentPage}?${new URLSearchParams(request)}`
  }

  /** What the page shows the owner. */
  function describe(request: PlainObject) {
    const { client, redirectUri } = clientToShow(request)
    return {
      clientName: client.name,
      clientNameVerified: false,
      redirectHost: new URL(redirectUri).host,
      loopback: isLoopbackRedirect(redirectUri),
      agents: REMOTE_AGENTS,
      suggestedAgentId: suggestedAgentId(client.name),
    }
  }

  /** Returns where the browser brings the code. */
  function approve(session: AccountSession, request: PlainObject): string {
    const { redirect_uri: redirectUri, code_challenge: challenge, scope } = request
    const agent = REMOTE_AGENTS.find(({ id }) => id === request.agent_id)
    if (!agent) throw invalidRequest('Choose a supported app')
    const client = clientOf(request)
    if (request.response_type !== 'code' || !matchesRedirect(client.redirectUris, redirectUri)) {
      throw invalidRequest('Invalid OAuth request')
    }
    if (request.code_challenge_method !== 'S256' || typeof challenge !== 'string' || !CHALLENGE.test(challenge)) {
      throw invalidRequest('PKCE S256 is required')
    }
    const approvalId = readScope(scope)
    assertResource(request.resource, resourceUrl)

    const code = immediate(db, () => {
      registeredClients.noteAllowed(client.id, session.accountId)
      return codes.issue({
        client_id: client.id,
        redirect_uri: redirectUri,
        code_challenge: challenge,
        account_id: session.accountId,
        credential_id: approvalId
          ? waitingConnection(session, client, agent.id, approvalId)
          : connections.begin(session, agent.id, client.name),
        resource: resourceUrl,
      })
    })
    return backTo(redirectUri, { code }, request.state)
  }

  function waitingConnection({ accountId }: AccountSession, client: HostedClient, agentId: string, approvalId: string) {
    const credentialId = connectionWaitingFor({ accountId, agentId, clientId: client.id, approvalId })
    if (!credentialId) throw new OAuthError('invalid_scope', 'The approval scope is unavailable')
    return credentialId
  }

  /** Returns where the browser brings the owner's refusal. */
  function deny(request: PlainObject): string {
    const { redirectUri } = clientAndRedirect(request)
    const refusal = { error: 'access_denied', error_description: 'The user denied the request' }
    return backTo(redirectUri, refusal, request.state)
  }

  function backTo(redirectUri: string, answer: Record<string, string>, state: unknown): string {
    const sent = typeof state === 'string' && state !== '' ? { ...answer, state } : answer
    return withAnswer(redirectUri, { ...sent, iss: issuer })
  }

  return { pageFor, describe, approve, deny }
}

/** Returns what the request itself says about a client that has a document, or null for any other client. */
function clientWithoutDocument({ client_id: clientId, redirect_uri: redirectUri }: PlainObject): HostedClient | null {
  const url = isClientMetadataId(clientId) ? parseClientMetadataUrl(clientId) : null
  return url && isHostedRedirect(redirectUri) ? { id: url.href, name: url.hostname, redirectUris: [redirectUri] } : null
}

/** Returns the approval that the scope names, if it names one. */
function readScope(scope: unknown): string | undefined {
  if (scope == null || scope === '') return undefined
  const found = typeof scope === 'string' ? SCOPE.exec(scope) : null
  if (!found) throw new OAuthError('invalid_scope', 'Only the mcp scope is supported')
  return found[1]
}
