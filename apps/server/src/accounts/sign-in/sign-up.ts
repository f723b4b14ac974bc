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
import { wholeNetworkOf } from '../../lib/network-of.ts'
import { randomToken } from '../../lib/tokens.ts'
import { type PlainObject, ValidationError } from '../../validate/checks.ts'
import { type AccountContext, keepingRefusals } from '../account-context.ts'
import { MailOutage, type Message } from '../mail/mailer.ts'
import { assertPlainAddress, mailboxOf, normaliseEmail } from './email-address.ts'
import { assertCode, createMailedCodes, newCode, wrongCode } from './mailed-codes.ts'
import { addressIdentifier, assertOpaqueMessage } from './opaque-server.ts'

interface PendingSignup {
  email: string
  account_id: string
  opaque_identifier: string | null
  expires_at: number
}

export function createSignUp(context: AccountContext) {
  const { db, now, limits, mailer, opaque, accounts, rateLimits, digestOf, knownNetworks, sessions, sweep } = context
  const { serverSetup } = context
  const codes = createMailedCodes(db, now, limits)
  const savePending = query(
    db,
    `INSERT INTO account_pending_signups (id_hash, email, account_id, opaque_identifier, expires_at)
     VALUES (?, ?, ?, ?, ?)`,
  )
  const findPending = query<PendingSignup>(db, 'SELECT * FROM account_pending_signups WHERE id_hash = ?')
  const removePending = query(db, 'DELETE FROM account_pending_signups WHERE id_hash = ?')
  const saveAccount = query(
    db,
    `INSERT INTO accounts
       (id, email, opaque_identifier, password_record, created_at, credentials_updated_at, credential_revision,
        vault_initialized)
     VALUES (?, ?, ?, ?, ?, ?, 1, 0)`,
  )

  /** Keyed, since a sign-up can only be finished with the server setup with which it was begun. */
  const idHashOf = (signupId: string) => digestOf('sign-up', signupId)

  async function start(body: PlainObject, clientAddress: string): Promise<Done> {
    const email = normaliseEmail(body.email)
    assertPlainAddress(email)
    const at = now()
    const counts = immediate(db, () => {
      sweep()
      return countMail(email, wholeNetworkOf(clientAddress))
    })
    const code = newCode()
    const message = accounts.byEmail(email) ? knownAddressMessage(email) : codeMessage(email, code)
    const failure = await mailer.send(message).then(
      () => null,
      (error) => error,
    )

    immediate(db, () => {
      if (failure instanceof MailOutage) return rateLimits.takeBackOne(counts, at)
      // After another failure too, since the mail may still arrive. A code is also stored for an address with an account,
      // but never mailed. So wrong guesses take the same time.
      codes.save(email, 'signup', code, clientAddress)
    })
    if (failure) throw new AuthError('no mail could be sent', 500, 'mail_not_sent')
    return { ok: true }
  }

  /**
   * Counts one mail, or refuses it. Returns the names of its counts. Only the first mails to a mailbox that a network asks
   * for count for all networks. So a stranger who asks for as many as one network can get leaves some for its owner.
   */
  function countMail(email: string, network: string): string[] {
    const ofAll = `signup:email:${digestOf('email', mailboxOf(email))}`
    const ofNetwork = `${ofAll}:ip:${network}`
    const isOneOfFirst = rateLimits.countOf(ofNetwork, limits.signupPerEmail) < limits.signupSharePerNetwork
    const toAddress = isOneOfFirst ? [ofAll, ofNetwork] : [ofNetwork]
    const toAnybody = `signup:ip:${network}`
    rateLimits.hit(toAnybody, limits.signupPerIp)
    for (const bucket of toAddress) rateLimits.hit(bucket, limits.signupPerEmail)
    return [toAnybody, ...toAddress]
  }

  function register(body: PlainObject, clientAddress: string) {
    const email = normaliseEmail(body.email)
    assertOpaqueMessage(body.registrationRequest, 'registrationRequest')
    const code = assertCode(body.code)
    const accountId = `acct-${randomUUID()}`
    const identifier = addressIdentifier(email)
    // Answered before the code is checked, so that a request that can't be answered doesn't use the code up.
    const registrationResponse = opaque.answerRegistration(identifier, body.registrationRequest, 'registrationRequest')

    const signupId = randomToken()
    keepingRefusals(db, () => {
      // Counted whether or not there is a code: a request that writes nothing is answered much sooner, which would show
      // that somebody is signing up with this address.
      rateLimits.hit(`signup:guess:ip:${wholeNetworkOf(clientAddress)}`, limits.codeGuessesPerIp)
      codes.check(email, 'signup', code, clientAddress)
      if (accounts.byEmail(email)) throw wrongCode()
      savePending.run(idHashOf(signupId), email, accountId, identifier, now() + limits.pendingSignupTtlMs)
    })
    return { signupId, accountId, registrationResponse }
  }

  function finish(body: PlainObject, clientAddress: string, deviceLabel?: string) {
    const { signupId, registrationRecord } = body
    if (typeof signupId !== 'string') throw new ValidationError('signupId is required')
    assertOpaqueMessage(registrationRecord, 'registrationRecord')

    return immediate(db, () => {
      const idHash = idHashOf(signupId)
      const pending = findPending.get(idHash)
      if (!pending || pending.expires_at <= now()) {
        throw new AuthError('sign-up expired; start again', 400, 'signup_expired')
      }
      // Trying a record takes a millisecond. Requests without a pending sign-up are refused before they cost that.
      opaque.assertRecord(registrationRecord, 'registrationRecord')
      const { account_id: accountId, email, opaque_identifier } = pending
      if (accounts.byEmail(email)) throw new AuthError('an account with that email exists', 409, 'account_exists')
      serverSetup.beforeSignUp()
      removePending.run(idHash)
      saveAccount.run(accountId, email, opaque_identifier, registrationRecord, now(), now())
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
