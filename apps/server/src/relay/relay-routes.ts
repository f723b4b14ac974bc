/**
 * The routes through a relay to an owner's computer.
 *
 * An agent elsewhere reaches that computer through a relay, which keeps no data of its own. The computer makes a route
 * here and shows the relay its token, and the relay asks whether the token is good. The token is handed out once; only
 * its digest is stored. An expired route counts nowhere any more, and the sweep deletes its row.
 */
import { randomBytes } from 'node:crypto'
import type { RelayRoute } from '@orvane-tavra/web-core/records'
import type { Database } from '../database/open-database.ts'
import { query } from '../database/query.ts'
import { immediate } from '../database/transaction.ts'
import { AuthError } from '../http/auth-error.ts'
import type { AccountSession } from '../http/callers.ts'
import { createMinuteCounts } from '../lib/minute-counts.ts'
import { randomToken, sha256Hex } from '../lib/tokens.ts'
import { isPlainObject, isPositiveSafeInteger, ValidationError } from '../validate/checks.ts'

const MAX_ROUTE_LIFETIME_MS = 30 * 24 * 60 * 60_000
const DEFAULT_MAX_ACTIVE_ROUTES = 10
const DEFAULT_CREATES_PER_MINUTE = 20
/** Bounds how long one sweep keeps others from the database. */
const CLEANUP_BATCH = 500

const NEW_ROUTE_FIELDS = ['version', 'expiresAt', 'installId']
const TOKEN_HASH = /^[0-9a-f]{64}$/
const INSTALL_ID = /^[A-Za-z0-9_-]{1,64}$/
const ISO_UTC = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(\.\d{1,3})?Z$/
const INSTALL_ID_FORM = '1 to 64 characters of letters, digits, _ or -'

interface RelayRoutesOptions {
  db: Database
  /** Milliseconds. */
  now?: () => number
  /** How many routes an account can have. Expired ones don't count. */
  maxActiveRoutes?: number
  /** How many routes an account can make in a minute. */
  createsPerMinute?: number
}

type Owner = Pick<AccountSession, 'accountId'>

export class RelayRoutes {
  readonly #db
  readonly #now
  readonly #maxActiveRoutes
  readonly #createsPerMinute
  readonly #creations
  readonly #countActive
  readonly #insert
  readonly #deleteOne
  readonly #deleteInstall
  readonly #deleteExpired
  readonly #findByToken
  readonly #findOwn

  constructor({
    db,
    now = Date.now,
    maxActiveRoutes = DEFAULT_MAX_ACTIVE_ROUTES,
    createsPerMinute = DEFAULT_CREATES_PER_MINUTE,
  }: RelayRoutesOptions) {
    if (!isPositiveSafeInteger(maxActiveRoutes) || !isPositiveSafeInteger(createsPerMinute)) {
      throw new TypeError('relay route limits must be positive integers')
    }
    this.#db = db
    this.#now = now
    this.#maxActiveRoutes = maxActiveRoutes
    this.#createsPerMinute = createsPerMinute
    this.#creations = createMinuteCounts(now)
    this.#countActive = query<{ count: number }>(
      db,
      'SELECT count(*) AS count FROM relay_routes WHERE account_id = ? AND expires_at > ?',
    )
    this.#insert = query(
      db,
      `INSERT INTO relay_routes (route_id, token_hash, account_id, created_at, expires_at, install_id)
       VALUES (?, ?, ?, ?, ?, ?)`,
    )
    this.#deleteOne = query(db, 'DELETE FROM relay_routes WHERE route_id = ? AND account_id = ?')
    this.#deleteInstall = query(db, 'DELETE FROM relay_routes WHERE account_id = ? AND install_id = ?')
    this.#deleteExpired = query(
      db,
      'DELETE FROM relay_routes WHERE rowid IN (SELECT rowid FROM relay_routes WHERE expires_at <= ? LIMIT ?)',
    )
    this.#findByToken = query<{ route_id: string; expires_at: number }>(
      db,
      'SELECT route_id, expires_at FROM relay_routes WHERE token_hash = ? AND expires_at > ?',
    )
    this.#findOwn = query<{ expires_at: number }>(
      db,
      'SELECT expires_at FROM relay_routes WHERE route_id = ? AND account_id = ?',
    )
  }

  /** `body` is what the owner's computer sent. The route may end earlier than it asks. */
  create({ accountId }: Owner, body: unknown): RelayRoute {
    const { askedExpiry, installId } = newRoute(body)
    const now = this.#now()
    if (askedExpiry <= now) throw new ValidationError('expiresAt must be in the future')
    this.#countCreation(accountId)

    const expiresAt = Math.min(askedExpiry, now + MAX_ROUTE_LIFETIME_MS)
    const routeId = randomBytes(16).toString('hex')
    const token = randomToken()
    // The relay makes the same digest of the token that it is shown.
    const tokenHash = sha256Hex(token)
    immediate(this.#db, () => {
      if (this.#countActive.get(accountId, now)!.count >= this.#maxActiveRoutes) {
        throw new AuthError('too many active relay routes, remove one first', 429, 'too_many_routes')
      }
      this.#insert.run(routeId, tokenHash, accountId, now, expiresAt, installId)
    })
    return { routeId, token, expiresAt: new Date(expiresAt).toISOString() }
  }

  /** Another account's route looks exactly like one that isn't there. */
  delete({ accountId }: Owner, routeId: string): { deleted: true } {
    const { changes } = this.#deleteOne.run(routeId, accountId)
    if (changes === 0) throw new AuthError('route not found', 404, 'not_found')
    return { deleted: true }
  }

  /** Deletes what one install of the desktop app has left, such as after a crash. Returns how many routes that were. */
  deleteInstall({ accountId }: Owner, parameters: URLSearchParams): { deleted: number } {
    const installId = parameters.get('installId')
    if (parameters.size !== 1 || !isInstallId(installId)) {
      throw new ValidationError(`installId is required: ${INSTALL_ID_FORM}`)
    }
    return { deleted: this.#deleteInstall.run(accountId, installId).changes }
  }

  /** Returns how many rows it deleted. */
  cleanupExpired(limit = CLEANUP_BATCH): number {
    return this.#deleteExpired.run(this.#now(), limit).changes
  }

  /** What a relay may know about a token: which route it is for, and never whose. */
  verify(tokenHash: unknown) {
    if (typeof tokenHash !== 'string' || !TOKEN_HASH.test(tokenHash)) {
      throw new ValidationError('tokenHash must be 64 hex characters')
    }
    const route = this.#findByToken.get(tokenHash, this.#now())
    if (!route) return { routeId: null, valid: false, expiresAt: null }
    return { routeId: route.route_id, valid: true, expiresAt: new Date(route.expires_at).toISOString() }
  }

  /** For the owner's agents, who may ask how a route stands. */
  lookup(accountId: string, routeId: string): { accountId: string; expiresAt: number } | null {
    const route = this.#findOwn.get(routeId, accountId)
    return route ? { accountId, expiresAt: route.expires_at } : null
  }

  /** Creations that are refused later, since there are too many routes, count too. */
  #countCreation(accountId: string) {
    if (this.#creations.of(accountId) >= this.#createsPerMinute) {
      throw new AuthError('too many relay routes created, try again shortly', 429, 'rate_limited')
    }
    this.#creations.add(accountId)
  }
}

/** Deletes every route of an account, whether it has expired or not. */
export function deleteRelayRoutes(db: Database, accountId: string) {
  query(db, 'DELETE FROM relay_routes WHERE account_id = ?').run(accountId)
}

function newRoute(body: unknown): { askedExpiry: number; installId: string | null } {
  const isKnown = isPlainObject(body) && Object.keys(body).every((name) => NEW_ROUTE_FIELDS.includes(name))
  const askedExpiry = isKnown && body.version === 1 ? isoUtcTime(body.expiresAt) : Number.NaN
  if (!isKnown || Number.isNaN(askedExpiry)) {
    throw new ValidationError('relay route needs version 1 and an ISO UTC expiresAt')
  }
  const { installId } = body
  if (installId !== undefined && !isInstallId(installId)) {
    throw new ValidationError(`installId must be ${INSTALL_ID_FORM}`)
  }
  return { askedExpiry, installId: installId ?? null }
}

function isoUtcTime(value: unknown): number {
  return typeof value === 'string' && ISO_UTC.test(value) ? Date.parse(value) : Number.NaN
}

function isInstallId(value: unknown): value is string {
  return typeof value === 'string' && INSTALL_ID.test(value)
}
