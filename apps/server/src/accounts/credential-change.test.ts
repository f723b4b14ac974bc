/*
 * Runs both steps of a credential change against an account service that is new for each test. The
 * shared `session` belongs to the person signed up before the test, and both helpers act on it.
 * `changeTo` plays the client: it starts the change, turns the answers into records and returns a
 * body that `finish` can send, whole or altered. Most results are then checked from outside, by
 * signing in with the old or the new secret.
 */
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { proving, registering } from '../../test/opaque-client.ts'
import type { AccountSession } from '../http/callers.ts'
import { RevisionConflictError } from '../lib/refusals.ts'
import { aKeyBundle } from '../store/test/records.ts'
import { assertKeyBundleRecord } from '../validate/vault-records.ts'
import { anAccountService, PASSWORD, refusal } from './test/an-account-service.ts'

const EMAIL = 'ada@example.org'
const HOUR = 60 * 60_000
const UNAUTHORISED = '401 unauthorised: unauthorised'

let accounts: ReturnType<typeof anAccountService>
let session: AccountSession
beforeEach(async () => {
  accounts = anAccountService()
  session = accounts.sessionOf(await accounts.signUp(EMAIL))
})
afterEach(() => accounts.close())

/** Starts a change and returns the body that finishes it: the records, and the key bundle for the new secrets. */
function changeTo(secrets: { password?: string; recovery?: string }, revision = 1) {
  // Each client is kept beside its kind, because the client that made a request must also turn the
  // answer to it into a record.
  const clients = Object.entries(secrets).map(([kind, secret]) => [kind, registering(secret)] as const)
  const requests = Object.fromEntries(clients.map(([kind, { registrationRequest }]) => [kind, registrationRequest]))
  const answers: Record<string, string> = accounts.service.credentialsStart(session, requests)
  const records = Object.fromEntries(clients.map(([kind, { recordFor }]) => [kind, recordFor(answers[kind]!)]))
  const keyBundle = aKeyBundle({ userId: session.accountId, revision })
  // `ifRevision` names the stored revision that the new bundle replaces. Revision 1 gives 0, which
  // means that no bundle is stored yet, and revision 2 gives 1.
  return { ...records, keyBundle, ifRevision: revision - 1 }
}
const finish = (body: object) => accounts.service.credentialsFinish(session, { ...body }, assertKeyBundleRecord)

describe('a change of credentials', () => {
  it('registers a Recovery Key with the first key bundle', () => {
    const body = changeTo({ recovery: 'recovery key' })
    expect(finish(body)).toEqual({ record: body.keyBundle, syncSeq: expect.any(Number) })
    expect(accounts.service.describeSession(session)).toMatchObject({
      recoveryKeyRegistered: true,
      vaultInitialized: true,
    })
    expect(accounts.sessionOf(accounts.signIn(EMAIL, 'recovery key', 'recovery')).method).toBe('recovery')
    // A change that names only the Recovery Key leaves the password record as it was.
    expect(accounts.sessionOf(accounts.signIn(EMAIL)).method).toBe('password')
  })

  it('ends all sessions and open proofs of the old password, except for the session that makes the change', () => {
    const other = accounts.signIn(EMAIL)
    // This sign-in starts before the change and is finished after it, with a proof made from the
    // old password.
    const { startLoginRequest, finishFor } = proving(PASSWORD)
    const { loginId, loginResponse } = accounts.service.loginStart({ email: EMAIL, startLoginRequest })

    finish(changeTo({ password: 'new password' }))
    expect(refusal(() => accounts.sessionOf(other))).toBe(UNAUTHORISED)
    const proof = { loginId, finishLoginRequest: finishFor(loginResponse) }
    expect(refusal(() => accounts.service.loginFinish(proof))).toBe(UNAUTHORISED)
    expect(refusal(() => accounts.signIn(EMAIL))).toBe(UNAUTHORISED)
    expect(accounts.signIn(EMAIL, 'new password')).toHaveProperty('sessionToken')
    // The two are the session that made the change and the sign-in just above. The refused
    // sign-ins left none.
    expect(accounts.service.listSessions(session).sessions).toHaveLength(2)
  })

  it('answers somebody who only guesses at the password no more often than a sign-in does', () => {
    const { registrationRequest } = registering('guess')
    const guess = () => refusal(() => accounts.service.credentialsStart(session, { password: registrationRequest }))
    // A start reveals nothing by itself, but its answer lets the client test one guess. So ten
    // starts pass and the eleventh is refused, although none is ever finished.
    for (let count = 0; count < 10; count++) expect(guess()).toBe('accepted')
    expect(guess()).toMatch(/^429/)
  })

  it('also works for an account whose password was registered under its id, as all were once', () => {
    const email = 'eve@example.org'
    accounts.signUpAsBefore(email)
    // The shared variable is replaced because `changeTo` and `finish` read it when they are
    // called.
    session = accounts.sessionOf(accounts.signIn(email))
    finish(changeTo({ password: 'new password', recovery: 'recovery key' }))
    expect(accounts.signIn(email, 'new password')).toHaveProperty('sessionToken')
    expect(accounts.signIn(email, 'recovery key', 'recovery')).toHaveProperty('sessionToken')
  })

  it('changes nothing when the key bundle does not follow the stored one', () => {
    finish(changeTo({ recovery: 'recovery key' }))
    // This body again carries revision 1 with `ifRevision` 0, while revision 1 is already stored.
    const stale = changeTo({ password: 'new password' })
    expect(() => finish(stale)).toThrow(RevisionConflictError)
    // The password record is written before the key bundle is refused, so the old password works
    // only if the whole transaction was undone.
    expect(accounts.signIn(EMAIL)).toHaveProperty('sessionToken')
  })

  it('needs somebody who has just signed in', () => {
    const stale = { ...session, fresh: false }
    const message = '401 reauth_required: sign in again to change this'
    // The empty body would be refused as "nothing to change", so this message also shows that
    // freshness is checked first.
    expect(refusal(() => accounts.service.credentialsStart(stale, {}))).toBe(message)
    expect(refusal(() => accounts.service.credentialsFinish(stale, {}, assertKeyBundleRecord))).toBe(message)
  })

  it.each([
    ['nothing to change', { password: undefined }, 'nothing to change'],
    [
      'a record that no sign-in could read',
      { password: 'A'.repeat(256) },
      'password registrationRecord is not a valid',
    ],
    ['no key bundle', { keyBundle: undefined }, 'keyBundle and ifRevision are required'],
    ['a negative revision', { ifRevision: -1 }, 'keyBundle and ifRevision are required'],
    ['an idempotency key that is too short', { idempotencyKey: 'short' }, 'invalid idempotencyKey'],
    ["another account's key bundle", { keyBundle: aKeyBundle({ userId: 'acct-eve' }) }, 'userId mismatch'],
  ])('refuses %s', (_about, change, message) => {
    // Each row is laid over a body that would succeed, so the altered field alone causes the
    // refusal. A field set to undefined counts as left out.
    expect(() => finish({ ...changeTo({ password: 'new password' }), ...change })).toThrow(message)
    expect(accounts.signIn(EMAIL)).toHaveProperty('sessionToken')
  })
})

describe('a change whose answer was lost', () => {
  // Has 19 characters, within the 16 to 128 that a key may have.
  const idempotencyKey = 'a-key-of-the-client'

  it('is answered again for a day and made once', () => {
    const body = { ...changeTo({ password: 'new password' }), idempotencyKey }
    const { syncSeq } = finish(body)
    // Signs in after the change. If the repeated request were carried out again, it would end this
    // session.
    const other = accounts.signIn(EMAIL, 'new password')
    // A finish is found while its time is later than now minus 24 hours. One millisecond before
    // the day is over it still is; at exactly 24 hours it no longer is.
    accounts.clock.advance(24 * HOUR - 1)
    expect(finish(body)).toEqual({ record: body.keyBundle, syncSeq, replayed: true })
    expect(accounts.sessionOf(other)).toBeDefined()
    accounts.clock.advance(1)
    // Once forgotten, the request is treated as new, and its `ifRevision` of 0 no longer fits the
    // stored revision 1.
    expect(() => finish(body)).toThrow(RevisionConflictError)
  })

  it('is not mistaken for another change under the same idempotency key', () => {
    finish({ ...changeTo({ password: 'new password' }), idempotencyKey })
    // Revision 2 follows the stored bundle correctly, so only the reused key can be the reason for
    // the refusal.
    const another = { ...changeTo({ password: 'newer password' }, 2), idempotencyKey }
    expect(refusal(() => finish(another))).toBe(
      '409 idempotency_key_reused: this idempotency key was used for a different request',
    )
  })
})
