/**
 * People's sessions.
 *
 * A session lives for 30 days and is never renewed. The client gets its token once, and the server stores only the
 * digest. Lists and revocations name a session by a second random id. Whatever depends on a session ends in the same
 * transaction.
 */
import type { Done, IssuedSession, SessionMethod } from '@orvane-tavra/web-core/records'
import type { Database } from '../../database/open-database.ts'
import { query } from '../../database/query.ts'
import { joinOrBegin } from '../../database/transaction.ts'
import { AuthError } from '../../http/auth-error.ts'
import { hasReservedPrefix } from '../../http/bearer.ts'
import type { AccountSession } from '../../http/callers.ts'
import { randomToken, sha256Hex } from '../../lib/tokens.ts'
import { ValidationError } from '../../validate/checks.ts'
import { type AccountSteps, runSteps } from '../account-steps.ts'
import type { AccountLimits } from '../limits.ts'
import { UNKNOWN_DEVICE } from './device-label.ts'
import { createSessionLimit } from './session-limit.ts'

/** What other services may know of a session on which something of theirs depends. */
export interface KnownSession {
  accountId: string
  method: SessionMethod
  expiresAt: number
  revoked: boolean
}

interface SessionRow {
  token_hash: string
  account_id: string
  method: SessionMethod
  created_at: number
  expires_at: number
  last_used_at: number
  revoked_at: number | null
  established_at: number | null
}

/** The time of last use is written at most this often. */
const LAST_USE_MS = 60_000
const PRINTABLE_LABEL = /^[ -~]{1,96}$/

export type Sessions = ReturnType<typeof createSessions>

export function createSessions(db: Database, now: () => number, limits: AccountLimits, steps: AccountSteps) {
  const findSession = query<SessionRow>(db, 'SELECT * FROM account_sessions WHERE token_hash = ?')
  const save = query(
    db,
    `INSERT INTO account_sessions
       (token_hash, session_id, account_id, method, device_label, created_at, last_used_at, expires_at)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
  )
  const makeRoomForSession = createSessionLimit(db)
  const touch = query(db, 'UPDATE account_sessions SET last_used_at = ? WHERE token_hash = ?')
  const markEstablished = query(
    db,
    'UPDATE account_sessions SET established_at = ? WHERE token_hash = ? AND established_at IS NULL',
  )
  const revoke = query(db, 'UPDATE account_sessions SET revoked_at = ? WHERE token_hash = ?')
  const revokeOthers = query(
    db,
    'UPDATE account_sessions SET revoked_at = ? WHERE account_id = ? AND token_hash <> ? AND revoked_at IS NULL',
  )
  const revokeAll = query(db, 'UPDATE account_sessions SET revoked_at = ? WHERE account_id = ? AND revoked_at IS NULL')

  function issue(accountId: string, method: SessionMethod, deviceLabel = UNKNOWN_DEVICE): IssuedSession {
    if (steps.isBeingDeleted(db, accountId)) {
      throw new AuthError('this account is being deleted', 403, 'account_deleting')
    }
    const sessionToken = newSessionToken()
    const at = now()
    const expiresAt = at + limits.sessionTtlMs
    const label = deviceLabel || UNKNOWN_DEVICE
    joinOrBegin(db, () => {
      if (makeRoomForSession(accountId)) runSteps(steps.sessionEnd, db, accountId, at)
      save.run(sha256Hex(sessionToken), randomToken(), accountId, method, label, at, at, expiresAt)
    })
    return { sessionToken, accountId, expiresAt: new Date(expiresAt).toISOString() }
  }

  /** Issues a session whose token nobody gets. What a native client is given ends with this session. */
  function issueForDevice(accountId: string, { method, label }: { method: unknown; label: unknown }) {
    if (method !== 'cli' || typeof label !== 'string' || !PRINTABLE_LABEL.test(label)) {
      throw new ValidationError('invalid device session')
    }
    return joinOrBegin(db, () => {
      const { sessionToken, expiresAt } = issue(accountId, method, label)
      return { tokenHash: sha256Hex(sessionToken), accountId, method, label, expiresAt: Date.parse(expiresAt) }
    })
  }

  function authenticate(bearer: unknown): AccountSession {
    const session = liveSession(bearer)
    const at = now()
    if (at - session.last_used_at > LAST_USE_MS) noteUse(session, at)
    return {
      tokenHash: session.token_hash,
      accountId: session.account_id,
      method: session.method,
      createdAt: session.created_at,
      // A session that began in the future was issued while the clock was wrong, so it is not fresh.
      fresh: Math.abs(at - session.created_at) <= limits.freshSessionMs,
    }
  }

  function noteUse({ token_hash }: SessionRow, at: number) {
    const isInTransaction = db.isTransaction
    try {
      touch.run(at, token_hash)
    } catch (error) {
      // With a full disk people can still read what they have. A surrounding transaction has to fail, though.
      if (isInTransaction) throw error
    }
  }

  /** Records that a session issued moments ago has become a cookie. Every session can do so once. */
  function establish(bearer: unknown, maxAgeMs: number) {
    const session = liveSession(bearer)
    const at = now()
    const established = () => new AuthError('this session is already established', 409, 'already_established')
    if (session.established_at !== null) throw established()
    if (at - session.created_at > maxAgeMs) throw new AuthError('sign in again', 403, 'stale_session')
    if (markEstablished.run(at, session.token_hash).changes === 0) throw established()
    return { tokenHash: session.token_hash, accountId: session.account_id, expiresAt: session.expires_at }
  }

  /** The session with this digest, whether or not it is still live. */
  function find(tokenHash: string): KnownSession | undefined {
    const row = findSession.get(tokenHash)
    if (!row) return undefined
    const { account_id: accountId, method, expires_at: expiresAt, revoked_at } = row
    return { accountId, method, expiresAt, revoked: revoked_at !== null }
  }

  function liveSession(bearer: unknown): SessionRow {
    const canBeToken = typeof bearer === 'string' && bearer.length >= 32 && bearer.length <= 128
    const session = canBeToken ? findSession.get(sha256Hex(bearer)) : undefined
    if (!session || session.revoked_at !== null || session.expires_at <= now()) throw new AuthError()
    return session
  }

  /** Ends sessions of an account, and whatever depends on them. */
  function endSessions(accountId: string, revokeSome: (at: number) => void): Done {
    joinOrBegin(db, () => {
      const at = now()
      revokeSome(at)
      runSteps(steps.sessionEnd, db, accountId, at)
    })
    return { ok: true }
  }

  const end = ({ accountId, tokenHash }: Pick<AccountSession, 'accountId' | 'tokenHash'>) =>
    endSessions(accountId, (at) => revoke.run(at, tokenHash))
  const endOthers = ({ accountId, tokenHash }: AccountSession) =>
    endSessions(accountId, (at) => revokeOthers.run(at, accountId, tokenHash))
  /** Signs the account out everywhere, and ends the access that the person had given to other applications. */
  function endAll({ accountId }: Pick<AccountSession, 'accountId'>) {
    return endSessions(accountId, (at) => {
      revokeAll.run(at, accountId)
      runSteps(steps.accessEnd, db, accountId, at)
    })
  }

  return { issue, issueForDevice, authenticate, establish, find, end, endOthers, endAll }
}

function newSessionToken(): string {
  let token = randomToken()
  while (hasReservedPrefix(token)) token = randomToken()
  return token
}
