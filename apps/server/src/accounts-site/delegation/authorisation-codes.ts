/**
 * Codes that a client exchanges for a handle.
 *
 * A code lives for a minute and is good for one exchange by its own client, with the redirect URI, the nonce and the
 * PKCE verifier of the request that asked for it. The refusal doesn't say which of them was wrong.
 */
import type { Database } from '../../database/open-database.ts'
import { query } from '../../database/query.ts'
import { immediate } from '../../database/transaction.ts'
import { randomToken, sameText, sha256Hex } from '../../lib/tokens.ts'
import { AuthorityError } from '../common/authority-error.ts'
import { readScopes } from './stored-scopes.ts'

const CODE_TTL_MS = 60_000
const MAX_OUTSTANDING_CODES = 10

/** What the client binds a code to when it asks for one, and must show again to exchange it. */
export interface CodeBinding {
  clientId: string
  redirectUri: string
  nonce: string
  /** The SHA-256 of the verifier in unpadded base64url. */
  challenge: string
}

/** What a code was issued for. */
export interface CodeGrant {
  parentTokenHash: string
  accountId: string
  generation: number
  scopes: string[]
}

interface CodeRow {
  client_id: string
  account_id: string
  redirect_uri: string
  parent_token_hash: string
  generation: number
  nonce: string
  challenge: string
  scope: string
}

export function createAuthorisationCodes(db: Database, now: () => number) {
  const deleteDead = query(db, 'DELETE FROM v1_codes WHERE expires_at <= ? OR consumed_at IS NOT NULL')
  const countOf = query<{ count: number }>(db, 'SELECT count(*) AS count FROM v1_codes WHERE parent_token_hash = ?')
  const save = query(
    db,
    `INSERT INTO v1_codes (code_hash, client_id, account_id, redirect_uri, parent_token_hash, generation, nonce,
       challenge, expires_at, scope)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
  )
  const findLive = query<CodeRow>(
    db,
    'SELECT * FROM v1_codes WHERE code_hash = ? AND consumed_at IS NULL AND expires_at > ?',
  )
  const consume = query(db, 'UPDATE v1_codes SET consumed_at = ? WHERE code_hash = ?')

  function issue({ clientId, redirectUri, nonce, challenge }: CodeBinding, grant: CodeGrant): string {
    const { parentTokenHash, accountId, generation, scopes } = grant
    return immediate(db, () => {
      const at = now()
      deleteDead.run(at)
      if (countOf.get(parentTokenHash)!.count >= MAX_OUTSTANDING_CODES) throw new AuthorityError('rate_limited')
      const code = randomToken()
      save.run(
        sha256Hex(code),
        clientId,
        accountId,
        redirectUri,
        parentTokenHash,
        generation,
        nonce,
        challenge,
        at + CODE_TTL_MS,
        JSON.stringify(scopes),
      )
      return code
    })
  }

  /** Spends the code and returns what it was issued for. The caller must commit that, even if it then refuses. */
  function take(code: string, { clientId, redirectUri, nonce, challenge }: CodeBinding): CodeGrant {
    const codeHash = sha256Hex(code)
    const row = findLive.get(codeHash, now())
    const scopes = row && readScopes(row.scope)
    const isBound =
      row?.client_id === clientId &&
      sameText(redirectUri, row.redirect_uri) &&
      sameText(nonce, row.nonce) &&
      sameText(challenge, row.challenge)
    if (!isBound || !scopes) throw new AuthorityError('invalid_grant')

    consume.run(now(), codeHash)
    const { parent_token_hash: parentTokenHash, account_id: accountId, generation } = row
    return { parentTokenHash, accountId, generation, scopes }
  }

  return { issue, take }
}
