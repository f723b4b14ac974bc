/*
 * Runs the flows for a server without accounts against a real test server: making the first vault,
 * unlocking it, and resetting it with the Recovery Key. The tests share one server, so they share
 * one vault and must run in order. The second makes the vault and keeps its key in `recoveryKey`,
 * the next two unlock it, and the last replaces both password and key. Each `start()` opens a
 * fresh page on that same server, and this is how one test can play several devices.
 */
import { afterAll, afterEach, beforeAll, expect, it, vi } from 'vitest'
import { proofOf, startTestServer, type TestServer } from '../../../../server/test/test-server.ts'
import { changeVaultPassword } from '../account/change-vault-password.ts'
import { checkVaultPassword } from '../account/reunlock.ts'
import { lockVault } from '../lock-vault.ts'
import { refreshVault } from '../sync/refresh-vault.ts'
import { aNetwork, aWebVault, PASSWORD } from '../test/a-web-vault.ts'
import { createNewVault, finishRecoveryKit } from './create-new-vault.ts'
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
// The network is shared by the whole file, so a cut or a lost answer must not reach into the next
// test.
afterEach(() => network.mend())

const start = () => aWebVault({ url: server.url, token })
const loseAnswer = () => network.loseAnswers((path) => path === '/api/key-bundle')

const password = PASSWORD
let recoveryKey: string

// This page gets the server as it is, without the `token` that `start` adds.
it('says so when the page lacks the token', async () => {
  const web = await aWebVault(server)
  expect(web.shown()).toBe("error: The server doesn't accept this page's token.")
})

it('makes the first vault, and shows its Recovery Key also when the answer was lost', async () => {
  const web = await start()
  expect(web.shown()).toBe('setup')
  loseAnswer()
  await createNewVault(web.app, password)
  expect(web.shown()).toContain('setup: ')

  network.mend()
  // The same call with the same password has to get through to the kit, whatever the first try
  // left on the server.
  await createNewVault(web.app, password)
  recoveryKey = web.recoveryKey()
  await finishRecoveryKit(web.app)
  await web.complete()
  expect(web.shown()).toBe('unlocked')
})

it('unlocks again after a lock, and counts only a wrong password as a failed try', async () => {
  const { app, shown } = await start()
  expect(shown()).toBe('locked')
  await expect(unlockWithPassword(app, 'wrong')).resolves.toBe(false)
  expect(shown()).toBe('locked: That vault password could not unlock this vault.')

  network.cut(() => true)
  // An unlock has three results: true, false for a password that was tried and failed, and
  // 'not-tried' when something else stopped it.
  await expect(unlockWithPassword(app, password)).resolves.toBe('not-tried')
  expect(shown()).toBe("locked: The server can't be reached. Check your connection and try again.")
  expect(app.unlocked).toBeNull()

  network.mend()
  await expect(unlockWithPassword(app, password)).resolves.toBe(true)
  lockVault(app, { user: true })
  expect(shown()).toBe('locked')
  await expect(unlockWithPassword(app, password)).resolves.toBe(true)
})

it('does not blame the password for a damaged key bundle', async () => {
  const { app, shown } = await start()
  const sync = app.api.sync.bind(app.api)
  // Spoils the salt only in the answers to this one page. The server keeps the good bundle, so the
  // next test can still unlock.
  vi.spyOn(app.api, 'sync').mockImplementation(async () => {
    const answer = await sync()
    for (const { entityType, record } of answer.changes) if (entityType === 'userKeyBundle') record.salt = '?'
    return answer
  })
  await expect(unlockWithPassword(app, password)).resolves.toBe('not-tried')
  expect(shown()).toContain('not because of your password')
})

it('gets a new password and a new Recovery Key by the old one', async () => {
  const elsewhere = await start()
  await unlockWithPassword(elsewhere.app, password)

  const web = await start()
  const next = `${password}!`
  loseAnswer()
  await resetLocalVaultWithRecoveryKey(web.app, recoveryKey, next)
  network.mend()
  // The old key is typed again. If the first reset took effect, that key opens nothing any more,
  // and the flow has to go on with `next` instead.
  await resetLocalVaultWithRecoveryKey(web.app, recoveryKey, next)
  expect(web.recoveryKey()).not.toBe(recoveryKey)

  // A session that is already open keeps its keys, and so it goes on with the old password.
  await refreshVault(elsewhere.app)
  await expect(checkVaultPassword(elsewhere.app, password)).resolves.toBe(true)
  await expect(checkVaultPassword(elsewhere.app, next)).resolves.toBe(false)
  // This session has just refused `next` as its password, yet the message must name the other
  // device and not a wrong password.
  await expect(changeVaultPassword(elsewhere.app, next, 'never used')).rejects.toThrow('changed on another device')
  lockVault(elsewhere.app)
  // The lock drops the old keys, so from here on only the new password counts.
  await expect(unlockWithPassword(elsewhere.app, password)).resolves.toBe(false)
  await expect(unlockWithPassword(elsewhere.app, next)).resolves.toBe(true)

  const other = await start()
  await resetLocalVaultWithRecoveryKey(other.app, recoveryKey, 'never used')
  expect(other.shown()).toBe('locked: That Recovery Key could not open this vault.')

  // This page has read the vault before it got the Recovery Key that is typed now.
  const stale = await start()
  // Replaces the key once more after `stale` has started. The reset on `stale` works only because
  // it reads the remote state again before it uses the typed key.
  await resetLocalVaultWithRecoveryKey(other.app, web.recoveryKey(), next)
  await resetLocalVaultWithRecoveryKey(stale.app, other.recoveryKey(), next)
  expect(stale.recoveryKey()).not.toBe(other.recoveryKey())
})
