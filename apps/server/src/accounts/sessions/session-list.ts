/*
 * Describes the current session, lists an account's live sessions and ends one that the caller
 * picks. Callers pass a session that is already authenticated, and its account id limits each
 * query, so nobody reaches another account's sessions. Rows are picked by their public id, and the
 * token's digest stays on the server: `revoke` looks it up and hands it to `sessions.end`.
 */
import type { SessionMethod } from '@orvane-tavra/web-core/records'
import { query } from '../../database/query.ts'
import { AuthError } from '../../http/auth-error.ts'
import type { AccountSession } from '../../http/callers.ts'
import { isPlainObject, ValidationError } from '../../validate/checks.ts'
import type { AccountContext } from '../account-context.ts'
import { UNKNOWN_DEVICE } from './device-label.ts'

interface ListedRow {
  session_id: string
  device_label: string | null
  method: SessionMethod
  created_at: number
  last_used_at: number
  current: 0 | 1
}

/**
 * The parameters are the caller's token digest, the account and the time, in this order. `current`
 * is 1 for the caller's own row and 0 for others, so sorting it downwards puts that row on top.
 */
const LIVE_SESSIONS = `
  SELECT session_id, device_label, method, created_at, last_used_at, token_hash = ? AS current
  FROM account_sessions WHERE account_id = ? AND revoked_at IS NULL AND expires_at > ?
  ORDER BY current DESC, last_used_at DESC, created_at DESC`

const SESSION_ID = /^[A-Za-z0-9_-]{32,96}$/

/** What people see of their sessions: the one they use, and the list in which they can end each of them. */
export function createSessionList({ db, now, limits, accounts, rateLimits, sessions }: AccountContext) {
  const findLive = query<ListedRow>(db, LIVE_SESSIONS)
  const findByPublicId = query<{ token_hash: string }>(
    db,
    'SELECT token_hash FROM account_sessions WHERE session_id = ? AND account_id = ?',
  )

  // An account may be gone although its session was read before, and then the caller is refused
  // like one without a session.
  function describe({ accountId, method, fresh }: AccountSession) {
    const account = accounts.byId(accountId)
    if (!account) throw new AuthError()
    return {
      accountId,
      email: account.email,
      method,
      recoveryKeyRegistered: account.recovery_record !== null,
      vaultInitialized: account.vault_initialized === 1,
      fresh,
    }
  }

  function list({ accountId, tokenHash }: AccountSession) {
    // Counted before the query and by account, so all sessions of one account share the limit.
    rateLimits.hit(`sessions:list:account:${accountId}`, limits.sessionListPerAccount)
    const rows = findLive.all(tokenHash, accountId, now())
    return {
      sessions: rows.map((row) => ({
        id: row.session_id,
        label: row.device_label ?? UNKNOWN_DEVICE,
        method: row.method,
        createdAt: new Date(row.created_at).toISOString(),
        lastUsedAt: new Date(row.last_used_at).toISOString(),
        current: row.current === 1,
      })),
    }
  }

  function revoke({ accountId }: AccountSession, body: unknown) {
    // Comes before the body is checked, so malformed requests count towards the limit too.
    rateLimits.hit(`sessions:revoke:account:${accountId}`, limits.sessionRevokePerAccount)
    const named = findByPublicId.get(publicIdOf(body), accountId)
    // An id of another account gets the same answer as one that doesn't exist, which keeps it from
    // showing that such a session exists.
    if (!named) throw new AuthError('session not found', 404, 'not_found')
    return sessions.end({ accountId, tokenHash: named.token_hash })
  }

  return { describe, list, revoke }
}

function publicIdOf(body: unknown): string {
  // A body with a second member is refused rather than read in part: `{ id, all: true }` must not
  // end one session while the caller expects more.
  const isExact = isPlainObject(body) && Object.keys(body).length === 1
  if (!isExact || typeof body.id !== 'string' || !SESSION_ID.test(body.id)) {
    throw new ValidationError('invalid session id')
  }
  return body.id
}
