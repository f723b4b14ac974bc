/**
 * The codes of the OpenID Connect provider and of the resource tokens.
 *
 * A code lives for a minute, and no longer than the session in which the person let the client in. The first attempt to
 * exchange it spends it, whether or not it succeeds.
 */
import { query } from '../../database/query.ts'
import { immediate } from '../../database/transaction.ts'
import { invalidRequest, OAuthError } from '../../oauth/oauth-error.ts'
import { createOneTimeCodes, type Issued } from '../../oauth/one-time-codes.ts'
import { isVerifier, isVerifierOf } from '../../oauth/pkce.ts'
import type { OAuthContext } from './oauth-context.ts'
import { tooMany } from './oauth-failures.ts'
import { isOpaque } from './parameters.ts'
import type { TokenParameters } from './resource-issuer-interface.ts'

/** What every code stands for. */
export interface SessionCode {
  client_id: string
  redirect_uri: string
  challenge: string
  /** Separated by spaces. */
  scope: string
  account_id: string
  parent_token_hash: string
}

/** What a client shows to exchange a code. */
interface CodeExchange {
  code: string
  redirectUri: string
  verifier: string
}

const COLUMNS = ['client_id', 'redirect_uri', 'challenge', 'scope', 'account_id', 'parent_token_hash'] as const
const CODE_TTL_MS = 60_000
/** How many unused codes a session may have. */
export const MAX_LIVE_CODES = 20

/** `table` holds these codes alone. `more` are the columns that only it has. */
export function createSessionCodes<Code extends SessionCode & Record<keyof Code, string | number | null>>(
  { accounts: { db, now }, sessionLive, accountUsable }: OAuthContext,
  table: string,
  more: readonly (keyof Code & string)[],
) {
  const columns = [...COLUMNS, ...more]
  const codes = createOneTimeCodes<Code>(db, now, { table, columns, lifetimeMs: CODE_TTL_MS })
  const deleteExpired = query(db, `DELETE FROM ${table} WHERE expires_at <= ?`)
  const countUnused = query<{ count: number }>(
    db,
    `SELECT count(*) AS count FROM ${table} WHERE parent_token_hash = ? AND used_at IS NULL`,
  )

  function issue(code: Code): string {
    return immediate(db, () => {
      deleteExpired.run(now())
      if (countUnused.get(code.parent_token_hash)!.count >= MAX_LIVE_CODES) throw tooMany('too many outstanding codes')
      return codes.issue(code)
    })
  }

  /** Returns what the code stands for. For a code that comes a second time, `endTokens` gets its hash. */
  function exchange(
    clientId: string,
    { code, redirectUri, verifier }: CodeExchange,
    endTokens: (codeHash: string) => void,
  ): Issued<Code> {
    const found = codes.redeem(code, endTokens)
    const isGood =
      found?.client_id === clientId &&
      found.redirect_uri === redirectUri &&
      isVerifierOf(verifier, found.challenge) &&
      sessionLive(found.parent_token_hash) &&
      accountUsable(found.account_id)
    // The same words whatever is wrong, so that a stranger can't find out which parts were right.
    const description = 'the code is invalid, expired, used or not bound to this request'
    if (!isGood) throw new OAuthError('invalid_grant', description)
    return found
  }

  return { issue, exchange }
}

export function readCodeExchange(asked: TokenParameters): CodeExchange {
  const { code, redirect_uri: redirectUri, code_verifier: verifier } = asked
  if (!isOpaque(code) || redirectUri === undefined || !isVerifier(verifier)) {
    throw invalidRequest('code, redirect_uri and code_verifier are required')
  }
  return { code, redirectUri, verifier }
}
