import type { Database } from '../open-database.ts'

/** Keeps which key a client proved when it spent a refresh token, so that a second use can be told from a theft. */
export function addRefreshKey(db: Database) {
  db.exec(`
    ALTER TABLE remote_mcp_tokens ADD COLUMN rotated_jkt TEXT;
    UPDATE remote_mcp_tokens SET rotated_jkt = cnf_jkt WHERE rotated_at IS NOT NULL;
  `)
}
