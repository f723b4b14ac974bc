import type { AgentCredentials, AgentIdentity } from '../../agents/access/credentials/agent-credentials.ts'
import type { AgentStore } from '../../agents/uses/agent-store.ts'
import { countGrowth, growsTooFast } from '../../database/daily-growth.ts'
import type { Dpop } from '../../oauth/dpop/dpop.ts'
import { OAuthError } from '../../oauth/oauth-error.ts'
import type { FetchClientMetadata } from '../clients/fetch-client-metadata.ts'
import { createMetadataClients } from '../clients/metadata-clients.ts'
import { createClientRegistration } from './client-registration.ts'
import { createConsent } from './consent/consent.ts'
import { createConsentCodes } from './consent/consent-codes.ts'
import { createStepUp } from './consent/step-up.ts'
import { createRateWindow } from './rate-windows.ts'
import { createRegisteredClients } from './registered-clients.ts'
import { createConnectionTokens, type TokenBinding } from './tokens/connection-tokens.ts'
import { createConnections } from './tokens/connections.ts'
import { createTokenSweep } from './tokens/sweep-tokens.ts'
import { createTokenExchange, type TokenForm } from './tokens/token-exchange.ts'

/** What a pair of tokens takes on the disk. */
const TOKENS_BYTES = 1000

interface AuthorisationServerParts {
  store: AgentStore
  credentials: AgentCredentials
  webOrigin: string
  publicOrigin: string
  resourceUrl: string
  dpop: Dpop
  fetchClientMetadata: FetchClientMetadata
  now: () => number
}

/** Who connects with an access token, and what the token is bound to. */
export interface ConnectedClient {
  clientId: string
  agent: AgentIdentity
  audience: string
  /** The thumbprint of the key that the client has to prove, or null when it needs none. */
  jkt: string | null
}

/** The authorisation server of the hosted endpoint (OAuth 2.1). Its clients have no secrets. */
export function createAuthorisationServer(parts: AuthorisationServerParts) {
  const { store, credentials, webOrigin, publicOrigin, resourceUrl, dpop, now } = parts
  const { db } = store
  const registeredClients = createRegisteredClients(db, now)
  const metadataClients = createMetadataClients(now, parts.fetchClientMetadata)
  const connections = createConnections(credentials)
  const codes = createConsentCodes(db, now)
  const tokens = createConnectionTokens(db, now, resourceUrl)
  const connectionWaitingFor = createStepUp({ store, credentials, connections, resourceUrl, now })
  const consent = createConsent({
    db,
    webOrigin,
    issuer: publicOrigin,
    resourceUrl,
    registeredClients,
    metadataClients,
    codes,
    connections,
    connectionWaitingFor,
  })
  const tokenUrl = `${publicOrigin}/oauth/token`
  const exchangeTokens = createTokenExchange({ db, tokenUrl, resourceUrl, codes, tokens, connections, dpop })
  const tokenRequests = { now, perMinute: 30, refusal: 'Too many token requests' }
  const countConnection = createRateWindow(tokenRequests)
  const countStranger = createRateWindow(tokenRequests)
  const sweep = createTokenSweep(db, now)

  function exchange(form: TokenForm, address: string, proof: unknown) {
    const { code = '', refresh_token: refreshToken = '' } = form
    const connection = codes.find(code) ?? tokens.findRefresh(refreshToken)
    // Counted apart from its network: other people's clients may be there, and strangers who send requests without end.
    if (connection) countTokens(connection)
    else countStranger(address)
    sweep()
    return exchangeTokens(form, proof)
  }

  /** Tokens stay for weeks after they were renewed. */
  function countTokens({ account_id, credential_id }: Pick<TokenBinding, 'account_id' | 'credential_id'>) {
    countConnection(credential_id)
    if (growsTooFast(db, account_id, credential_id)) throw new OAuthError('slow_down', 'Too many token requests', 429)
    countGrowth(db, account_id, credential_id, TOKENS_BYTES)
  }

  /** Returns null for a token that no longer works, or never did. */
  function lookUpAccess(token: string): ConnectedClient | null {
    const found = tokens.findAccess(token)
    const agent = found && connections.find(found.account_id, found.credential_id)
    if (!agent) return null
    return { clientId: found.client_id, agent, audience: found.audience, jkt: found.cnf_jkt }
  }

  return {
    register: createClientRegistration(registeredClients, now),
    prepareClient: metadataClients.prepare,
    consent,
    exchange,
    lookUpAccess,
  }
}
