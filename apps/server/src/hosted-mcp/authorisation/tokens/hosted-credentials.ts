import type { Database } from '../../../database/open-database.ts'
import { sharedQuery } from '../../../database/query.ts'

/** A connection that is renewed again and again leaves tens of thousands of tokens. One that works is enough. */
const FIND_CONNECTED = `
  SELECT value AS credential_id FROM json_each(?)
  WHERE EXISTS (
    SELECT 1 FROM remote_mcp_tokens
    WHERE account_id = ? AND credential_id = value AND revoked_at IS NULL AND expires_at > ?)`

/** Returns those of an account's credentials on which connections stand. A connection works while one of its tokens does. */
export function hostedCredentials(
  db: Database,
  accountId: string,
  credentialIds: readonly string[],
  now: number,
): ReadonlySet<string> {
  const find = sharedQuery<{ credential_id: string }>(db, FIND_CONNECTED)
  const rows = find.all(JSON.stringify(credentialIds), accountId, now)
  return new Set(rows.map(({ credential_id }) => credential_id))
}
