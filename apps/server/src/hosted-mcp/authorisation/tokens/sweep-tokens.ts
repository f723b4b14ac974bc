import type { Database } from '../../../database/open-database.ts'
import { query } from '../../../database/query.ts'

const DELETE_CODES = `
  DELETE FROM remote_mcp_codes WHERE code_hash IN (
    SELECT code_hash FROM remote_mcp_codes WHERE expires_at <= ? LIMIT 200)`

/** A revoked token says that its connection has ended, so it stays until no code could begin that connection anew. */
const DELETE_TOKENS = `
  DELETE FROM remote_mcp_tokens WHERE token_hash IN (
    SELECT token_hash FROM remote_mcp_tokens AS token
    WHERE expires_at <= ?1 AND NOT EXISTS (
      SELECT 1 FROM remote_mcp_codes AS code
      WHERE code.account_id = token.account_id AND code.credential_id = token.credential_id
        AND code.used_at IS NULL AND code.expires_at > ?1)
    LIMIT 200)`

/** Deletes expired codes and tokens, a few at a time, since it runs as part of other people's requests. */
export function createTokenSweep(db: Database, now: () => number) {
  const deleteCodes = query(db, DELETE_CODES)
  const deleteTokens = query(db, DELETE_TOKENS)

  return function sweep() {
    deleteCodes.run(now())
    deleteTokens.run(now())
  }
}
