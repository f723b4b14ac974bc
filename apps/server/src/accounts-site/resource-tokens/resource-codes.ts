/** Codes that stand for a person's consent until the client exchanges them. Each lives for a minute. */
import type { Database } from '../../database/open-database.ts'
import { query } from '../../database/query.ts'
import { immediate } from '../../database/transaction.ts'
import { randomToken, sha256Hex } from '../../lib/tokens.ts'
import { tooMany } from '../oauth/oauth-failures.ts'

const RESOURCE_CODE_TTL_MS = 60_000
const MAX_LIVE_CODES = 20

/** What the person allowed, and what the client has to show again to exchange the code. */
interface CodeRequest {
  clientId: string
  redirectUri: string
  challenge: string
  resource: string
  scope: string
  accountId: string
  parentTokenHash: string
}

export interface CodeRow {
  code_hash: string
  client_id: string
  redirect_uri: string
  /** The SHA-256 of the verifier in unpadded base64url. */
  challenge: string
  resource: string
  scope: string
  account_id: string
  /** The session in which the person decided. */
  parent_token_hash: string
  expires_at: number
  used_at: number | null
}

export type ResourceCodes = ReturnType<typeof createResourceCodes>

export function createResourceCodes(db: Database, now: () => number) {
  const deleteExpired = query(db, 'DELETE FROM oauth_resource_codes WHERE expires_at <= ?')
  const countUnspent = query<{ count: number }>(
    db,
    'SELECT count(*) AS count FROM oauth_resource_codes WHERE parent_token_hash = ? AND used_at IS NULL',
  )
  const save = query(
    db,
    `INSERT INTO oauth_resource_codes
       (code_hash, client_id, redirect_uri, challenge, resource, scope, account_id, parent_token_hash, expires_at)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)`,
  )
  const find = query<CodeRow>(db, 'SELECT * FROM oauth_resource_codes WHERE code_hash = ?')
  const spend = query(db, 'UPDATE oauth_resource_codes SET used_at = ? WHERE code_hash = ?')

  function issue({ clientId, redirectUri, challenge, resource, scope, accountId, parentTokenHash }: CodeRequest) {
    return immediate(db, () => {
      const at = now()
      deleteExpired.run(at)
      if (countUnspent.get(parentTokenHash)!.count >= MAX_LIVE_CODES) throw tooMany('too many outstanding codes')
      const code = randomToken()
      const expiresAt = at + RESOURCE_CODE_TTL_MS
      const binding = [clientId, redirectUri, challenge, resource, scope, accountId, parentTokenHash]
      save.run(sha256Hex(code), ...binding, expiresAt)
      return code
    })
  }

  return {
    issue,
    find: (codeHash: string) => find.get(codeHash),
    spend: (codeHash: string) => spend.run(now(), codeHash),
  }
}
