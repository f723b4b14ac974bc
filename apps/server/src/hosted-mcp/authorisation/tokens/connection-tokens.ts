/**
 * The tokens of connections. A refresh token is good for one use, and for others just after it: clients refresh once for
 * each call that they have under way, and again when an answer was lost. Spent tokens are kept until they expire, so that
 * a later use is noticed: then one of the two was made with a stolen token, and the whole connection ends.
 *
 * So a token can lead to several new ones, of which an honest client keeps one. Once one of them is used, all count as
 * spent. Else a thief who was quick could keep another one, and refresh it beside the client.
 */
import type { Database } from '../../../database/open-database.ts'
import { query } from '../../../database/query.ts'
import { HOSTED_MCP_TOKEN_PREFIX } from '../../../http/bearer.ts'
import { randomToken, sha256Hex } from '../../../lib/tokens.ts'

/** What a pair of tokens is for. */
export interface TokenBinding {
  client_id: string
  account_id: string
  credential_id: string
  /** The resource that takes the token. */
  audience: string
  /** The thumbprint of the key that the client has to prove with each request, or null when it needs none. */
  cnf_jkt: string | null
  /** Refresh tokens that come from the same consent, one after the other, are a chain. Without it, a new one begins. */
  chain?: string
}

interface TokenRow extends TokenBinding {
  expires_at: number
  rotated_at: number | null
}

const MINUTE_MS = 60_000
const ACCESS_TTL_MS = 15 * MINUTE_MS
const REFRESH_TTL_MS = 30 * 24 * 60 * MINUTE_MS
/** How long after its first use a refresh token can be used again with the same key. */
const REUSE_MS = 30_000

/** ?1 is the time, ?2 the token, and ?3 the key that the client has proved. Changes nothing for a token that was spent. */
const SPEND = `
  UPDATE remote_mcp_tokens SET rotated_at = ?1, rotated_jkt = ?3
  WHERE kind = 'refresh' AND rotated_at IS NULL
    AND chain = (SELECT chain FROM remote_mcp_tokens WHERE token_hash = ?2 AND rotated_at IS NULL)`

/** Takes the same as `SPEND`. */
const FIND_JUST_SPENT = `
  SELECT 1 FROM remote_mcp_tokens
  WHERE token_hash = ?2 AND revoked_at IS NULL AND rotated_at >= ?1 - ${REUSE_MS} AND rotated_jkt IS ?3`

/** `resourceUrl` is the address of this server's endpoint. */
export function createConnectionTokens(db: Database, now: () => number, resourceUrl: string) {
  // Tokens from before there was a choice are for the endpoint as it is now, and stay with that if its address changes.
  query(db, 'UPDATE remote_mcp_tokens SET audience = ? WHERE audience IS NULL').run(resourceUrl)

  const findOne = query<TokenRow>(
    db,
    `SELECT * FROM remote_mcp_tokens WHERE token_hash = ? AND kind = ? AND revoked_at IS NULL AND expires_at > ?`,
  )
  const save = query(
    db,
    `INSERT INTO remote_mcp_tokens
       (token_hash, kind, expires_at, chain, client_id, account_id, credential_id, audience, cnf_jkt)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)`,
  )
  const spend = query(db, SPEND)
  const findJustSpent = query(db, FIND_JUST_SPENT)
  const findRevoked = query(
    db,
    'SELECT 1 FROM remote_mcp_tokens WHERE account_id = ? AND credential_id = ? AND revoked_at IS NOT NULL LIMIT 1',
  )
  const endConnection = query(
    db,
    'UPDATE remote_mcp_tokens SET revoked_at = ? WHERE account_id = ? AND credential_id = ? AND revoked_at IS NULL',
  )

  /** Returns the answer that hands a new pair to the client. */
  function issue({ client_id, account_id, credential_id, audience, cnf_jkt, chain = randomToken() }: TokenBinding) {
    const access = HOSTED_MCP_TOKEN_PREFIX + randomToken()
    const refresh = `otr_oauth_${randomToken()}`
    const binding = [client_id, account_id, credential_id, audience, cnf_jkt]
    save.run(sha256Hex(access), 'access', now() + ACCESS_TTL_MS, null, ...binding)
    save.run(sha256Hex(refresh), 'refresh', now() + REFRESH_TTL_MS, chain, ...binding)
    return {
      access_token: access,
      token_type: cnf_jkt ? 'DPoP' : 'Bearer',
      expires_in: ACCESS_TTL_MS / 1000,
      refresh_token: refresh,
      scope: 'mcp',
    }
  }

  /**
   * Returns false when the token was spent before, and this is no second use by the same client. Runs in the caller's
   * transaction.
   */
  function spendRefresh(token: string, jkt: string | null): boolean {
    const use = [now(), sha256Hex(token), jkt]
    spend.run(...use)
    return findJustSpent.get(...use) !== undefined
  }

  return {
    issue,
    findAccess: (token: string) => findOne.get(sha256Hex(token), 'access', now()),
    /** Also finds a token that was spent. */
    findRefresh: (token: string) => findOne.get(sha256Hex(token), 'refresh', now()),
    spendRefresh,
    /** Whether the connection was ended because of a stolen token. */
    hasEnded: (accountId: string, credentialId: string) => findRevoked.get(accountId, credentialId) !== undefined,
    endConnection: (accountId: string, credentialId: string) => endConnection.run(now(), accountId, credentialId),
  }
}

export type ConnectionTokens = ReturnType<typeof createConnectionTokens>
