/*
 * Sets up an account service for tests and plays the client against it, including the OPAQUE
 * messages that a browser would compute. Signing up asks for a mail, takes the code from its
 * subject, registers, and finishes with the record made from the server's answer. Signing in is
 * the same exchange in two steps. The service, its clock and its outbox are returned together, so
 * a test can move time or read mail between the steps.
 */
import { randomUUID } from 'node:crypto'
import type { IssuedSession } from '@orvane-tavra/web-core/records'
import { server } from '@serenity-kit/opaque'
import { aClock } from '../../../test/clock.ts'
import { proving, registering } from '../../../test/opaque-client.ts'
import { accountSteps } from '../../api/all-account-steps.ts'
import { query } from '../../database/query.ts'
import { CiphertextStore } from '../../store/ciphertext-store.ts'
import { AccountService, type AccountServiceOptions } from '../account-service.ts'
import { createKeyedDigest } from '../keyed-digest.ts'
import { DevOutbox } from '../mail/dev-outbox.ts'
import type { SignInKind } from '../sign-in/proofs.ts'

export const PASSWORD = 'correct horse'
/**
 * `readTwoStepKey` accepts exactly 32 bytes.
 */
export const TWO_STEP_KEY = Buffer.alloc(32, 7).toString('base64')

await AccountService.ready()
/**
 * Must wait for `ready()` above. Made once and shared, because a password record can only be used
 * with the setup under which it was registered.
 */
const ownSetup = AccountService.createServerSetup()

/** The real account service over a store in memory, and what people do with it from their side. */
export function anAccountService(options: Partial<AccountServiceOptions> = {}) {
  const clock = aClock()
  const outbox = new DevOutbox()
  const { store = new CiphertextStore(), serverSetup = ownSetup } = options
  // The options are spread last, so a test can replace any default. With a mailer of its own, the
  // outbox stays empty and `mailedCode` finds no code.
  const service = new AccountService({
    store,
    serverSetup,
    mailer: outbox,
    steps: accountSteps,
    now: clock.now,
    twoFactorKey: TWO_STEP_KEY,
    ...options,
  })

  async function mailedCode(email: string, address?: string) {
    await service.signupStart({ email }, address)
    // 'Orvane Tavra code: 123456' gives '123456'. For an address that has an account, this is the
    // rest of the other subject, not a code.
    return outbox.messages.at(-1)?.subject.split(': ')[1]
  }

  async function signUp(email: string, password = PASSWORD, address?: string) {
    const code = await mailedCode(email, address)
    const { registrationRequest, recordFor } = registering(password)
    const { signupId, registrationResponse } = service.signupRegister({ email, code, registrationRequest }, address)
    return service.signupFinish({ signupId, registrationRecord: recordFor(registrationResponse) }, undefined, address)
  }

  /** Signs somebody up whose password is registered under the account's id, as all were once. */
  function signUpAsBefore(email: string) {
    const accountId = `acct-${randomUUID()}`
    const pending = 'INSERT INTO account_pending_signups (id_hash, email, account_id, expires_at) VALUES (?, ?, ?, ?)'
    // Skips the mail and the code by writing the pending row itself. The address serves as the
    // sign-up id, so the digest must be made just as `finish` makes it. `opaque_identifier` is
    // left out and stays NULL, which marks the account as one of the older kind.
    query(store.db, pending).run(
      createKeyedDigest(serverSetup)('sign-up', email),
      email,
      accountId,
      Number.MAX_SAFE_INTEGER,
    )
    const { registrationRequest, recordFor } = registering(PASSWORD)
    const { registrationResponse } = server.createRegistrationResponse({
      serverSetup,
      userIdentifier: accountId,
      registrationRequest,
    })
    return service.signupFinish({ signupId: email, registrationRecord: recordFor(registrationResponse) })
  }

  /** Returns the session, or the challenge for the second step. */
  function signIn(email: string, password = PASSWORD, kind: SignInKind = 'password') {
    const { startLoginRequest, finishFor } = proving(password)
    const { loginId, loginResponse } = service.loginStart({ email, startLoginRequest, kind })
    return service.loginFinish({ loginId, finishLoginRequest: finishFor(loginResponse) })
  }

  // A challenge has no session token, so `authenticate` gets undefined for it.
  const sessionOf = (issued: IssuedSession | object) =>
    service.authenticate('sessionToken' in issued ? issued.sessionToken : undefined)

  function close() {
    // The service goes first, since it works on the store. A store passed in through the options
    // is closed too.
    service.close()
    store.close()
  }

  return { service, store, db: store.db, clock, outbox, mailedCode, signUp, signUpAsBefore, signIn, sessionOf, close }
}

/** Returns what a refusal says to the client, or "accepted". */
export function refusal(work: () => unknown) {
  try {
    work()
  } catch (error) {
    const { statusCode, code, message } = error as { statusCode?: number; code?: string; message: string }
    return statusCode ? `${statusCode} ${code}: ${message}` : message
  }
  return 'accepted'
}
