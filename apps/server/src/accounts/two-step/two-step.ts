/**
 * The second step of sign-in: a code from an authenticator app, or one of ten recovery codes.
 *
 * Without a row in its table the second step is off. Setting it up adds a row, whose secret waits for the first code
 * from the app. That code turns the second step on.
 */

import type { IssuedSession } from '@orvane-tavra/web-core/records'
import { query } from '../../database/query.ts'
import { immediate } from '../../database/transaction.ts'
import { AuthError } from '../../http/auth-error.ts'
import type { AccountSession } from '../../http/callers.ts'
import { requireFresh } from '../../http/fresh.ts'
import { type PlainObject, ValidationError } from '../../validate/checks.ts'
import { type AccountContext, countSignInAttempt, endSignInCount, keepingRefusals } from '../account-context.ts'
import { assertTwoStepKey } from '../server-secrets.ts'
import type { SignInKind } from '../sign-in/proofs.ts'
import { authenticatorLink, newSecret, periodOfCode, type SealedSecret, sealSecret } from './authenticator-secrets.ts'
import { createRecoveryCodes } from './recovery-codes.ts'

/** Changes nothing when a code of this period or a later one has signed in already. */
const USE_CODE = `
  INSERT INTO account_used_codes (account_id, period) VALUES (?, ?)
  ON CONFLICT (account_id) DO UPDATE SET period = excluded.period WHERE excluded.period > period`

const SIX_DIGITS = /^[0-9]{6}$/

export type TwoStep = ReturnType<typeof createTwoStep>

export function createTwoStep(context: AccountContext, key: Buffer | null) {
  const { db, now, accounts, proofs, sessions } = context
  const recoveryCodes = createRecoveryCodes(db, now)
  const findSecret = query<SealedSecret>(db, 'SELECT * FROM account_two_step WHERE account_id = ? AND enabled = ?')
  const saveSecret = query(
    db,
    `INSERT OR REPLACE INTO account_two_step (account_id, secret_iv, secret_ciphertext, secret_tag, enabled)
     VALUES (?, ?, ?, ?, 0)`,
  )
  const enable = query(db, 'UPDATE account_two_step SET enabled = 1 WHERE account_id = ?')
  const remove = query(db, 'DELETE FROM account_two_step WHERE account_id = ?')
  const useCode = query(db, USE_CODE)
  const forgetUsedCode = query(db, 'DELETE FROM account_used_codes WHERE account_id = ?')

  const isEnabled = (accountId: string) => findSecret.get(accountId, 1) !== undefined

  function setUp(session: AccountSession) {
    requireFresh(session)
    const { accountId } = session
    const secret = newSecret()
    const sealed = sealSecret(key, accountId, secret)
    return immediate(db, () => {
      if (isEnabled(accountId)) throw new AuthError('two-step sign-in is already enabled', 409, 'already_enabled')
      const account = accounts.byId(accountId)
      if (!account) throw new AuthError()
      saveSecret.run(accountId, sealed.secret_iv, sealed.secret_ciphertext, sealed.secret_tag)
      return { secret, uri: authenticatorLink(secret, account.email) }
    })
  }

  function confirm(session: AccountSession, body: PlainObject, clientAddress: string) {
    requireFresh(session)
    return keepingRefusals(db, () => {
      assertCurrentCode(session.accountId, 0, body.code, clientAddress)
      assertTwoStepKey(db, key)
      enable.run(session.accountId)
      return { recoveryCodes: recoveryCodes.replace(session.accountId) }
    })
  }

  function disable(session: AccountSession, body: PlainObject, clientAddress: string) {
    requireFresh(session)
    return keepingRefusals(db, () => {
      assertCurrentCode(session.accountId, 1, body.code, clientAddress)
      remove.run(session.accountId)
      forgetUsedCode.run(session.accountId)
      recoveryCodes.removeAll(session.accountId)
      return { enabled: false }
    })
  }

  /** Checks a code for the secret in use, or for the one being set up. Every try counts as an attempt to sign in. */
  function assertCurrentCode(accountId: string, enabled: 0 | 1, code: unknown, clientAddress: string) {
    const account = accounts.byId(accountId)
    if (account) countSignInAttempt(context, clientAddress, account.email)
    const sealed = findSecret.get(accountId, enabled)
    if (!sealed || typeof code !== 'string' || !SIX_DIGITS.test(code)) {
      throw new AuthError('enter the current 6-digit code', 400, 'invalid_code')
    }
    if (periodOfCode(key, accountId, sealed, code, now()) === null) {
      throw new AuthError('that code is incorrect', 400, 'invalid_code')
    }
  }

  /** Exchanges a sign-in's challenge for a session. After a wrong code the challenge can be tried again. */
  function finishSignIn(body: PlainObject, clientAddress: string, deviceLabel?: string): IssuedSession {
    const { challengeToken, code } = body
    if (!isTextUpTo(challengeToken, 128) || !isTextUpTo(code, 64)) {
      throw new ValidationError('invalid second-factor request')
    }
    return keepingRefusals(db, () => {
      const challenge = proofs.find(challengeToken)
      const account = challenge?.kind === 'two-factor' ? proofs.accountOf(challenge) : undefined
      if (!challenge || !account) throw new AuthError()
      countSignInAttempt(context, clientAddress, account.email)
      if (!isSecondStepCode(account.id, code)) throw new AuthError()

      proofs.end(challengeToken)
      endSignInCount(context, clientAddress, account)
      return sessions.issue(account.id, challenge.server_state as SignInKind, deviceLabel)
    })
  }

  /** Uses the code up. Somebody who has seen it typed can't sign in with it too. */
  function isSecondStepCode(accountId: string, code: string): boolean {
    const sealed = findSecret.get(accountId, 1)
    if (!sealed) return false
    const period = periodOfCode(key, accountId, sealed, code, now())
    return period === null ? recoveryCodes.use(accountId, code) : useCode.run(accountId, period).changes === 1
  }

  /** For actions that a recovery code must not allow. */
  function isAuthenticatorCode(accountId: string, code: unknown): boolean {
    const sealed = findSecret.get(accountId, 1)
    if (!sealed || typeof code !== 'string' || !SIX_DIGITS.test(code)) return false
    return periodOfCode(key, accountId, sealed, code, now()) !== null
  }

  return { isEnabled, isAuthenticatorCode, setUp, confirm, disable, finishSignIn }
}

function isTextUpTo(value: unknown, maxLength: number): value is string {
  return typeof value === 'string' && value.length <= maxLength
}
