/**
 * A new vault password, a new Recovery Key, or both.
 *
 * The client also sends the key bundle that opens with them. The server stores it in the same transaction, so the
 * account never has one password and its vault another. Every session ends except for the one that makes the change,
 * and so does the access that the person had given to other applications.
 */

import type { KeyBundle, WriteResult } from '@orvane-tavra/web-core/records'
import { query } from '../database/query.ts'
import { immediate } from '../database/transaction.ts'
import { AuthError } from '../http/auth-error.ts'
import type { AccountSession } from '../http/callers.ts'
import { requireFresh } from '../http/fresh.ts'
import { sameDigest, sha256Hex } from '../lib/tokens.ts'
import type { CiphertextStore } from '../store/ciphertext-store.ts'
import { type PlainObject, ValidationError } from '../validate/checks.ts'
import { type AccountContext, countSignInAttempt, keepingRefusals } from './account-context.ts'
import { runSteps } from './account-steps.ts'
import { CREDENTIAL_FINISH_REPLAY_MS } from './housekeeping.ts'
import { assertOpaqueMessage, credentialIdentifier } from './sign-in/opaque-server.ts'

const KINDS = ['password', 'recovery'] as const
const IDEMPOTENCY_KEY = /^[A-Za-z0-9_-]{16,128}$/

export type AssertKeyBundle = (record: unknown, accountId: string) => asserts record is KeyBundle

type CredentialMessages = Partial<Record<(typeof KINDS)[number], string>>

export function createCredentialChange(context: AccountContext, store: CiphertextStore) {
  const { db, now, opaque, accounts, sessions, serverSetup, steps } = context
  const findFinish = query<{ request_hash: string; sync_seq: number }>(
    db,
    `SELECT request_hash, sync_seq FROM account_credential_finishes
     WHERE account_id = ? AND key_hash = ? AND created_at > ?`,
  )
  const saveFinish = query(
    db,
    `INSERT OR REPLACE INTO account_credential_finishes (account_id, key_hash, request_hash, sync_seq, created_at)
     VALUES (?, ?, ?, ?, ?)`,
  )
  // An account without an identifier tells which server setup people need. Not so once it has a newer password.
  const saveRecords = query(
    db,
    `UPDATE accounts SET opaque_identifier = coalesce(opaque_identifier, id),
       password_record = coalesce(?, password_record), recovery_record = coalesce(?, recovery_record),
       credentials_updated_at = ?, credential_revision = credential_revision + 1
     WHERE id = ?`,
  )

  function start(session: AccountSession, body: PlainObject, clientAddress: string): CredentialMessages {
    requireFresh(session)
    serverSetup.assertRight()
    const requests = messagesOf(body, 'registrationRequest')
    const account = accounts.byId(session.accountId)
    if (!account) throw new AuthError()
    // With each answer, whoever has the session but not the password can check one guess at it.
    keepingRefusals(db, () => countSignInAttempt(context, clientAddress, account.email))
    const answers: CredentialMessages = {}
    for (const kind of KINDS) {
      const request = requests[kind]
      if (request === undefined) continue
      const identifier = credentialIdentifier(account.identifier, kind)
      answers[kind] = opaque.answerRegistration(identifier, request, `${kind} registrationRequest`)
    }
    return answers
  }

  /** A client that lost the answer sends the same request again under its idempotency key and gets the same answer. */
  function finish(
    session: AccountSession,
    body: PlainObject,
    assertKeyBundle: AssertKeyBundle,
  ): WriteResult<KeyBundle> & { replayed?: true } {
    requireFresh(session)
    const { accountId } = session
    const records = messagesOf(body, 'registrationRecord')
    const { keyBundle, ifRevision, idempotencyKey } = body
    if (!keyBundle || !isWholeNumber(ifRevision)) throw new ValidationError('keyBundle and ifRevision are required')
    if (idempotencyKey !== undefined && !isIdempotencyKey(idempotencyKey)) {
      throw new ValidationError('invalid idempotencyKey')
    }
    assertKeyBundle(keyBundle, accountId)
    for (const kind of KINDS) {
      const record = records[kind]
      if (record !== undefined) opaque.assertRecord(record, `${kind} registrationRecord`)
    }

    const { password = null, recovery = null } = records
    const keyHash = idempotencyKey === undefined ? null : sha256Hex(`${accountId}\0${idempotencyKey}`)
    const requestHash = sha256Hex(JSON.stringify([password, recovery, keyBundle, ifRevision]))

    return immediate(db, () => {
      const at = now()
      const earlier = keyHash ? findFinish.get(accountId, keyHash, at - CREDENTIAL_FINISH_REPLAY_MS) : undefined
      if (earlier && !sameDigest(requestHash, earlier.request_hash)) {
        throw new AuthError('this idempotency key was used for a different request', 409, 'idempotency_key_reused')
      }
      if (earlier) return { record: keyBundle, syncSeq: earlier.sync_seq, replayed: true }

      serverSetup.assertRight()
      if (saveRecords.run(password, recovery, at, accountId).changes === 0) throw new AuthError()
      const written = store.putKeyBundle(accountId, keyBundle, ifRevision, { inTransaction: true })
      sessions.endOthers(session)
      runSteps(steps.accessEnd, db, accountId, at)
      if (keyHash) saveFinish.run(accountId, keyHash, requestHash, written.syncSeq, at)
      return written
    })
  }

  return { start, finish }
}

/** Returns the messages of a body: one for the password, one for the Recovery Key, or both. */
function messagesOf(body: PlainObject, field: string): CredentialMessages {
  const messages: CredentialMessages = {}
  for (const kind of KINDS) {
    const message = body[kind]
    if (message == null) continue
    assertOpaqueMessage(message, `${kind} ${field}`)
    messages[kind] = message
  }
  if (Object.keys(messages).length === 0) throw new ValidationError('nothing to change')
  return messages
}

function isWholeNumber(value: unknown): value is number {
  return Number.isSafeInteger(value) && (value as number) >= 0
}

function isIdempotencyKey(value: unknown): value is string {
  return typeof value === 'string' && IDEMPOTENCY_KEY.test(value)
}
