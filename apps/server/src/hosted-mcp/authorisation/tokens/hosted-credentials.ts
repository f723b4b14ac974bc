import type { Database } from '../../../database/open-database.ts'
import { sharedQuery } from '../../../database/query.ts'

const FIND_CONNECTED = `
  SELECT DISTINCT credential_id FROM remote_mcp_tokens WHERE account_id = ? AND revoked_at IS NULL AND expires_at > ?`

/** Returns the credentials of an account on which connections stand. A connection works while one of its tokens does. */
export function hostedCredentials(db: Database, accountId: string, now: number): ReadonlySet<string> {
  const rows = sharedQuery<{ credential_id: string }>(db, FIND_CONNECTED).all(accountId, now)
  return new Set(rows.map(({ credential_id }) => credential_id))
}
