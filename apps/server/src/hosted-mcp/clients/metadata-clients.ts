import { OAuthError } from '../../oauth/oauth-error.ts'
import { createRateWindow } from '../authorisation/rate-windows.ts'
import type { FetchClientMetadata } from './fetch-client-metadata.ts'
import type { HostedClient } from './hosted-client.ts'
import { clientFromMetadataDocument, isClientMetadataId, parseClientMetadataUrl } from './metadata-document.ts'

interface KnownClient {
  client: HostedClient
  expiresAt: number
}

const MAX_KNOWN_CLIENTS = 500
const KNOWN_MS = 60 * 60_000
/** For all strangers together, who could otherwise flood other people's servers through this one. */
const FETCHES_FOR_STRANGERS = 20
const FETCHES_OF_OWNER = 5

/** What went wrong isn't told: it would show a stranger what this server can reach. */
export class UnfetchedDocument extends OAuthError {
  constructor() {
    super('invalid_client_metadata', 'The client metadata document could not be fetched')
  }
}

/** Clients that are known by the address of a document. Each document is fetched once an hour at most. */
export function createMetadataClients(now: () => number, fetchDocument: FetchClientMetadata) {
  const known = new Map<string, KnownClient>()
  const loading = new Map<string, Promise<void>>()
  const refusal = 'Too many client metadata fetches'
  const countForStrangers = createRateWindow({ now, perMinute: FETCHES_FOR_STRANGERS, refusal })
  const countForOwner = createRateWindow({ now, perMinute: FETCHES_OF_OWNER, refusal })

  function find(clientId: string): HostedClient | null {
    const found = known.get(clientId)
    return found && found.expiresAt > now() ? found.client : null
  }

  /**
   * Fetches the client's document unless it is known. Any other client needs no preparation. `accountId` is that of the
   * signed-in owner who asks, or null for a stranger.
   */
  async function prepare(clientId: unknown, accountId: string | null): Promise<void> {
    if (!isClientMetadataId(clientId) || find(clientId)) return
    let load = loading.get(clientId)
    if (!load) {
      const url = parseClientMetadataUrl(clientId)
      if (!url) throw invalidMetadata('client_id is not a valid metadata document URL')
      if (accountId === null) countForStrangers('all')
      else countForOwner(accountId)
      load = fetchClient(url).finally(() => loading.delete(clientId))
      loading.set(clientId, load)
    }
    await load
  }

  async function fetchClient(url: URL) {
    const document = await fetchDocument(url).catch(() => {
      throw new UnfetchedDocument()
    })
    try {
      remember(clientFromMetadataDocument(url, document))
    } catch (error) {
      throw invalidMetadata((error as Error).message)
    }
  }

  /** The clients stand in the order in which they expire, so the first one makes room for a new one. */
  function remember(client: HostedClient) {
    known.delete(client.id)
    if (known.size >= MAX_KNOWN_CLIENTS) known.delete(known.keys().next().value!)
    known.set(client.id, { client, expiresAt: now() + KNOWN_MS })
  }

  return { find, prepare }
}

function invalidMetadata(description: string): OAuthError {
  return new OAuthError('invalid_client_metadata', description)
}
