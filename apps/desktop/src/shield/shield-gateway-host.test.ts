/*
 * Drives the gateway host through its contract, as the window and connected apps would, against
 * one account server that the tests share. Helpers build a host on that server, and the fixtures
 * here bring it to the point where OpenCode can call. From there a test changes one condition from
 * outside, such as a lock, another origin, a damaged file or a full disk, and checks what the
 * status, the apps and the calls then show. The server's clock runs on from test to test, so times
 * are compared with that clock and not with the real one.
 */
import { once } from 'node:events'
import { mkdir, rm, writeFile } from 'node:fs/promises'
import { createServer } from 'node:net'
import { join } from 'node:path'
import { createDurableRowsStore, type Transact } from '@orvane-tavra/durable-rows'
import { afterAll, beforeAll, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { startAccountServer } from '../../../server/test/account-server.ts'
import type { Sender } from '../runtime/desktop-runtime.ts'
import { createShieldGatewayHost } from './shield-gateway-host.ts'
import { loadCore, type ShieldHostOptions } from './shield-host.ts'
import { aShield } from './test/a-shield.ts'

let server: Awaited<ReturnType<typeof startAccountServer>>
beforeAll(async () => {
  server = await startAccountServer({ NODE_ENV: 'test' })
})
afterAll(() => server.stop())
// So much time passes that no rate limit of an earlier test still holds.
beforeEach(() => server.clock.advance(15 * 60_000))

/**
 * Compared with toEqual, so a status that also carries accessKeepOff doesn't match. Here accessOn
 * is false because of the lock, and not because the owner has switched access off.
 */
const LOCKED = { on: true, locked: true, accessOn: false, refusedSinceOff: 0 }
const UNLOCKED = { on: true, locked: false, accessOn: true, refusedSinceOff: 0 }
const UNLOCK_FIRST = new Error('Unlock Tavra first.')
/**
 * An origin at which no server is expected to answer. A vault can still be made for it, but an
 * unlock there fails.
 */
const NOBODY = 'http://127.0.0.1:1'

/** OpenCode is connected with a key of OpenAI's. */
async function aConnectedApp() {
  // The key is chosen before the app is connected. The first step that needs the owner asks for
  // the sign-in, so this setup already accounts for one call of promptUnlock.
  const desktop = await aShield(server)
  const { shield, addKey } = desktop
  await shield.setProviderKey('openai', await addKey('openai'))
  const { id } = await shield.connect({ app: 'opencode' })
  return { ...desktop, id }
}

// Unlocking

it('is locked until its owner signs in, when something needs that', async () => {
  const { shield, host, promptUnlock } = await aShield(server)
  // Nothing has asked for a vault yet, so none is running. The status below makes one without a
  // sign-in.
  expect(host.state()).toEqual({ unlocked: false, running: false })
  expect(await shield.status()).toEqual(LOCKED)
  expect(promptUnlock).not.toHaveBeenCalled()
  expect(await shield.setAccess(true)).toBe(true)
  // Access was switched on while locked, which has already led to the sign-in. This second unlock
  // finds the vault open and must not prompt again, hence one call in total.
  expect(await shield.unlock()).toBe(true)
  expect(promptUnlock).toHaveBeenCalledOnce()
  expect(await shield.status()).toEqual(UNLOCKED)
  expect(host.state()).toEqual({ unlocked: true, running: true })
})

it('says what is missing while there is no server', async () => {
  const { shield } = await aShield(server, { getOrigin: () => '' })
  const problem = 'Tavra has no server to sign in to yet.'
  expect(await shield.status()).toEqual({ on: false, problem })
  // An Error as the expectation compares the whole message, where a string would accept any
  // message that contains it. The status returns the sentence as its problem, and unlock rejects
  // with the same one.
  await expect(shield.unlock()).rejects.toThrow(new Error(problem))
})

it.each(['localhost', '[::1]'])('works with a server on this computer whose address begins with %s', async (host) => {
  const { shield, addKey } = await aShield(server, {
    getOrigin: () => server.url.replace('127.0.0.1', host),
    fetchImpl: (url, init) => fetch(url.replace('[::1]', '127.0.0.1'), init),
  })
  expect(await shield.status()).toEqual(LOCKED)
  expect(await shield.setProviderKey('openai', await addKey('openai'))).toBe(true)
})

it('opens one vault for all who ask at once, and tries again after a failure', async () => {
  const { options } = await aShield(server)
  // The first load fails, and later ones use the real function.
  const load = vi.fn(options.loadCore).mockRejectedValueOnce(new Error('no such file'))
  let origin = server.url
  const host = createShieldGatewayHost({ ...options, loadCore: load, getOrigin: () => origin })
  const { status } = host.contract
  const off = { on: false, problem: "Shield couldn't start. Restart Tavra." }
  // Both calls share one build, so one failed load answers both. The failure isn't kept: the next
  // pair starts a second build, which succeeds.
  expect(await Promise.all([status(), status()])).toEqual([off, off])
  expect(await Promise.all([status(), status()])).toEqual([LOCKED, LOCKED])
  // A new origin needs another vault, but the core stays loaded in the host. The loads are
  // therefore one that failed, one that succeeded and none for this origin: 2.
  origin = NOBODY
  expect(await status()).toEqual(LOCKED)
  expect(load).toHaveBeenCalledTimes(2)
  await host.close()
  expect(await status()).toMatchObject({ on: false })
})

it('works where there are no cloud tickets', async () => {
  const { options } = await aShield(server)
  // Takes the key out of the options altogether, where a later test passes it as undefined.
  const { cloud, ...others } = options
  const host = createShieldGatewayHost(others)
  expect(await host.contract.status()).toEqual(LOCKED)
  await host.close()
})

it('stays locked when the window is closed during the sign-in', async () => {
  const { shield, host, promptUnlock, signIn } = await aShield(server)
  // Kept outside the mock so that the outcome of the sign-in can be checked after the window has
  // closed.
  let signedIn: Promise<unknown> | undefined
  promptUnlock.mockImplementationOnce(async () => {
    // Not awaited on purpose: the prompt returns at once, which stands for a window closed while
    // the sign-in is still under way.
    signedIn = signIn()
  })
  await expect(shield.setAccess(true)).rejects.toThrow(UNLOCK_FIRST)
  await expect(signedIn).rejects.toThrow('Vault command unavailable.')
  expect(host.state()).toMatchObject({ unlocked: false })
  expect(await shield.unlock()).toBe(true)
})

it('asks for no password when a lock has come before the window is open', async () => {
  const { shield, host, promptUnlock } = await aShield(server)
  // Not awaited, so that the lock comes before the unlock has got as far as the window. The unlock
  // then resolves to false instead of rejecting.
  const unlocking = shield.unlock()
  host.lock()
  expect(await unlocking).toBe(false)
  expect(promptUnlock).not.toHaveBeenCalled()
})

it('lets the owner sign in again while an unlock that a lock has ended is still there', async () => {
  const { shield, host, promptUnlock, signIn } = await aShield(server)
  // Holds the first unlock window open until the test closes it.
  const windowClosed = Promise.withResolvers<undefined>()
  promptUnlock.mockReturnValueOnce(windowClosed.promise)
  const first = shield.unlock()
  // The lock has to wait for the first window. Without this line it could come too early, and no
  // window would open, as in the test before.
  await expect.poll(() => promptUnlock).toHaveBeenCalledOnce()
  host.lock()
  // The first window closes after the second sign-in has begun and before it is done. The end of
  // the old unlock must not spoil the new one: the second gives true, the first false.
  promptUnlock.mockImplementationOnce(async () => {
    const signedIn = signIn()
    windowClosed.resolve(undefined)
    await signedIn
  })
  expect(await shield.unlock()).toBe(true)
  expect(await first).toBe(false)
})

it('reads the owner’s settings again when that has failed during an unlock', async () => {
  const { shield, steps, promptUnlock } = await aShield(server)
  const { readSettings } = steps
  steps.readSettings = () => Promise.reject(new Error('storage_unreadable'))
  await expect(shield.unlock()).rejects.toThrow("Shield's local records aren't available.")
  // Connecting needs the same settings, so it fails with the same sentence and not with a request
  // for a password.
  await expect(shield.connect({ app: 'opencode' })).rejects.toThrow("Shield's local records aren't available.")
  steps.readSettings = readSettings
  expect(await shield.unlock()).toBe(true)
  // Two unlocks and one connect have needed the owner, but one sign-in was enough: a failed read
  // of the settings doesn't undo it.
  expect(promptUnlock).toHaveBeenCalledOnce()
})

it.each([
  ['another command', 'items.list', true],
  ['a sign-in before there is a vault', 'signIn', false],
])('refuses %s from the unlock window', async (_what, command, isRunning) => {
  const { host, shield } = await aShield(server)
  // The status makes the vault. Without it, the first case would be refused for want of a vault,
  // and the command itself would go untested.
  if (isRunning) await shield.status()
  await expect(host.dispatchUnlock({} as Sender, command, {})).rejects.toThrow('Refused.')
})

it.each([
  ['settings', '[{"ownerId"', 'you then choose your keys and connect your apps again'],
  ['settings', '[null]', 'you then choose your keys and connect your apps again'],
  ['budget', '[{}]', 'what your AI apps have used today then counts as nothing'],
  ['audit', '\0\0', "the list of your AI apps' calls is then empty"],
  ['freshness', '[{}]', 'nothing else is lost'],
])('says at once that its file of %s is damaged (%j), and works again without it', async (name, contents, lost) => {
  const { shield, options, promptUnlock } = await aShield(server)
  const file = join(options.dataDir, `shield-${name}.json`)
  // The file has to be there before the host makes its first vault, so the test makes the folder
  // itself.
  await mkdir(options.dataDir, { recursive: true })
  // The contents fail at different points. For the settings, the first text isn't complete JSON,
  // while [null] can be parsed and fails when the owner's row is looked up in it.
  await writeFile(file, contents)
  const { problem } = await shield.status()
  expect(problem).toMatch(/^Shield's local records aren't available\. Restart Tavra\./)
  expect(problem).toContain(`delete shield-${name}.json in its folder shield-gateway: ${lost}.`)
  expect(promptUnlock).not.toHaveBeenCalled()
  // The same host recovers: a vault that couldn't be made isn't kept, so the next status tries
  // again and finds no file, which counts as nothing stored.
  await rm(file)
  expect(await shield.status()).toEqual(LOCKED)
  expect(await shield.unlock()).toBe(true)
})

it('says that the disk is full, or that this system has no locks for its files', async () => {
  // Read at the moment of each failure, so that the same store can fail for another reason later
  // in the test.
  let code = 'ENOSPC'
  const failing: Transact = () => Promise.reject(Object.assign(new Error(), { code }))
  // Reading works and gives no rows, so it is the writes that fail.
  const makeStore = () => Object.assign(failing, { read: async () => [] })
  const { shield } = await aShield(server, { makeStore })
  expect(await shield.status()).toMatchObject({ on: false, problem: expect.stringContaining('disk is full') })
  code = 'storage_lock_unsupported'
  expect(await shield.status()).toMatchObject({ problem: "Shield doesn't work on this system yet." })
})

// Locking

it('ends every app’s access at a lock, and notes when that was', async () => {
  const { host, shield, id, callAsOpenCode } = await aConnectedApp()
  expect((await callAsOpenCode()).status).toBe(200)
  // Taken before the lock, while the clock stands still, so it must equal the time that the lock
  // notes.
  const lockedAt = new Date(server.clock.now()).toISOString()
  const noted = host.lock()
  // Checked before the note is awaited: the lock itself is complete when lock() returns, and the
  // promise covers just the note on the disk.
  expect(host.state().unlocked).toBe(false)
  await expect(callAsOpenCode()).rejects.toThrow()
  await noted

  // The page locks itself, too, and its end is another lock.
  server.clock.advance(60_000)
  // Nobody is unlocked any more, so this lock writes no note, and the end stays a minute earlier
  // than the clock.
  await host.lock()
  expect(await shield.status()).toEqual(LOCKED)
  await shield.unlock()
  expect(await shield.apps()).toMatchObject([{ id, expiresAt: lockedAt }])
  // This lock does have an owner and writes again, but a connection that has already ended keeps
  // its first time.
  await host.lock()
  await shield.unlock()
  expect(await shield.apps()).toMatchObject([{ id, expiresAt: lockedAt }])
})

it('shows the owner’s apps while locked, but to nobody after a sign-out', async () => {
  const { host, shield, id } = await aConnectedApp()
  // A lock alone keeps the last owner in mind, which is why the lists can still be shown without a
  // sign-in.
  host.lock()
  expect(await shield.apps()).toMatchObject([{ id }])
  expect(await shield.providerKeys()).toMatchObject({ openai: expect.any(String) })
  await shield.unlock()
  // The order in which the app does it.
  host.endCloud('sign_out')
  host.lock()
  expect(await shield.apps()).toEqual([])
  expect(await shield.providerKeys()).toMatchObject({ openai: null })
  await expect(shield.revoke(id)).rejects.toThrow(UNLOCK_FIRST)
})

// Another server

it('uses no vault that was being made for the server before', async () => {
  let origin = NOBODY
  const { shield } = await aShield(server, {
    // The origin changes in the middle of the build, while the core loads. An unlock on the vault
    // begun for the old origin would fail, so true shows that one for the new origin was used.
    getOrigin: () => origin,
    loadCore() {
      origin = server.url
      return loadCore()
    },
  })
  expect(await shield.unlock()).toBe(true)
})

it('forgets apps and access of the server before', async () => {
  let origin = server.url
  const { host, shield, addKey } = await aShield(server, { getOrigin: () => origin })
  await shield.setProviderKey('openai', await addKey('openai'))
  await shield.connect({ app: 'opencode' })
  await shield.setAccess(false, { keepOff: 'hour' })
  host.lock()
  origin = NOBODY
  // The last owner belongs to the other server, so there is nobody whose apps could be shown.
  expect(await shield.apps()).toEqual([])
  // There is no accessKeepOff here: closing the vault of a server that is no longer chosen also
  // drops the choice to keep access off. That is why access is on again after the return below.
  expect(await shield.status()).toEqual(LOCKED)
  await expect(shield.unlock()).rejects.toThrow()
  origin = server.url
  await shield.unlock()
  expect(await shield.status()).toEqual(UNLOCKED)
})

// Access

it('keeps apps out while access is off, counts them, and lets them in again with the same token', async () => {
  const { shield, callAsOpenCode } = await aConnectedApp()
  // Access that goes off in the middle of an answer ends that call, too.
  await (await callAsOpenCode()).text()
  expect(await shield.setAccess(false, { keepOff: 'morning' })).toBe(true)
  const refused = await callAsOpenCode()
  // The app gets an HTTP answer with a reason, unlike at a lock, where its call fails altogether.
  expect([refused.status, await refused.text()]).toEqual([423, expect.stringContaining('access_off')])
  const off = { on: true, locked: false, accessOn: false, accessKeepOff: 'morning', refusedSinceOff: 1 }
  // Polled, since the count may follow the answer. One call was refused, so it is 1, and switching
  // access on sets it back to 0.
  await expect.poll(shield.status).toEqual(off)
  expect(await shield.setAccess(true)).toBe(true)
  expect((await callAsOpenCode()).status).toBe(200)
  expect(await shield.status()).toEqual(UNLOCKED)
})

it('stays off through a lock, and changes nothing while locked', async () => {
  const { host, shield } = await aShield(server)
  await shield.unlock()
  // Without keepOff, access stays off until the owner switches it on, which the status shows as
  // manual.
  await shield.setAccess(false)
  await host.lock()
  // Resolves to true, yet the choice of an hour isn't taken over: the status below still says
  // manual.
  expect(await shield.setAccess(false, { keepOff: 'hour' })).toBe(true)
  expect(await shield.status()).toEqual({ ...LOCKED, accessKeepOff: 'manual' })
  await shield.unlock()
  expect(await shield.status()).toMatchObject({ accessOn: false, accessKeepOff: 'manual' })
  await expect(shield.setAccess('on' as never)).rejects.toThrow("That isn't a valid request.")
})

// What isn't switched on

it('offers no cloud tickets and no browser for agents', async () => {
  const { options } = await aShield(server)
  // Agents' browser sessions depend on the cloud offer as well, so leaving out this one option
  // switches off both.
  const host = createShieldGatewayHost({ ...options, cloud: undefined })
  // Registered at once, so that the host is closed even if an expectation below fails.
  onTestFinished(host.close)
  const shield = host.contract
  expect(await shield.status()).toEqual(LOCKED)
  expect(await shield.pending()).toEqual([])
  await expect(shield.answer('id', 'allow')).rejects.toThrow('There is nothing waiting for an answer.')
  await expect(shield.createCloudTicket({} as never)).rejects.toThrow("Cloud tickets aren't switched on.")
  expect(await shield.browserSessions()).toEqual({ on: false, sessions: [], requests: [], activity: [] })
  for (const method of [shield.endBrowserSession, shield.answerBrowser, shield.createBrowserSession]) {
    await expect(method({}, '')).rejects.toThrow("The Tavra browser isn't switched on.")
  }
})

it.each<[string, Partial<Record<keyof ShieldHostOptions, unknown>>]>([
  ['Absolute data directory required', { dataDir: 'shield-gateway' }],
  ['getOrigin required', { getOrigin: undefined }],
  ['isUnlockSender required', { isUnlockSender: true }],
  ['config launcher required', { launcher: { write() {} } }],
])('isn’t made without all that it needs: %s', (sentence, changes) => {
  // A complete set of options, from which each case spoils one. The functions can be empty because
  // making a host calls none of them.
  const functions = { getOrigin() {}, loadCore() {}, promptUnlock() {}, isUnlockSender() {} }
  const options = { dataDir: '/tmp', launcher: { write() {}, detect() {}, paths: {} }, ...functions }
  // Shows first that the unchanged options are accepted, so the error below can come from nothing
  // but the change.
  expect(createShieldGatewayHost(options as never).state()).toEqual({ unlocked: false, running: false })
  expect(() => createShieldGatewayHost({ ...options, ...changes } as never)).toThrow(new TypeError(sentence))
})

/** OpenCode is connected, and the disk can be full for one of the host's records. */
async function aConnectedAppOnADisk(record: 'budget' | 'audit' | 'freshness') {
  // An object and not a plain boolean, since the store and the test must see the same value after
  // the fixture has returned it.
  const disk = { isFull: false }
  const desktop = await aShield(server, {
    makeStore(file) {
      const store = createDurableRowsStore({ file })
      const write: Transact = async (change) => {
        // Checked at each write, so a store that is already in use can fail and then work again.
        // Stores of other files go on writing.
        if (disk.isFull && file.endsWith(`shield-${record}.json`)) throw Object.assign(new Error(), { code: 'ENOSPC' })
        return store(change)
      }
      return Object.assign(write, { read: store.read })
    },
  })
  const { shield, addKey, callAsOpenCode } = desktop
  await shield.setProviderKey('openai', await addKey('openai'))
  const { id } = await shield.connect({ app: 'opencode' })

  /** An app calls while there is no room for the record. That ends the vault, and another one takes its place. */
  async function callOnFullDisk() {
    disk.isFull = true
    // The answer is read to its end before there is room again, so that the write belonging to
    // this call meets the full disk.
    await (await callAsOpenCode()).text()
    disk.isFull = false
    // The vault ends in its own time. Once the status is on and locked, its successor is there,
    // and a test can go on.
    await expect.poll(() => shield.status()).toMatchObject({ on: true, locked: true })
  }
  return { ...desktop, id, disk, callOnFullDisk }
}

it('says that a call wasn’t sent because the disk was full', async () => {
  const { shield, addKey, disk, callAsOpenCode } = await aConnectedAppOnADisk('freshness')
  // Only what is new in the vault has to be stored.
  await addKey('anthropic')
  disk.isFull = true
  expect((await callAsOpenCode()).status).toBe(503)
  disk.isFull = false
  // No renewal is needed here: the call was refused before it was sent, and the vault stayed open.
  expect((await callAsOpenCode()).status).toBe(200)
  await expect.poll(shield.activity).toMatchObject([{ result: 'disk_full' }, { result: 'ok' }])
})

it.each(['budget', 'audit'] as const)('goes on after the disk was full while it stored the %s', async (record) => {
  const { shield, promptUnlock, id, callAsOpenCode, callOnFullDisk } = await aConnectedAppOnADisk(record)
  await callOnFullDisk()
  // The access ended with the old vault. Renewing it needs the owner, which gives the second
  // prompt after the one in the setup.
  await shield.renew(id)
  expect((await callAsOpenCode()).status).toBe(200)
  expect(promptUnlock).toHaveBeenCalledTimes(2)
})

it('keeps the port of connected apps until the app ends, so that nobody else answers them', async () => {
  const { host, shield, id, callAsOpenCode, callOnFullDisk } = await aConnectedAppOnADisk('budget')
  const address = new URL((await callAsOpenCode()).url)
  const listenThere = async () => {
    const stranger = createServer().listen(Number(address.port), address.hostname)
    // once() rejects when the server emits an error, so a port in use shows as EADDRINUSE. The
    // stranger is closed either way.
    await once(stranger, 'listening').finally(() => stranger.close())
  }
  await callOnFullDisk()
  // The listener belongs to the host and not to the vault. It holds the port while calls get no
  // answer, so no other program can take an app's requests and the token in them.
  await expect(listenThere()).rejects.toThrow('EADDRINUSE')
  await expect(callAsOpenCode()).rejects.toThrow()
  await shield.renew(id)
  // The app goes on with the address it was given, so the renewed access has to be at the same
  // origin.
  expect(new URL((await callAsOpenCode()).url).origin).toBe(address.origin)
  await host.close()
  await listenThere()
})

it('keeps apps out after the disk was full, until the owner lets them in again', async () => {
  const { shield, id, callAsOpenCode, callOnFullDisk } = await aConnectedAppOnADisk('audit')
  await shield.setAccess(false, { keepOff: 'morning' })
  // Access is off, so this call is refused, but it is still recorded, and the failing record ends
  // the vault.
  await callOnFullDisk()
  await shield.renew(id)
  expect(await shield.status()).toMatchObject({ locked: false, accessOn: false, accessKeepOff: 'morning' })
  // The renewal gives the app its access back, but the new vault of the same server starts paused,
  // so the answer is 423 until the owner switches access on.
  expect((await callAsOpenCode()).status).toBe(423)
  await shield.setAccess(true)
  expect((await callAsOpenCode()).status).toBe(200)
})
