/** Codes that stand for an owner's consent until the client exchanges them for tokens. */
import type { Database } from '../../../database/open-database.ts'
import { query } from '../../../database/query.ts'
import { randomToken, sha256Hex } from '../../../lib/tokens.ts'

/** What the owner allowed, and what the client has to show again to exchange the code. */
export interface Consent {
  client_id: string
  /** Exactly as the client asked for it. */
  redirect_uri: string
  /** The SHA-256 of the client's secret (RFC 7636). */
  code_challenge: string
  account_id: string
  credential_id: string
  /** Null only in rows from before there was a choice. */
  resource: string | null
}

const CODE_TTL_MS = 5 * 60_000

/** A code that was overtaken by a stolen token must not begin the connection anew. */
const SPEND = `
  UPDATE remote_mcp_codes AS code SET used_at = ?1
  WHERE code_hash = ?2 AND used_at IS NULL AND NOT EXISTS (
    SELECT 1 FROM remote_mcp_tokens AS token
    WHERE token.account_id = code.account_id AND token.credential_id = code.credential_id
      AND token.revoked_at IS NOT NULL)`

export function createConsentCodes(db: Database, now: () => number) {
  const save = query(
    db,
    `INSERT INTO remote_mcp_codes
       (code_hash, client_id, redirect_uri, code_challenge, account_id, credential_id, expires_at, resource)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
  )
  const findUnused = query<Consent>(
    db,
    'SELECT * FROM remote_mcp_codes WHERE code_hash = ? AND used_at IS NULL AND expires_at > ?',
  )
  const spend = query(db, SPEND)
  const endConnection = query(
    db,
    'UPDATE remote_mcp_codes SET used_at = ? WHERE account_id = ? AND credential_id = ? AND used_at IS NULL',
  )

  function issue(consent: Consent): string {
    const code = `otc_code_${randomToken()}`
    const { client_id, redirect_uri, code_challenge, account_id, credential_id, resource } = consent
    const binding = [client_id, redirect_uri, code_challenge, account_id, credential_id]
    save.run(sha256Hex(code), ...binding, now() + CODE_TTL_MS, resource)
    return code
  }

  return {
    issue,
    find: (code: string) => findUnused.get(sha256Hex(code), now()),
    /** Returns false when the code was used before, or when the tokens of its connection were revoked. */
    spend: (code: string) => spend.run(now(), sha256Hex(code)).changes === 1,
    endConnection: (accountId: string, credentialId: string) => endConnection.run(now(), accountId, credentialId),
  }
}

export type ConsentCodes = ReturnType<typeof createConsentCodes>
