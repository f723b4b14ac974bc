/*
 * Takes one vault through its life on a server without accounts: made, given another password,
 * locked and unlocked, then reset by its Recovery Key. The tests share one server and the
 * `password` and `recoveryKey` variables, so each builds on what the earlier ones stored, and
 * their order matters. Each `start()` gives another web vault on that same server.
 */
import { afterAll, afterEach, beforeAll, expect, it } from 'vitest'
import { proofOf, startTestServer, type TestServer } from '../../../../../server/test/server.ts'
import { update } from '../../app.ts'
import { refreshVault } from '../../refresh/refresh-vault.ts'
import { checkVaultPassword } from '../../reunlock.ts'
import { aNetwork, aWebVault, PASSWORD } from '../../test/a-web-vault.ts'
import { lockVault } from '../lock-vault.ts'
import { createNewVault, editOnboardingPassword, finishRecoveryKit } from './create-new-vault.ts'
import { resetLocalVaultWithRecoveryKey } from './recover-vault.ts'
import { unlockWithPassword } from './unlock-vault.ts'

// A server without accounts, which knows everybody by the one development token.
const token = proofOf('').authorization.replace('Bearer ', '')
const network = aNetwork()
let server: TestServer

beforeAll(async () => {
  server = await startTestServer()
})
afterAll(() => server.stop())
// A test that fails halfway would otherwise leave its broken network to the next one.
afterEach(() => network.mend())

const start = () => aWebVault({ url: server.url, token })
/**
 * Hits the key bundle path alone, so other requests still get their answers.
 */
const loseAnswer = () => network.loseAnswers((path) => path === '/api/key-bundle')

/**
 * Follows what the server holds: the second test appends '!', and the later ones go on with that
 * value.
 */
let password = PASSWORD
let recoveryKey: string

it('makes the first vault, and shows its Recovery Key also when the answer was lost', async () => {
  const web = await start()
  expect(web.shown()).toBe('setup')
  loseAnswer()
  await createNewVault(web.app, password)
  // The view stays on setup, with an error behind the colon.
  expect(web.shown()).toContain('setup: ')

  network.mend()
  await createNewVault(web.app, password)
  recoveryKey = web.recoveryKey()
  await finishRecoveryKit(web.app)
  await web.complete()
  expect(web.shown()).toBe('unlocked')
})

it('changes the password of a vault just made, and comes back to its Recovery Key', async () => {
  const web = await start()
  await unlockWithPassword(web.app, password)
  const kit = { recoveryKey, newVaultPassword: password }
  // Puts the page back on the password step by hand, since unlocking without new secrets ends at
  // 'unlocked'.
  update(web.app, { place: { view: 'setup', step: 'create', kit } })
  password = `${password}!`
  await editOnboardingPassword(web.app, password)
  // Only the password in the kit is new. The Recovery Key stays good, and the last test relies on
  // it.
  expect(web.state().place).toEqual({ view: 'recovery-kit', kit: { recoveryKey, newVaultPassword: password } })
})

it('unlocks again after a lock, and counts only a wrong password as a failed try', async () => {
  const { app, shown } = await start()
  expect(shown()).toBe('locked')
  await expect(unlockWithPassword(app, 'wrong')).resolves.toBe(false)
  expect(shown()).toBe('locked: That vault password could not unlock this vault.')

  // The right password still opens the records already read, but the load after it fails. The
  // session is then given up, which is why `app.unlocked` is null.
  network.cut(() => true)
  await expect(unlockWithPassword(app, password)).resolves.toBe('not-tried')
  expect(shown()).toBe("locked: The server can't be reached. Check your connection and try again.")
  expect(app.unlocked).toBeNull()

  network.mend()
  await expect(unlockWithPassword(app, password)).resolves.toBe(true)
  lockVault(app, { user: true })
  expect(shown()).toBe('locked')
  await expect(unlockWithPassword(app, password)).resolves.toBe(true)
})

it('gets a new password and a new Recovery Key by the old one', async () => {
  const elsewhere = await start()
  await unlockWithPassword(elsewhere.app, password)

  const web = await start()
  const next = `${password}!`
  loseAnswer()
  await resetLocalVaultWithRecoveryKey(web.app, recoveryKey, next)
  network.mend()
  // Repeats the reset with the old key, although the first try may already have replaced it on the
  // server.
  await resetLocalVaultWithRecoveryKey(web.app, recoveryKey, next)
  expect(web.recoveryKey()).not.toBe(recoveryKey)

  // A session goes on with the keys, and so with the password, that it was opened with.
  await refreshVault(elsewhere.app)
  await expect(checkVaultPassword(elsewhere.app, password)).resolves.toBe(true)
  await expect(checkVaultPassword(elsewhere.app, next)).resolves.toBe(false)

  // A new page holds no secrets from the reset, so the old key meets the replaced key bundle and
  // is turned down.
  const other = await start()
  await resetLocalVaultWithRecoveryKey(other.app, recoveryKey, 'never used')
  expect(other.shown()).toBe('locked: That Recovery Key could not open this vault.')
})
