/**
 * Deletes expired rows, a few at a time, since it runs as part of other people's requests.
 *
 * A family is deleted with all its tokens, and only once it has expired, so a refresh token that comes twice is noticed
 * until then. A client that wasn't used for 30 days has no valid family left.
 */
import type { Database } from '../../database/open-database.ts'
import { query } from '../../database/query.ts'
import { DYNAMIC_CLIENT_TTL_MS } from './dynamic-clients.ts'
import type { Families } from './families.ts'

export function createSweep(db: Database, now: () => number, families: Families) {
  const deleteCodes = query(db, deleteSome('oauth_resource_codes', 'code_hash', 'expires_at <= ? LIMIT 200'))
  const deleteAccessTokens = query(
    db,
    deleteSome('oauth_resource_access_tokens', 'token_hash', 'expires_at <= ? LIMIT 200'),
  )
  const deleteClients = query(db, deleteSome('oauth_dynamic_clients', 'client_id', 'last_used_at <= ? LIMIT 50'))

  return function sweep() {
    const at = now()
    deleteCodes.run(at)
    deleteAccessTokens.run(at)
    for (const { family_id } of families.expired(at)) families.remove(family_id)
    deleteClients.run(at - DYNAMIC_CLIENT_TTL_MS)
  }
}

function deleteSome(table: string, key: string, which: string): string {
  return `DELETE FROM ${table} WHERE ${key} IN (SELECT ${key} FROM ${table} WHERE ${which})`
}
