/**
 * Requests that want the person to sign in again, although they are signed in.
 *
 * The browser goes to the sign-in page with a marker and comes back with it. The marker is good for one return of the
 * same request within ten minutes. So nobody is asked to sign in over and over, and the new sign-in counts for no other
 * request.
 */
import type { Database } from '../../database/open-database.ts'
import { query } from '../../database/query.ts'
import { randomToken, sha256Hex } from '../../lib/tokens.ts'
import { tooMany } from '../openid-and-resources/oauth-failures.ts'
import { isOpaque, type Parameters } from '../openid-and-resources/parameters.ts'
import { MAX_LIVE_CODES } from '../openid-and-resources/session-codes.ts'

const REAUTH_TTL_MS = 10 * 60_000
/** The parameters that have to come back unchanged. */
const REAUTH_BOUND = [
  'client_id',
  'redirect_uri',
  'state',
  'nonce',
  'code_challenge',
  'code_challenge_method',
  'scope',
  'max_age',
  'prompt',
] as const

export type BoundParameters = Parameters<(typeof REAUTH_BOUND)[number]>

interface MarkerRow {
  client_id: string
  binding: string
  /** The session that the person had before signing in again. */
  parent_token_hash: string
  requested_at: number
}

export type Reauthentications = ReturnType<typeof createReauthentications>

export function createReauthentications(db: Database, now: () => number) {
  const deleteOwnExpired = query(db, 'DELETE FROM oidc_reauth_markers WHERE parent_token_hash = ? AND expires_at <= ?')
  const deleteOtherExpired = query(
    db,
    `DELETE FROM oidc_reauth_markers WHERE id_hash IN (
       SELECT id_hash FROM oidc_reauth_markers WHERE expires_at <= ? LIMIT 100)`,
  )
  const countOf = query<{ count: number }>(
    db,
    'SELECT count(*) AS count FROM oidc_reauth_markers WHERE parent_token_hash = ?',
  )
  const save = query(
    db,
    `INSERT INTO oidc_reauth_markers (id_hash, client_id, binding, parent_token_hash, requested_at, expires_at)
     VALUES (?, ?, ?, ?, ?, ?)`,
  )
  const take = query<MarkerRow>(db, 'DELETE FROM oidc_reauth_markers WHERE id_hash = ? AND expires_at > ? RETURNING *')

  /** Returns a marker for a request that wants a newer sign-in than this session's. */
  function begin(request: BoundParameters, parentTokenHash: string): string {
    const at = now()
    deleteOwnExpired.run(parentTokenHash, at)
    deleteOtherExpired.run(at)
    if (countOf.get(parentTokenHash)!.count >= MAX_LIVE_CODES) throw tooMany('too many pending re-authentications')
    const marker = randomToken()
    save.run(sha256Hex(marker), request.client_id!, bindingOf(request), parentTokenHash, at, at + REAUTH_TTL_MS)
    return marker
  }

  /** Spends the marker and returns its row, or undefined when it has expired or was made for another request. */
  function finish(marker: string, request: BoundParameters): MarkerRow | undefined {
    const row = isOpaque(marker) ? take.get(sha256Hex(marker), now()) : undefined
    const isOwn = row?.client_id === request.client_id && row?.binding === bindingOf(request)
    return isOwn ? row : undefined
  }

  return { begin, finish }
}

function bindingOf(request: BoundParameters): string {
  return sha256Hex(JSON.stringify(REAUTH_BOUND.map((name) => request[name] ?? null)))
}
