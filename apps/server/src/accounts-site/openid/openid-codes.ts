/**
 * Codes that a relying party exchanges for tokens.
 *
 * A code lives for a minute, and the first attempt to exchange it spends it, whether or not it succeeds. The row stays
 * for the rest of the minute, so that a second attempt is noticed.
 */
import type { Database } from '../../database/open-database.ts'
import { query } from '../../database/query.ts'
import { randomToken, sha256Hex } from '../../lib/tokens.ts'
import { tooMany } from '../oauth/oauth-failures.ts'

const OIDC_CODE_TTL_MS = 60_000
/** How many unused codes a session may have, and how many pending requests to sign in again. */
export const MAX_LIVE_CODES = 20

/** What a code stands for. */
export interface OpenIdCodeGrant {
  clientId: string
  redirectUri: string
  challenge: string
  nonce: string | null
  /** Separated by spaces. */
  scope: string
  accountId: string
  parentTokenHash: string
  /** When the person signed in, in seconds. */
  authTime: number
}

interface CodeRow {
  client_id: string
  redirect_uri: string
  challenge: string
  nonce: string | null
  scope: string
  account_id: string
  parent_token_hash: string
  auth_time: number
  expires_at: number
}

export type OpenIdCodes = ReturnType<typeof createOpenIdCodes>

export function createOpenIdCodes(db: Database, now: () => number) {
  const deleteExpired = query(db, 'DELETE FROM oidc_codes WHERE expires_at <= ?')
  const countUnspent = query<{ count: number }>(
    db,
    'SELECT count(*) AS count FROM oidc_codes WHERE parent_token_hash = ? AND used_at IS NULL',
  )
  const save = query(
    db,
    `INSERT INTO oidc_codes (code_hash, client_id, redirect_uri, challenge, nonce, scope, account_id,
       parent_token_hash, auth_time, expires_at)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
  )
  const find = query<CodeRow>(db, 'SELECT * FROM oidc_codes WHERE code_hash = ?')
  const spend = query(db, 'UPDATE oidc_codes SET used_at = ? WHERE code_hash = ? AND used_at IS NULL')

  function issue(grant: OpenIdCodeGrant): string {
    const at = now()
    deleteExpired.run(at)
    if (countUnspent.get(grant.parentTokenHash)!.count >= MAX_LIVE_CODES) throw tooMany('too many outstanding codes')
    const code = randomToken()
    save.run(
      sha256Hex(code),
      grant.clientId,
      grant.redirectUri,
      grant.challenge,
      grant.nonce,
      grant.scope,
      grant.accountId,
      grant.parentTokenHash,
      grant.authTime,
      at + OIDC_CODE_TTL_MS,
    )
    return code
  }

  /** Spends the code. Returns what it stands for, "spent" if it was used before, or undefined if it isn't valid. */
  function take(codeHash: string): OpenIdCodeGrant | 'spent' | undefined {
    const row = find.get(codeHash)
    if (!row) return undefined
    const at = now()
    if (spend.run(at, codeHash).changes === 0) return 'spent'
    if (row.expires_at <= at) return undefined
    return {
      clientId: row.client_id,
      redirectUri: row.redirect_uri,
      challenge: row.challenge,
      nonce: row.nonce,
      scope: row.scope,
      accountId: row.account_id,
      parentTokenHash: row.parent_token_hash,
      authTime: row.auth_time,
    }
  }

  return { issue, take }
}
