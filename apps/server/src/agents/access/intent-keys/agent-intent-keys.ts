/**
 * The keys with which agents sign what they want to use, and the switch by which an owner accepts only signed uses.
 *
 * The first key of an install works at once: the owner has vouched for the install by issuing its credential. Every
 * later one waits until the owner approves it, and then it takes the place of the key before. Whoever steals a
 * credential can therefore not replace the key unseen.
 */
import { countGrowth } from '../../../database/daily-growth.ts'
import type { Database } from '../../../database/open-database.ts'
import { query } from '../../../database/query.ts'
import { joinOrBegin } from '../../../database/transaction.ts'
import { exactObject } from '../../../http/bodies.ts'
import type { AccountSession, AgentPrincipal } from '../../../http/callers.ts'
import { requireFresh } from '../../../http/fresh.ts'
import { assertOneOf, ValidationError } from '../../../validate/checks.ts'
import { assertMayStoreMore } from '../growth-refusal.ts'
import { assertIntentPublicKey, type IntentPublicKey, intentKeyId, intentPublicKey } from './intent-public-key.ts'
import { accountSignedOnly } from './signed-only.ts'

type IntentKeyStatus = 'active' | 'pending' | 'retired' | 'denied'

/** What the owner sees of a key. */
interface IntentKeyRecord {
  kid: string
  agentId: string
  agentUid: string
  status: IntentKeyStatus
  createdAt: string
  /** Null while the key waits for the owner. */
  decidedAt: string | null
}

export class IntentKeyError extends Error {
  override name = 'IntentKeyError'
  readonly code: keyof typeof STATUSES
  readonly status: number
  constructor(code: keyof typeof STATUSES) {
    super(code)
    this.code = code
    this.status = STATUSES[code]
  }
}

const STATUSES = { key_reused: 409, not_found: 404, rate_limited: 429 } as const

/** An agent needs one key. Each that it registers stays in the owner's list. */
const MAX_KEYS_PER_DAY = 20
const DAY_MS = 24 * 60 * 60_000
/** What a key takes on the disk. */
const KEY_BYTES = 600

type Owner = Pick<AccountSession, 'accountId' | 'fresh'>

interface KeyRow {
  kid: string
  agent_uid: string
  agent_id: string
  status: IntentKeyStatus
  created_at: number
  decided_at: number | null
}

const INSERT = `
  INSERT INTO tavra_agent_intent_keys (account_id, kid, agent_uid, agent_id, x, status, created_at, decided_at)
  VALUES (?, ?, ?, ?, ?, ?, ?, ?)`

const SAVE_SIGNED_ONLY = `
  INSERT INTO tavra_use_intent_settings (account_id, signed_only) VALUES (?, ?)
  ON CONFLICT (account_id) DO UPDATE SET signed_only = excluded.signed_only`

export class AgentIntentKeys {
  readonly #db
  readonly #now
  readonly #find
  readonly #findAll
  readonly #findListed
  readonly #findActive
  readonly #countRecent
  readonly #insert
  readonly #decide
  readonly #decideCurrent
  readonly #saveSignedOnly

  constructor(db: Database, now: () => number = Date.now) {
    this.#db = db
    this.#now = now
    this.#find = query<Pick<KeyRow, 'agent_uid' | 'status'>>(
      db,
      'SELECT agent_uid, status FROM tavra_agent_intent_keys WHERE account_id = ? AND kid = ?',
    )
    this.#findAll = query<{ kid: string }>(
      db,
      'SELECT kid FROM tavra_agent_intent_keys WHERE account_id = ? ORDER BY created_at, kid',
    )
    this.#findListed = query<KeyRow>(
      db,
      `SELECT kid, agent_uid, agent_id, status, created_at, decided_at FROM tavra_agent_intent_keys
       WHERE account_id = ? AND kid = ?`,
    )
    this.#findActive = query<{ x: string }>(
      db,
      "SELECT x FROM tavra_agent_intent_keys WHERE account_id = ? AND agent_uid = ? AND status = 'active'",
    )
    // Keys that lie a day ahead were registered while the clock was wrong.
    this.#countRecent = query<{ count: number }>(
      db,
      `SELECT count(*) AS count FROM tavra_agent_intent_keys
       WHERE account_id = ? AND agent_uid = ? AND created_at > ? AND created_at < ?`,
    )
    this.#insert = query(db, INSERT)
    this.#decide = query(
      db,
      'UPDATE tavra_agent_intent_keys SET status = ?, decided_at = ? WHERE account_id = ? AND kid = ?',
    )
    this.#decideCurrent = query(
      db,
      'UPDATE tavra_agent_intent_keys SET status = ?, decided_at = ? WHERE account_id = ? AND agent_uid = ? AND status = ?',
    )
    this.#saveSignedOnly = query(db, SAVE_SIGNED_ONLY)
  }

  /** Registers a key for the install that calls. `body` is what the agent sent. */
  register({ userId, agentUid, agentId }: AgentPrincipal, body: unknown) {
    const { version, publicKeyJwk } = exactObject(body, ['version', 'publicKeyJwk'], 'invalid key registration')
    if (version !== 2) throw new ValidationError('invalid key registration')
    assertIntentPublicKey(publicKeyJwk)
    const { x } = publicKeyJwk
    const kid = intentKeyId(publicKeyJwk)

    return joinOrBegin(this.#db, () => {
      if (this.#find.get(userId, kid)) throw new IntentKeyError('key_reused')
      const now = this.#now()
      const { count } = this.#countRecent.get(userId, agentUid, now - DAY_MS, now + DAY_MS)!
      if (count >= MAX_KEYS_PER_DAY) throw new IntentKeyError('rate_limited')
      assertMayStoreMore(this.#db, userId, agentUid)
      countGrowth(this.#db, userId, agentUid, KEY_BYTES)
      const status = this.activeKey(userId, agentUid) ? 'pending' : 'active'
      // The owner is asked only about an install's newest key.
      this.#decideCurrent.run('denied', now, userId, agentUid, 'pending')
      this.#insert.run(userId, kid, agentUid, agentId, x, status, now, status === 'active' ? now : null)
      return { version: 2, kid, status } as const
    })
  }

  /** Answers for the owner whether a waiting key may replace the install's current one. */
  decide(session: Owner, kid: string, body: unknown) {
    const { version, decision } = exactObject(body, ['version', 'decision'], 'invalid key decision')
    assertOneOf(version, [2], 'invalid key decision')
    assertOneOf(decision, ['approve', 'deny'], 'invalid key decision')
    if (decision === 'approve') requireFresh(session, 'sign in again to approve a new agent key')

    const { accountId } = session
    return joinOrBegin(this.#db, () => {
      const key = this.#find.get(accountId, kid)
      if (key?.status !== 'pending') throw new IntentKeyError('not_found')
      const now = this.#now()
      const status = decision === 'approve' ? 'active' : 'denied'
      if (status === 'active') this.#decideCurrent.run('retired', now, accountId, key.agent_uid, 'active')
      this.#decide.run(status, now, accountId, kid)
      return { version: 2, kid, status } as const
    })
  }

  /** Oldest first. */
  list(accountId: string): IntentKeyRecord[] {
    return [...this.records(accountId)]
  }

  /** The same, one after the other. */
  *records(accountId: string): Generator<IntentKeyRecord, void> {
    for (const { kid } of this.#findAll.all(accountId)) yield* this.#findListed.all(accountId, kid).map(keyRecord)
  }

  /** Returns the key with which the install signs now. */
  activeKey(accountId: string, agentUid: string): IntentPublicKey | null {
    const row = this.#findActive.get(accountId, agentUid)
    return row ? intentPublicKey(row.x) : null
  }

  signedOnly(accountId: string): boolean {
    return accountSignedOnly(this.#db, accountId)
  }

  /** `body` is what the owner sent. */
  setSignedOnly(session: Owner, body: unknown) {
    const { version, signedOnly } = exactObject(body, ['version', 'signedOnly'], 'invalid signed-only setting')
    if (version !== 2 || typeof signedOnly !== 'boolean') throw new ValidationError('invalid signed-only setting')
    if (!signedOnly) requireFresh(session, 'sign in again to allow unsigned agent requests')
    this.#saveSignedOnly.run(session.accountId, Number(signedOnly))
    return { version: 2, signedOnly } as const
  }
}

function keyRecord({ kid, agent_id, agent_uid, status, created_at, decided_at }: KeyRow): IntentKeyRecord {
  return {
    kid,
    agentId: agent_id,
    agentUid: agent_uid,
    status,
    createdAt: new Date(created_at).toISOString(),
    decidedAt: decided_at === null ? null : new Date(decided_at).toISOString(),
  }
}
