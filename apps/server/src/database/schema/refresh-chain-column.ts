import type { Database } from '../open-database.ts'

/**
 * Keeps which refresh tokens come from the same consent, one after the other. Only one client should have them, so a thief
 * among them is noticed. Of earlier tokens no more is known than their connection.
 */
export function addRefreshChain(db: Database) {
  db.exec(`
    ALTER TABLE remote_mcp_tokens ADD COLUMN chain TEXT;
    UPDATE remote_mcp_tokens SET chain = credential_id WHERE kind = 'refresh';
    CREATE INDEX idx_remote_mcp_tokens_unspent ON remote_mcp_tokens (chain) WHERE kind = 'refresh' AND rotated_at IS NULL;
  `)
}
