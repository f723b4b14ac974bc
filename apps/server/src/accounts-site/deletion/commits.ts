/**
 * The beginning of a deletion across applications.
 *
 * One transaction uses up the person's intent, records a delivery for each application and suspends the memberships.
 * For a whole account it also ends the company memberships and every session. A client that lost the answer can send
 * the same request again within a minute, even with the session that the first request has ended.
 */

import type { AccountService } from '../../accounts/account-service.ts'
import type { DeletionOrder, Generations } from '../../accounts/deletion/deletion-order.ts'
import { DELETION_TARGETS, isDeletionAction } from '../../accounts/deletion/deletion-targets.ts'
import { query } from '../../database/query.ts'
import { immediate } from '../../database/transaction.ts'
import { isExactObject } from '../../http/bodies.ts'
import { randomToken, sha256Hex } from '../../lib/tokens.ts'
import type { AppId } from '../../memberships/app-memberships.ts'
import type { CiphertextStore } from '../../store/ciphertext-store.ts'
import { AuthorityError, refusalOf } from '../common/authority-error.ts'
import { endCompanyMemberships, isLastOwner } from '../companies/leave-companies.ts'
import { type IntentKeys, verifyDeletionIntent } from './intents.ts'
import type { OperationRow, Operations, OperationView } from './operations.ts'
import { createStatusTokenSeal } from './status-token-seal.ts'

/**
 * What the coordinator hands down. The store brings the database along, so the whole commit can
 * run in one transaction on it.
 */
export interface CommitOptions {
  store: CiphertextStore
  accounts: AccountService
  /** The public keys that verify people's intents, by their ids. */
  verifyKeys: IntentKeys
  /** 32 bytes. */
  sealKey: Uint8Array
  issuer: string
  now: () => number
}

/** Who makes the request. */
export interface Committer {
  /** Null when the session has ended. */
  accountId: string | null
  /**
   * Known even when the session has ended: a repeated request is recognised by this hash, not by
   * the account.
   */
  sessionTokenHash: string
}

export interface CommitAnswer {
  version: 1
  operation: OperationView
  /** Lets its holder read the status without a session. */
  statusToken: string
  statusExpiresAt: string
}

/**
 * What identifies a request. Both hashes are saved with the operation and compared when the
 * request comes again.
 */
interface CommitRequest {
  sessionTokenHash: string
  intentHash: string
}

type NewOperation = Omit<DeletionOrder, 'aud'>

const STATUS_MS = 30 * 24 * 60 * 60_000
/**
 * A repeat is accepted until this long after the commit. The assembly sweeps at the same interval,
 * so a sealed token can outlive its minute until the next sweep, but replay checks the time
 * itself.
 */
export const REPLAY_MS = 60_000

/**
 * The twelve placeholders are filled by position in begin, so a new column needs its value at the
 * same place there. The state is always 'pending' at first.
 */
const SAVE_OPERATION = `
  INSERT INTO deletion_operations (operation_id, account_id, action, expected_json, state, status_token_hash,
    status_expires_at, commit_session_hash, commit_intent_hash, sealed_status_token, replay_until, created_at, updated_at)
  VALUES (?, ?, ?, ?, 'pending', ?, ?, ?, ?, ?, ?, ?, ?)`

/**
 * The first attempt is due at the time of the commit itself, because begin passes that time as
 * next_at.
 */
const SAVE_DELIVERY = `
  INSERT INTO deletion_deliveries (operation_id, app, state, attempts, next_at) VALUES (?, ?, 'pending', 0, ?)`

export function createCommits(options: CommitOptions, operations: Operations) {
  const { store, accounts, verifyKeys, sealKey, issuer, now } = options
  const { db } = store
  const seal = createStatusTokenSeal(sealKey)
  const saveOperation = query(db, SAVE_OPERATION)
  const saveDelivery = query(db, SAVE_DELIVERY)

  // Checks the intent before the transaction opens, so a bad body, signature or action never takes
  // the write lock.
  function commit({ accountId, sessionTokenHash }: Committer, body: unknown): CommitAnswer {
    const intent = intentOf(body)
    const at = now()
    const claims = verifyDeletionIntent(intent, {
      keys: verifyKeys,
      issuer,
      audience: 'accounts',
      nowSeconds: Math.floor(at / 1000),
    })
    const { sub, action, generations, operationId, jti } = claims
    if (!isDeletionAction(action)) throw new AuthorityError('wrong_action')
    // A null account passes here, because a repeat may come from a session that the first commit
    // ended. It is refused below unless the operation exists already.
    if (accountId !== null && accountId !== sub) throw new AuthorityError('forbidden')
    const request = { sessionTokenHash, intentHash: sha256Hex(intent) }

    // Whatever throws in here undoes everything, including the use of the intent, so a person can
    // use the same intent again after a refusal such as last_owner.
    return immediate(db, () => {
      if (action === 'account-delete' && isLastOwner(db, sub)) throw new AuthorityError('last_owner')
      useIntent(jti, operationId, at)
      const earlier = operations.find(operationId)
      if (earlier) return replay(earlier, request, at)
      // This must come after the look for an earlier operation, or a client whose session the
      // first request ended could never fetch its answer.
      if (accountId === null) throw new AuthorityError('unauthorised')
      return begin({ sub, action, generations, operationId }, request, at)
    })
  }

  function useIntent(jti: string, operationId: string, at: number) {
    try {
      store.useDeletionIntent(jti, operationId, at)
    } catch (error) {
      // Errors that have a matching refusal become that refusal; others go on unchanged.
      throw refusalOf(error) ?? error
    }
  }

  /** Returns the same answer again if the session and the intent are the same. The intent holds the whole request. */
  function replay(operation: OperationRow, { sessionTokenHash, intentHash }: CommitRequest, at: number): CommitAnswer {
    const { commit_session_hash, commit_intent_hash, sealed_status_token, replay_until, status_expires_at } = operation
    const isSame = commit_session_hash === sessionTokenHash && commit_intent_hash === intentHash
    // The end of the window is excluded: for a commit at 0, a repeat at 59,999 ms is answered and
    // one at 60,000 ms is refused.
    if (!isSame || sealed_status_token === null || replay_until <= at) throw new AuthorityError('operation_conflict')
    return answer(operation.operation_id, seal.open(sealed_status_token), status_expires_at)
  }

  // Compares each generation in the intent with the active membership, then writes the operation,
  // its deliveries and the suspensions.
  function begin({ sub, action, generations, operationId }: NewOperation, request: CommitRequest, at: number) {
    // Only these two generations are taken from the intent. The one for 'kol' is read from the
    // store below.
    const expected: Generations = { mirel: generations.mirel, tavra: generations.tavra }
    // A copy, because 'kol' may be added to it and the shared table must stay as it is.
    const targets: AppId[] = [...DELETION_TARGETS[action]]
    for (const app of targets) {
      // Null equals null, so an intent that names no membership passes when there is none. An
      // intent with 2 fails against an active 1.
      if (activeGeneration(sub, app) !== expected[app]) throw new AuthorityError('generation_mismatch')
    }
    if (action === 'account-delete') {
      const kol = activeGeneration(sub, 'kol')
      if (kol !== null) {
        expected.kol = kol
        targets.push('kol')
      }
      endCompanyMemberships(db, sub, at)
    }

    // The database gets a digest to check the token against and a sealed form to repeat the answer
    // from, but not the token itself.
    const statusToken = randomToken()
    const expiresAt = at + STATUS_MS
    saveOperation.run(
      operationId,
      sub,
      action,
      JSON.stringify(expected),
      sha256Hex(statusToken),
      expiresAt,
      request.sessionTokenHash,
      request.intentHash,
      seal.close(statusToken),
      at + REPLAY_MS,
      at,
      at,
    )
    for (const app of targets) {
      // An application without a membership still gets a delivery; there is just nothing to
      // suspend.
      saveDelivery.run(operationId, app, at)
      const generation = expected[app] ?? null
      if (generation !== null) store.changeMembership(sub, { app, generation, state: 'suspended', operationId, at })
    }
    if (action === 'account-delete') accounts.logoutAccount({ accountId: sub })
    return answer(operationId, statusToken, expiresAt)
  }

  // Gives null for a missing membership and for one that is neither active nor suspended. A
  // suspended one means that another deletion is still open, which refuses the commit.
  function activeGeneration(accountId: string, app: AppId): number | null {
    const membership = store.appMembership(accountId, app)
    if (membership?.state === 'suspended') throw new AuthorityError('deletion_pending')
    return membership?.state === 'active' ? membership.generation : null
  }

  function answer(operationId: string, statusToken: string, expiresAt: number): CommitAnswer {
    // The row exists for both callers: replay has just found it and begin has just inserted it.
    const operation = operations.view(operationId)!
    return { version: 1, operation, statusToken, statusExpiresAt: new Date(expiresAt).toISOString() }
  }

  return commit
}

/**
 * Checks only the shape. An additional key in the body is enough for a refusal.
 */
function intentOf(body: unknown): string {
  const isCommit = isExactObject(body, ['version', 'intent']) && body.version === 1 && typeof body.intent === 'string'
  if (!isCommit) throw new AuthorityError('invalid_request')
  return body.intent as string
}
