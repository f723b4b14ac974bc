/** Access tokens of relying parties. They are good for the userinfo endpoint and for nothing else. */
import type { Database } from '../../database/open-database.ts'
import { query } from '../../database/query.ts'
import { randomToken, sha256Hex } from '../../lib/tokens.ts'
import type { Issued } from '../../oauth/one-time-codes.ts'
import type { OpenIdCode } from './openid-codes.ts'

export const OIDC_TOKEN_TTL_SECONDS = 300

interface AccessTokenRow {
  account_id: string
  parent_token_hash: string
  scope: string
}

export type AccessTokens = ReturnType<typeof createAccessTokens>

/**
 * Only the digest of a token is stored, so its text can't be read back after `issue` returns it.
 * `code_hash` ties each token to the code it was exchanged for, which lets `deleteOfCode` end the
 * tokens of one code without knowing them.
 */
export function createAccessTokens(db: Database, now: () => number) {
  const deleteExpired = query(db, 'DELETE FROM oidc_access_tokens WHERE expires_at <= ?')
  const deleteOfCode = query(db, 'DELETE FROM oidc_access_tokens WHERE code_hash = ?')
  const save = query(
    db,
    `INSERT INTO oidc_access_tokens
       (token_hash, code_hash, client_id, account_id, parent_token_hash, scope, expires_at)
     VALUES (?, ?, ?, ?, ?, ?, ?)`,
  )
  const findLive = query<AccessTokenRow>(
    db,
    'SELECT account_id, parent_token_hash, scope FROM oidc_access_tokens WHERE token_hash = ? AND expires_at > ?',
  )

  function issue({ code_hash, client_id, account_id, parent_token_hash, scope }: Issued<OpenIdCode>): string {
    const at = now()
    // Clears out old rows only; `find` checks the expiry itself and doesn't depend on this.
    deleteExpired.run(at)
    const token = randomToken()
    // The clock counts milliseconds: a token issued at 1000000 expires at 1300000. It is still
    // found at 1299999, but no longer at 1300000.
    const expiresAt = at + OIDC_TOKEN_TTL_SECONDS * 1000
    save.run(sha256Hex(token), code_hash, client_id, account_id, parent_token_hash, scope, expiresAt)
    return token
  }

  // Expiry is the only condition checked here. The account and the digest of the parent session
  // are returned so that the caller can check whether those still stand.
  function find(token: string) {
    const row = findLive.get(sha256Hex(token), now())
    return row && { accountId: row.account_id, parentTokenHash: row.parent_token_hash, scope: row.scope }
  }

  return { issue, find, deleteOfCode: (codeHash: string) => deleteOfCode.run(codeHash) }
}
