/**
 * Sign-up: an address proven by a mailed code, then a password registered through OPAQUE.
 *
 * Whether an address already has an account must not show. So both cases take the same steps up to the mail, and only
 * the mail tells the owner of the address.
 */

import { randomUUID } from 'node:crypto'
import type { Done } from '@orvane-tavra/web-core/records'
import { query } from '../../database/query.ts'
import { immediate } from '../../database/transaction.ts'
import { AuthError } from '../../http/auth-error.ts'
import { randomToken, sha256Hex } from '../../lib/tokens.ts'
import { type PlainObject, ValidationError } from '../../validate/checks.ts'
import { type AccountContext, keepingRefusals } from '../account-context.ts'
import type { Message } from '../mail/mailer.ts'
import { normaliseEmail } from './email-address.ts'
import { assertCode, createMailedCodes, wrongCode } from './mailed-codes.ts'
import { assertOpaqueMessage } from './opaque-server.ts'

interface PendingSignup {
  email: string
  account_id: string
  expires_at: number
}

export function createSignUp(context: AccountContext) {
  const { db, now, limits, mailer, opaque, accounts, rateLimits, knownNetworks, sessions, sweep } = context
  const codes = createMailedCodes(db, now, limits)
  const savePending = query(
    db,
    'INSERT INTO account_pending_signups (id_hash, email, account_id, expires_at) VALUES (?, ?, ?, ?)',
  )
  const findPending = query<PendingSignup>(db, 'SELECT * FROM account_pending_signups WHERE id_hash = ?')
  const removePending = query(db, 'DELETE FROM account_pending_signups WHERE id_hash = ?')
  const saveAccount = query(
    db,
    `INSERT INTO accounts
       (id, email, password_record, created_at, credentials_updated_at, credential_revision, vault_initialized)
     VALUES (?, ?, ?, ?, ?, 1, 0)`,
  )

  async function start(body: PlainObject, clientAddress: string): Promise<Done> {
    const email = normaliseEmail(body.email)
    const message = keepingRefusals(db, () => {
      sweep()
      rateLimits.hit(`signup:ip:${clientAddress}`, limits.signupPerIp)
      countMailTo(email, clientAddress)
      // A code is also stored for an address with an account, but never mailed. So wrong guesses take the same time.
      const code = codes.issue(email, 'signup', clientAddress)
      return accounts.byEmail(email) ? knownAddressMessage(email) : codeMessage(email, code)
    })
    await mailer.send(message)
    return { ok: true }
  }

  /**
   * Counts one mail to an address, or refuses it. Only the first mails that a network asks for count for all networks.
   * So a stranger who asks for as many as one network can get leaves some for the owner of the address.
   */
  function countMailTo(email: string, clientAddress: string) {
    const ofAll = `signup:email:${email}`
    const ofNetwork = `${ofAll}:ip:${clientAddress}`
    if (rateLimits.countOf(ofNetwork, limits.signupPerEmail) < limits.signupSharePerNetwork) {
      rateLimits.hit(ofAll, limits.signupPerEmail)
    }
    rateLimits.hit(ofNetwork, limits.signupPerEmail)
  }

  function register(body: PlainObject, clientAddress: string) {
    const email = normaliseEmail(body.email)
    assertOpaqueMessage(body.registrationRequest, 'registrationRequest')
    const code = assertCode(body.code)
    const accountId = `acct-${randomUUID()}`
    // Answered before the code is checked, so that a request that can't be answered doesn't use the code up.
    const registrationResponse = opaque.answerRegistration(accountId, body.registrationRequest, 'registrationRequest')

    const signupId = randomToken()
    keepingRefusals(db, () => {
      codes.check(email, 'signup', code, clientAddress)
      if (accounts.byEmail(email)) throw wrongCode()
      savePending.run(sha256Hex(signupId), email, accountId, now() + limits.pendingSignupTtlMs)
    })
    return { signupId, accountId, registrationResponse }
  }

  function finish(body: PlainObject, clientAddress: string, deviceLabel?: string) {
    const { signupId, registrationRecord } = body
    if (typeof signupId !== 'string') throw new ValidationError('signupId is required')
    assertOpaqueMessage(registrationRecord, 'registrationRecord')

    return immediate(db, () => {
      const idHash = sha256Hex(signupId)
      const pending = findPending.get(idHash)
      if (!pending || pending.expires_at <= now()) {
        throw new AuthError('sign-up expired; start again', 400, 'signup_expired')
      }
      // Trying a record takes a millisecond. Requests without a pending sign-up are refused before they cost that.
      opaque.assertRecord(registrationRecord, 'registrationRecord')
      const { account_id: accountId, email } = pending
      if (accounts.byEmail(email)) throw new AuthError('an account with that email exists', 409, 'account_exists')
      removePending.run(idHash)
      saveAccount.run(accountId, email, registrationRecord, now(), now())
      knownNetworks.remember(accountId, clientAddress)
      return sessions.issue(accountId, 'signup', deviceLabel)
    })
  }

  return { start, register, finish }
}

function codeMessage(to: string, code: string): Message {
  return {
    to,
    subject: `Orvane Tavra code: ${code}`,
    text: `Your Orvane Tavra sign-up code is ${code}. It expires in 10 minutes. If you didn't ask for it, ignore this email.`,
  }
}

function knownAddressMessage(to: string): Message {
  return {
    to,
    subject: 'Orvane Tavra: you already have an account',
    text: "Someone tried to create an Orvane Tavra account with this email. You already have one, so sign in instead. If this wasn't you, you can ignore this email.",
  }
}
