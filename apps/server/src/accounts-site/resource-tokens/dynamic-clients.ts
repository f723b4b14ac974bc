/**
 * Clients that registered themselves. Anybody can register one under any name, so nothing but its redirect URIs says
 * whose it is. A client that isn't used for 30 days expires.
 *
 * The first use of a client is that somebody allows it. Only then is `last_used_at` later than `created_at`. Clients
 * that nobody has allowed yet make room for new ones, so that a stranger can't fill the table.
 */
import type { Database } from '../../database/open-database.ts'
import { query } from '../../database/query.ts'
import { randomToken } from '../../lib/tokens.ts'
import { OAuthError } from '../../oauth/oauth-error.ts'
import { isOpaque } from '../openid-and-resources/parameters.ts'
import type { ClientMetadata } from './client-metadata.ts'

export const DYNAMIC_CLIENT_TTL_MS = 30 * 24 * 60 * 60_000
const MAX_DYNAMIC_CLIENTS = 10_000
const ONE_HOUR_SECONDS = 3600

export interface DynamicClient extends ClientMetadata {
  id: string
}

interface ClientRow {
  client_id: string
  redirect_uris: string
  scope: string
  grant_types: string
  client_name: string | null
}

export type DynamicClients = ReturnType<typeof createDynamicClients>

export function createDynamicClients(db: Database, now: () => number) {
  const findLive = query<ClientRow>(db, 'SELECT * FROM oauth_dynamic_clients WHERE client_id = ? AND last_used_at > ?')
  const count = query<{ count: number }>(db, 'SELECT count(*) AS count FROM oauth_dynamic_clients')
  const save = query(
    db,
    `INSERT INTO oauth_dynamic_clients
       (client_id, redirect_uris, scope, grant_types, client_name, created_at, last_used_at)
     VALUES (?, ?, ?, ?, ?, ?, ?)`,
  )
  const removeOldestUnused = query(
    db,
    `DELETE FROM oauth_dynamic_clients WHERE client_id =
       (SELECT client_id FROM oauth_dynamic_clients WHERE last_used_at = created_at ORDER BY created_at LIMIT 1)`,
  )
  const touch = query(db, 'UPDATE oauth_dynamic_clients SET last_used_at = max(?, created_at + 1) WHERE client_id = ?')

  function find(id: string): DynamicClient | null {
    const row = isOpaque(id) ? findLive.get(id, now() - DYNAMIC_CLIENT_TTL_MS) : undefined
    if (!row) return null
    return {
      id,
      redirectUris: JSON.parse(row.redirect_uris),
      scopes: row.scope.split(' '),
      grantTypes: JSON.parse(row.grant_types),
      name: row.client_name,
    }
  }

  function add({ redirectUris, scopes, grantTypes, name }: ClientMetadata): string {
    const isFull = count.get()!.count >= MAX_DYNAMIC_CLIENTS
    if (isFull && removeOldestUnused.run().changes === 0) {
      const headers = { 'retry-after': String(ONE_HOUR_SECONDS) }
      throw new OAuthError('temporarily_unavailable', 'too many registered clients; try again later', 503, headers)
    }
    const id = randomToken()
    const at = now()
    save.run(id, JSON.stringify(redirectUris), scopes.join(' '), JSON.stringify(grantTypes), name, at, at)
    return id
  }

  return { find, add, markUsed: (id: string) => touch.run(now(), id) }
}
