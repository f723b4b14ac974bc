/*
 * Runs several account services over one store, each with its own server setup or two-step key,
 * and checks which secrets the shared database accepts. A setup is tested twice over: through what
 * a service refuses or allows, and through `isServerSetupOf`, which reads the same database
 * directly. The first sign-up or proving sign-in stores a digest, and later steps depend on it, so
 * the order of calls within each test matters.
 */
import { TOTP } from 'otpauth'
import { beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'
import { registering } from '../../test/opaque-client.ts'
import { aKeyBundle } from '../store/test/records.ts'
import { assertKeyBundleRecord } from '../validate/vault-records.ts'
import { AccountService } from './account-service.ts'
import { isServerSetupOf, isTwoStepKeyOf } from './server-secrets.ts'
import { anAccountService, refusal, TWO_STEP_KEY } from './test/an-account-service.ts'

/**
 * What `refusal` gives for the error of `wrongSecret`: status, code and message in one string.
 * Where nothing is thrown, it gives "accepted".
 */
const WRONG_SECRET = '500 wrong_server_secret: this server runs with a wrong secret, so nothing was changed'

type Accounts = Pick<ReturnType<typeof anAccountService>, 'service' | 'sessionOf'>

/** Changes the password of whoever has this session. */
function changePassword({ service, sessionOf }: Accounts, issued: object, password: string) {
  // The password goes through both halves of the registration: the service answers the request,
  // and only from that answer can `recordFor` make the record to be stored. The bundle carries
  // revision 1 while `ifRevision` names 0, the one it replaces.
  const session = sessionOf(issued)
  const { registrationRequest, recordFor } = registering(password)
  const answer = service.credentialsStart(session, { password: registrationRequest })
  const keyBundle = aKeyBundle({ userId: session.accountId, revision: 1 })
  const body = { password: recordFor(answer.password!), keyBundle, ifRevision: 0 }
  service.credentialsFinish(session, body, assertKeyBundleRecord)
}

describe('two servers with different secrets on one database', () => {
  // Must differ from `TWO_STEP_KEY`, which `first` runs with, or the two-step test would have
  // nothing to tell apart.
  const otherKey = Buffer.alloc(32, 1).toString('base64')
  let setups: string[]
  let first: ReturnType<typeof anAccountService>
  let second: ReturnType<typeof anAccountService>
  beforeAll(() => {
    // Each refusal for a wrong secret also writes to `console.error`, which would clutter the test
    // output. Vitest calls the returned function once the tests of this block are done.
    const logged = vi.spyOn(console, 'error').mockImplementation(() => {})
    return () => logged.mockRestore()
  })
  beforeEach(() => {
    setups = [AccountService.createServerSetup(), AccountService.createServerSetup()]
    first = anAccountService({ serverSetup: setups[0] })
    // Taking the store of `first` puts both services on one database. That is also why only
    // `first.close` is handed back as the cleanup.
    second = anAccountService({ store: first.store, serverSetup: setups[1], twoFactorKey: otherKey })
    return first.close
  })
  // Answers in the order of `setups`, so `[true, false]` means that only the setup of `first` is
  // right.
  const whichAreRight = () => setups.map((setup) => isServerSetupOf(first.db, setup))

  it('keep to the one with which somebody has signed up first', async () => {
    // Without accounts any setup will do, since no password depends on one yet.
    expect(whichAreRight()).toEqual([true, true])
    const ada = await first.signUp('ada@example.org')
    expect(whichAreRight()).toEqual([true, false])
    await expect(second.signUp('eve@example.org')).rejects.toThrow('this server runs with a wrong secret')
    // Ada's session is in the shared database, so the second server finds it too, and what refuses
    // the change is the setup check alone.
    expect(refusal(() => changePassword(second, ada, 'new password'))).toBe(WRONG_SECRET)
    expect(first.signIn('ada@example.org')).toHaveProperty('sessionToken')
    // The address that the second server refused is still free, so the failed sign-up left no
    // account behind.
    expect(await first.signUp('eve@example.org')).toHaveProperty('sessionToken')

    // With no accounts left, the next sign-up doesn't compare digests but saves its own in row 1,
    // replacing any earlier one. So the right setup changes from the first to the second.
    first.db.exec('DELETE FROM accounts')
    await second.signUp('ben@example.org')
    expect(whichAreRight()).toEqual([false, true])
  })

  it('never finish what the other has begun', async () => {
    const email = 'ada@example.org'
    const { registrationRequest, recordFor } = registering('correct horse')
    const code = await first.mailedCode(email)
    const { signupId, registrationResponse } = first.service.signupRegister({ email, code, registrationRequest })
    const body = { signupId, registrationRecord: recordFor(registrationResponse) }
    // The refused attempt must not use the sign-up up: the same body is accepted afterwards by the
    // server that began it.
    expect(refusal(() => second.service.signupFinish(body))).toContain('signup_expired')
    expect(first.service.signupFinish(body)).toHaveProperty('sessionToken')
  })

  it('turn a second step on with one key only', async () => {
    const enable = ({ service, sessionOf, clock }: typeof first, issued: object) => {
      const { secret } = service.twoStepSetup(sessionOf(issued))
      // The code is made for the time of the test clock, because the service reads that clock and
      // not the real one.
      const code = new TOTP({ secret }).generate({ timestamp: clock.now() })
      return refusal(() => service.twoStepConfirm(sessionOf(issued), { code }))
    }
    // Both sign up with the first server, since the second would already be refused for its setup.
    // Here only the key should matter.
    const [ada, eve] = [await first.signUp('ada@example.org'), await first.signUp('eve@example.org')]
    expect(enable(first, ada)).toBe('accepted')
    expect(enable(second, eve)).toBe(WRONG_SECRET)
    // Ada's is the only second step turned on by now, so it alone decides: her sealed secret opens
    // with the first key and not with the other.
    expect([TWO_STEP_KEY, otherKey].map((key) => isTwoStepKeyOf(first.db, key))).toEqual([true, false])
    expect(enable(first, eve)).toBe('accepted')
  })
})

it('a vault from before the digest was kept is not lost to a wrong setup with which it was first started', async () => {
  await AccountService.ready()
  const [right, wrong] = [AccountService.createServerSetup(), AccountService.createServerSetup()]
  const { store, db, clock, ...before } = anAccountService({ serverSetup: right })
  before.signUpAsBefore('ada@example.org')
  const ben = before.signUpAsBefore('ben@example.org')
  // Together with accounts made the old way, this gives a database in which nothing tells yet
  // which setup is right.
  db.exec('DELETE FROM account_server_setup')

  function start(serverSetup: string) {
    // `CAN_TELL` wants credentials strictly older than the start. Without this millisecond, an
    // account changed just before would count as made during the new start.
    clock.advance(1)
    return anAccountService({ store, serverSetup, now: clock.now })
  }
  const mixedUp = start(wrong)
  expect(() => mixedUp.signIn('ada@example.org')).toThrow()
  // No digest is known, so `assertRight` lets the wrong setup pass. Eve's and Ben's passwords now
  // depend on the wrong one, Ada's still on the right one.
  await mixedUp.signUp('eve@example.org')
  changePassword(mixedUp, ben, 'new password')
  // Both were there before this start, but it has begun with the wrong setup too.
  const mixedUpAgain = start(wrong)
  expect(mixedUpAgain.signIn('eve@example.org')).toHaveProperty('sessionToken')
  expect(mixedUpAgain.signIn('ben@example.org', 'new password')).toHaveProperty('sessionToken')
  // Neither sign-in saved a digest: Eve and Ben have identifiers, and while Ada has none, only an
  // account like hers can prove a setup.
  expect([right, wrong].map((setup) => isServerSetupOf(db, setup))).toEqual([true, true])

  const mended = start(right)
  expect(() => mended.signIn('eve@example.org')).toThrow()
  // Ada still has no identifier, so her sign-in is the proof. It saves the digest of the right
  // setup, and from then on the wrong one is turned down.
  expect(mended.signIn('ada@example.org')).toHaveProperty('sessionToken')
  expect([right, wrong].map((setup) => isServerSetupOf(db, setup))).toEqual([true, false])
  store.close()
})
