/*
 * Runs changes of the password and the Recovery Key against real test servers while requests or
 * answers get lost, other devices interfere or time passes. Nearly all tests share one account and
 * one server, and they must run in the order written: each leaves its result in `password` and,
 * where a later test needs it, in `recoveryKey`. The helpers lock and sign in with these values,
 * so a test that changes the password without recording it breaks those after it.
 */
import { generateTotp } from '@orvane-tavra/web-core'
import { afterAll, afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { startAccountServer } from '../../../../server/test/account-server.ts'
import { proofOf, startTestServer } from '../../../../server/test/test-server.ts'
import type { App } from '../app.ts'
import { createNewVault, finishRecoveryKit } from '../entry/create-new-vault.ts'
import { signInWithRecoveryKey } from '../entry/recover-vault.ts'
import { submitSignIn } from '../entry/sign-in-flow.ts'
import { lockVault } from '../lock-vault.ts'
import { setUnsaved } from '../open-vault/selection.ts'
import { refreshVault } from '../sync/refresh-vault.ts'
import { aNetwork, aWebVault, PASSWORD } from '../test/a-web-vault.ts'
import { changeVaultPassword } from './change-vault-password.ts'
import { replaceRecoveryKey } from './replace-recovery-key.ts'
import { confirmTwoStep, setUpTwoStep } from './two-step-settings.ts'
import { recoveryKeyState, rememberConfirmed } from './unconfirmed-recovery-key.ts'
import { removeUnlockPasskey } from './unlock-passkeys.ts'

const email = 'ada@example.org'
const UNKNOWN = "The server's answer got lost, so the change may or may not have been saved. Try again to find out."

const network = aNetwork()
let server: Awaited<ReturnType<typeof startAccountServer>>
let ada: Awaited<ReturnType<typeof aWebVault>>

// Ada's current password and Recovery Key: the tests change them one after another.
let password = PASSWORD
let recoveryKey: string

beforeAll(async () => {
  server = await startAccountServer()
  ada = await aWebVault(server)
})
afterAll(() => server.stop())
// So much time passes that no rate limit of an earlier test still holds.
beforeEach(() => server.clock.advance(15 * 60_000))
// A test that fails halfway would otherwise leave its broken network to the next one.
afterEach(() => network.mend())

/**
 * Only the request that completes a change is disturbed. The sign-ins and reads before it go
 * through, so each failure falls at the point where the outcome is unknown.
 */
const isFinish = (path: string) => path === '/api/auth/credentials/finish'
const loseAnswer = () => network.loseAnswers(isFinish)
const loseRequest = () => network.cut(isFinish)

/** Gives the browser a working storage, and returns what is in it. */
function giveStorage() {
  const stored = new Map<string, string>()
  // Each call starts with an empty map, so nothing that an earlier test stored is found.
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, text: string) => stored.set(key, text),
  })
  return stored
}

/** Only the Recovery Key that the server has registered signs in. */
async function expectInForce(key: string) {
  const accounts = await ada.app.loadAccounts()
  await expect(accounts.loginWithRecoveryKey({ email, recoveryKey: key })).resolves.toBeDefined()
}

/** Replaces the Recovery Key as the person does it: they type their password, which they are asked for just once. */
async function replaceKey() {
  const { state, passwordPrompt } = ada.app
  let prompts = 0
  // Plays the person: whenever the state shows a password request, it is answered with the current
  // password. Only answers that settle a request are counted. `finally(stop)` ends this also when
  // the replacement fails, so that a second call doesn't answer twice.
  const stop = state.subscribe(() => {
    const { passwordRequestId } = state.get().open
    if (passwordRequestId && passwordPrompt.settle(passwordRequestId, password)) prompts++
  })
  await replaceRecoveryKey(ada.app).finally(stop)
  expect(prompts).toBe(1)
}

async function signInAgain() {
  // Locking first drops what the open page held, so the tests after it see only what a fresh
  // sign-in brings back.
  lockVault(ada.app, { user: true })
  await submitSignIn(ada.app, { email, password })
  expect(ada.shown()).toBe('unlocked')
}

it("shows a new vault's Recovery Key with the next sign-in when the answer was lost", async () => {
  loseAnswer()
  await ada.signUp(email)
  expect(ada.shown()).toBe(`signin: ${UNKNOWN}`)

  network.mend()
  await submitSignIn(ada.app, { email, password })
  // The server had saved the change although its answer was lost, so the key shown now must be the
  // registered one. The next line proves it by signing in with it.
  recoveryKey = ada.recoveryKey()
  await expectInForce(recoveryKey)
  await finishRecoveryKit(ada.app)
  await ada.complete()
  expect(ada.shown()).toBe('unlocked')
})

it('shows a replaced Recovery Key with the next try when the request never arrived', async () => {
  await signInAgain()
  loseRequest()
  // The message is the same as for a lost answer, because the browser can't tell whether the
  // request arrived.
  await expect(replaceKey()).rejects.toThrow(UNKNOWN)
  expect(ada.shown()).toBe('unlocked')

  network.mend()
  await replaceKey()
  recoveryKey = ada.recoveryKey()
  await expectInForce(recoveryKey)
})

it('shows a replaced Recovery Key before another change is made', async () => {
  await signInAgain()
  loseAnswer()
  await expect(replaceKey()).rejects.toThrow(UNKNOWN)
  network.mend()
  // A wrong password must not bring up the waiting Recovery Key, so the vault stays as it was.
  await expect(changeVaultPassword(ada.app, 'wrong', 'never used')).rejects.toThrow('password is incorrect')
  expect(ada.shown()).toBe('unlocked')
  // The right password shows the waiting key, but the password change itself is refused.
  // `password` therefore stays as it is.
  await expect(changeVaultPassword(ada.app, password, 'never used')).rejects.toThrow('Keep it first')
  recoveryKey = ada.recoveryKey()
  await expectInForce(recoveryKey)
})

it('knows with the next try that a new password was saved after all', async () => {
  await signInAgain()
  loseAnswer()
  const next = `${password}!`
  await expect(changeVaultPassword(ada.app, password, next)).rejects.toThrow(UNKNOWN)
  network.mend()
  // `password` is still the old one here. The call succeeds because the key bundle of the first
  // try already opens with `next`, which is checked before the current password.
  await changeVaultPassword(ada.app, password, next)
  password = next
  await signInAgain()
})

it.each([
  ['the answer was lost', loseAnswer],
  ['the request never arrived', loseRequest],
])('completes a recovery with the next try when %s', async (_case, fail) => {
  lockVault(ada.app, { user: true })
  fail()
  const next = `${password}!`
  await signInWithRecoveryKey(ada.app, email, recoveryKey, next)
  expect(ada.shown()).toBe(`signin: ${UNKNOWN}`)

  network.mend()
  // The kept secrets belong to one account: another email gets the ordinary refusal and must not
  // use them up. A different new password is refused too, since the kept key bundle was made with
  // the first. Only the same email, key and password complete the recovery.
  await signInWithRecoveryKey(ada.app, 'ben@example.org', recoveryKey, next)
  expect(ada.shown()).toBe("signin: That email and Recovery Key don't match an account.")
  await signInWithRecoveryKey(ada.app, email, recoveryKey, 'another one')
  expect(ada.shown()).toContain('Type the new password that you chose the first time.')
  await signInWithRecoveryKey(ada.app, email, recoveryKey, next)
  expect(ada.recoveryKey()).not.toBe(recoveryKey)
  // Both rows run through here, so the password grows by one "!" with each.
  password = next
  recoveryKey = ada.recoveryKey()
  await expectInForce(recoveryKey)
})

it.each<[string, (elsewhere: App) => Promise<unknown>]>([
  [
    'the passkeys',
    async ({ api, unlocked }) => {
      const keyBundle = (await api.getKeyBundle())!
      const passkey = { credentialId: 'p'.repeat(16), prfOutput: new Uint8Array(32), prfSalt: new Uint8Array(32) }
      unlocked!.reunlock?.arm(password)
      const changed = await unlocked!.session.addPasskeyUnlock(keyBundle, passkey)
      // The second argument is the revision that the change was built on. With a stored revision
      // of 5, the changed bundle carries 6 and is put with 5. Taking the passkey away again leaves
      // none behind for later tests, yet the bundle has moved on.
      await api.putKeyBundle(changed, keyBundle.revision)
      await api.putKeyBundle(unlocked!.session.removePasskeyUnlock(changed, passkey.credentialId), changed.revision)
    },
  ],
  [
    'the password, which ends the sessions of all others',
    async (elsewhere) => {
      await changeVaultPassword(elsewhere, password, `${password}!`)
      password = `${password}!`
    },
  ],
])('blames no Recovery Key when another device has changed %s meanwhile', async (_keys, changeKeys) => {
  const elsewhere = await aWebVault(server)
  await submitSignIn(elsewhere.app, { email, password })
  lockVault(ada.app, { user: true })
  const accounts = await ada.app.loadAccounts()
  // Bound before the spy takes its place, so that the real method can still be called with its own
  // object.
  const changeCredentials = accounts.changeCredentials.bind(accounts)
  // Slips the other device's change in between Ada's reading of the vault and her writing, which
  // makes her write come too late. It happens once; the next recovery reaches the real method
  // directly.
  vi.spyOn(accounts, 'changeCredentials').mockImplementationOnce(async (...change) => {
    await changeKeys(elsewhere.app)
    return changeCredentials(...change)
  })
  await signInWithRecoveryKey(ada.app, email, recoveryKey, 'never used')
  expect(ada.shown()).toBe('signin: Your vault changed on another device. Reload and try again.')

  // Read only now, so it is right in both rows: the second one has set a new password meanwhile.
  await signInWithRecoveryKey(ada.app, email, recoveryKey, password)
  recoveryKey = ada.recoveryKey()
})

it('shows the new Recovery Key although all else fails, and loads the vault once the key is saved', async () => {
  lockVault(ada.app, { user: true })
  let reads = 0
  // Counts only sync requests, as the path is compared first. The first read passes (1 > 1 is
  // false), and every one from the second on is cut, so the recovery succeeds but the vault can't
  // load afterwards.
  network.cut((path) => path === '/api/sync' && ++reads > 1)
  await signInWithRecoveryKey(ada.app, email, recoveryKey, password)
  expect(ada.recoveryKey()).not.toBe(recoveryKey)
  await finishRecoveryKit(ada.app)
  expect(ada.shown()).toBe("recovery-kit: The server can't be reached. Check your connection and try again.")

  network.mend()
  await finishRecoveryKit(ada.app)
  expect(ada.shown()).toBe('unlocked')
  await ada.complete()
})

it('shows a new Recovery Key only after the person has saved the item that they began meanwhile', async () => {
  giveStorage()
  await signInAgain()
  // Not awaited yet, so that the unsaved item appears while the replacement is still under way.
  const replacing = replaceKey()
  setUnsaved(ada.app, true)
  await replacing
  expect(ada.shown()).toBe('unlocked')
  expect(recoveryKeyState(ada.state().remote.keyBundle!)).toBe('unconfirmed')
  // Hides the outer `recoveryKey`, which keeps an older key from here on. The later tests take
  // theirs from the page instead.
  const { recoveryKey } = ada.state().newSecrets!
  setUnsaved(ada.app, false)
  // Must show the key that is already waiting, not make another one.
  await replaceKey()
  expect(ada.recoveryKey()).toBe(recoveryKey)
})

it('lets the person change everything hours after the sign-in, and asks for the password where it is needed', async () => {
  await signInAgain()
  const { app, state } = ada
  const passkey = { credentialId: 'a'.repeat(16), prfOutput: new Uint8Array(32), prfSalt: new Uint8Array(32) }
  const keyBundle = await app.unlocked!.session.addPasskeyUnlock(state().remote.keyBundle!, passkey)
  // An hour is well beyond the 10 minutes within which the server accepts a change after a
  // sign-in, so each change has to get its own proof.
  const later = () => server.clock.advance(60 * 60_000)

  later()
  // The bundle already carries the next revision, so the one that the server still holds is one
  // less.
  await app.api.putKeyBundle(keyBundle, keyBundle.revision - 1)
  await refreshVault(app)
  await removeUnlockPasskey(app, passkey.credentialId)
  expect(state().remote.keyBundle?.passkeys).toEqual([])

  const next = `${password}!`
  await changeVaultPassword(app, password, next)
  password = next

  later()
  await replaceKey()
  await expectInForce(ada.recoveryKey())
  await signInAgain()
})

it('changes the password and the Recovery Key after another device has changed the passkeys', async () => {
  await signInAgain()
  const { app, state } = ada
  /** Stores a key bundle with another passkey, and tells the open page nothing of it. */
  async function addPasskeyElsewhere(id: string) {
    const passkey = { credentialId: id.repeat(16), prfOutput: new Uint8Array(32), prfSalt: new Uint8Array(32) }
    // Reads the server's bundle and not the page's, which stays behind and so is out of date when
    // the change begins.
    const stored = await app.api.getKeyBundle()
    await app.api.putKeyBundle(await app.unlocked!.session.addPasskeyUnlock(stored!, passkey), stored!.revision)
  }
  // A session gets raw keys for the first passkey, which needs the password.
  app.unlocked!.reunlock?.arm(password)
  await addPasskeyElsewhere('a')
  const next = `${password}!`
  await changeVaultPassword(app, password, next)
  password = next

  await addPasskeyElsewhere('b')
  await replaceKey()
  await expectInForce(ada.recoveryKey())
  // Both passkeys survive only if each change was built on the newest bundle. One built on the
  // page's own copy would have lost the passkey added elsewhere.
  expect(state().remote.keyBundle?.passkeys).toHaveLength(2)
})

it('blames no email address after the password was changed on another device, which has ended this session', async () => {
  await signInAgain()
  const elsewhere = await aWebVault(server)
  await submitSignIn(elsewhere.app, { email, password })
  const next = `${password}!`
  await changeVaultPassword(elsewhere.app, password, next)
  // The old password was typed correctly, so the error must speak of the lock and not of a wrong
  // password.
  await expect(changeVaultPassword(ada.app, password, 'never used')).rejects.toThrow('vault is locked')
  expect(ada.shown()).toBe('signin: You were signed out. Sign in again to continue.')
  password = next
})

it('knows after a lock that the new Recovery Key was never confirmed, also when the next one is refused', async () => {
  const stored = giveStorage()
  const isMissing = () => recoveryKeyState(ada.state().remote.keyBundle!) === 'unconfirmed'
  await signInAgain()
  // Marks the present key as confirmed, so that the later "unconfirmed" can only come from the
  // replacement.
  rememberConfirmed(ada.state().remote.keyBundle!)
  expect(isMissing()).toBe(false)
  await replaceKey()
  const lostKey = ada.recoveryKey()
  // Locks before the kit is finished, so the new key was shown but never confirmed.
  await signInAgain()
  expect(isMissing()).toBe(true)

  const { secret } = await setUpTwoStep(ada.app)
  // The code is made for the server's clock, which the tests have moved far ahead of the real one.
  await confirmTwoStep(ada.app, generateTotp(secret, { timestamp: server.clock.now() }).token)
  server.clock.advance(15 * 60_000)
  // With two-step on, the typed password alone no longer renews the sign-in, and 15 minutes are
  // more than the 10 allowed.
  await expect(replaceKey()).rejects.toThrow('For your safety, lock and sign in again')
  expect(isMissing()).toBe(true)
  // Looking for the first nine characters also finds a key of which only the beginning was stored.
  for (const text of stored.values()) expect(text).not.toContain(lostKey.slice(0, 9))
})

it('keeps a new Recovery Key while something else than the server answers whether it was stored', async () => {
  const local = await startTestServer()
  // The helper gives a whole header, while the vault wants the bare token.
  const token = proofOf('').authorization.replace('Bearer ', '')
  const { app, ...web } = await aWebVault({ url: local.url, token })
  const isKeyBundle = (path: string) => path === '/api/key-bundle'
  network.loseAnswers(isKeyBundle)
  await createNewVault(app, PASSWORD)
  network.mend()
  const made = web.state().newSecrets!
  // One body is no JSON at all, the other is valid JSON that says nothing about a key bundle.
  // Neither may count as the server's word, so the secrets must stay the very same object.
  for (const body of ['<h1>Sign in to the network</h1>', '{}']) {
    vi.spyOn(app.api, 'fetch').mockResolvedValueOnce(new Response(body))
    await createNewVault(app, PASSWORD)
    expect(web.shown()).toBe('setup: The answer did not come from the vault server.')
    expect(web.state().newSecrets).toBe(made)
  }
  // Now the real server answers, and the key from the first try is shown, not a new one.
  await createNewVault(app, PASSWORD)
  expect(web.recoveryKey()).toBe(made.recoveryKey)
  await local.stop()
})
