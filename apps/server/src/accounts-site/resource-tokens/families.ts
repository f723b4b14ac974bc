/**
 * What people have allowed: each exchanged code starts a family, which holds all tokens that come of it.
 *
 * A family lives for 30 days at most. Its refresh tokens are good for one use each. The spent ones are kept as long as
 * the family, even a revoked one, so that a second use is noticed.
 */
import type { Database } from '../../database/open-database.ts'
import { query } from '../../database/query.ts'
import { randomToken, sha256Hex } from '../../lib/tokens.ts'
import type { Issued } from '../../oauth/one-time-codes.ts'
import type { ResourceCode } from './resource-codes.ts'

const RESOURCE_ACCESS_TTL_SECONDS = 900
const ONE_DAY_MS = 24 * 60 * 60_000
const REFRESH_FAMILY_TTL_MS = 30 * ONE_DAY_MS
const REFRESH_IDLE_TTL_MS = 14 * ONE_DAY_MS

export interface Family {
  family_id: string
  client_id: string
  account_id: string
  resource: string
  /** The scopes that the person allowed, separated by spaces. A token may carry fewer. */
  scope: string
  expires_at: number
  revoked_at: number | null
}

interface RefreshToken {
  family_id: string
  expires_at: number
  used_at: number | null
}

interface AccessToken extends Family {
  token_scope: string
  token_issued_at: number
  token_expires_at: number
}

const FIND_ACCESS_TOKEN = `
  SELECT family.*, token.scope AS token_scope, token.issued_at AS token_issued_at, token.expires_at AS token_expires_at
  FROM oauth_resource_access_tokens AS token JOIN oauth_resource_families AS family USING (family_id)
  WHERE token_hash = ?`

export type Families = ReturnType<typeof createFamilies>

export function createFamilies(db: Database) {
  const find = query<Family>(db, 'SELECT * FROM oauth_resource_families WHERE family_id = ?')
  const findOfCode = query<Family>(db, 'SELECT * FROM oauth_resource_families WHERE code_hash = ?')
  const findOfAccount = query<Family>(db, 'SELECT * FROM oauth_resource_families WHERE account_id = ?')
  const findExpired = query<Family>(db, 'SELECT * FROM oauth_resource_families WHERE expires_at <= ? LIMIT 50')
  const save = query(
    db,
    `INSERT INTO oauth_resource_families
       (family_id, code_hash, client_id, account_id, resource, scope, created_at, expires_at)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
  )
  const markRevoked = query(
    db,
    'UPDATE oauth_resource_families SET revoked_at = ? WHERE family_id = ? AND revoked_at IS NULL',
  )
  const deleteFamily = query(db, 'DELETE FROM oauth_resource_families WHERE family_id = ?')

  const findAccessToken = query<AccessToken>(db, FIND_ACCESS_TOKEN)
  const saveAccessToken = query(
    db,
    `INSERT INTO oauth_resource_access_tokens (token_hash, family_id, scope, issued_at, expires_at)
     VALUES (?, ?, ?, ?, ?)`,
  )
  const deleteAccessTokens = query(db, 'DELETE FROM oauth_resource_access_tokens WHERE family_id = ?')

  const findRefreshToken = query<RefreshToken>(db, 'SELECT * FROM oauth_refresh_tokens WHERE token_hash = ?')
  const saveRefreshToken = query(
    db,
    'INSERT INTO oauth_refresh_tokens (token_hash, family_id, issued_at, expires_at) VALUES (?, ?, ?, ?)',
  )
  const spend = query(db, 'UPDATE oauth_refresh_tokens SET used_at = ? WHERE token_hash = ?')
  const deleteUnspentTokens = query(db, 'DELETE FROM oauth_refresh_tokens WHERE family_id = ? AND used_at IS NULL')
  const deleteRefreshTokens = query(db, 'DELETE FROM oauth_refresh_tokens WHERE family_id = ?')

  /** Starts the family of an exchanged code. */
  function start({ code_hash, client_id, account_id, resource, scope }: Issued<ResourceCode>, now: number): Family {
    const familyId = randomToken()
    save.run(familyId, code_hash, client_id, account_id, resource, scope, now, now + REFRESH_FAMILY_TTL_MS)
    return find.get(familyId)!
  }

  /** Issues an access token and returns the answer that hands it over. */
  function issueAccessToken({ family_id }: Family, scope: string, now: number) {
    const token = randomToken()
    saveAccessToken.run(sha256Hex(token), family_id, scope, now, now + RESOURCE_ACCESS_TTL_SECONDS * 1000)
    return { access_token: token, token_type: 'Bearer', expires_in: RESOURCE_ACCESS_TTL_SECONDS, scope }
  }

  function issueRefreshToken({ family_id, expires_at }: Family, now: number): string {
    const token = randomToken()
    saveRefreshToken.run(sha256Hex(token), family_id, now, Math.min(now + REFRESH_IDLE_TTL_MS, expires_at))
    return token
  }

  /** Ends every token of the family. */
  function revoke(familyId: string, now: number) {
    markRevoked.run(now, familyId)
    deleteAccessTokens.run(familyId)
    deleteUnspentTokens.run(familyId)
  }

  /** Deletes the family with all its tokens. A refresh token that stayed behind would never be deleted. */
  function remove(familyId: string) {
    deleteAccessTokens.run(familyId)
    deleteRefreshTokens.run(familyId)
    deleteFamily.run(familyId)
  }

  return {
    find: (familyId: string) => find.get(familyId),
    /** Returns one family, or none if the exchange failed. */
    ofCode: (codeHash: string) => findOfCode.all(codeHash),
    ofAccount: (accountId: string) => findOfAccount.all(accountId),
    /** Returns some of the expired families. */
    expired: (now: number) => findExpired.all(now),
    start,
    revoke,
    remove,
    findAccessToken: (tokenHash: string) => findAccessToken.get(tokenHash),
    issueAccessToken,
    findRefreshToken: (tokenHash: string) => findRefreshToken.get(tokenHash),
    issueRefreshToken,
    spendRefreshToken: (tokenHash: string, now: number) => spend.run(now, tokenHash),
  }
}
