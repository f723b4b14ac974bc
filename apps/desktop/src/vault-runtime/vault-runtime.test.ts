/*
 * Builds a whole desktop vault runtime for each test and drives it through its commands, its lock
 * and its cloud tickets. `aRuntime` puts the stores over files and answers sign-in, sync and
 * logout in memory; `aRoad` adds a relay, a vault server and an agent that posts through them.
 * Tests that need an open vault sign in first, then lock or break one part and check what still
 * answers. They share the `event` object, the one sender that the runtime trusts by default.
 */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { createDurableRowsStore, type Transact } from '@orvane-tavra/durable-rows'
import type { OrvaneTavraApi } from '@orvane-tavra/web-core/api'
import type { SyncChange } from '@orvane-tavra/web-core/records'
import { unlockVault } from '@orvane-tavra/web-core/vault'
import { expect, it, vi } from 'vitest'
import { aFolder } from '../../../../packages/local-agents/test/a-folder.ts'
import { anItem, aVault } from '../../../../packages/web-core/test/a-vault.ts'
import { createOwnerQueue } from '../agent-browser/owner/owner-queue.ts'
import { aPlayedBrowser } from '../agent-browser/test/a-played-browser.ts'
import { loginPage, SHOP } from '../agent-browser/test/played-forms.ts'
import { aRelay } from '../cloud-tickets/test/a-relay.ts'
import { aVaultServer } from '../cloud-tickets/test/a-service.ts'
import { callThrough, textOf } from '../cloud-tickets/test/an-agent.ts'
import type { Sender } from '../runtime/desktop-runtime.ts'
import { type CloudOptions, createDesktopVaultRuntime, type VaultRuntimeOptions } from './vault-runtime.ts'

/**
 * Trusted by identity, so an empty object is enough, while another `{}` would be refused.
 */
const event = {} as Sender
const credentials = { email: 'ada@example.org', password: 'correct horse' }
/** Opens the vault anew at each sign-in, with its true password. */
const unlockAgain: typeof unlockVault = (_password, ...keys) =>
  unlockVault('correct horse battery', keys[0], keys[1], { adapter: 'js' })
const locked = { unlocked: false, context: null }

/**
 * What a test changes in the runtime. Whatever isn't `api` or `logins` is spread last over the
 * options, so it replaces the default even when it is `undefined`.
 */
interface Around extends Partial<VaultRuntimeOptions> {
  api?: object
  /** Logins in the vault. */
  logins?: object[]
}

/**
 * Builds a locked runtime with one item for each entry of `logins`, in the same order. A runtime
 * that refuses its options throws in here, so the promise rejects.
 */
async function aRuntime({ api, logins = [], ...changes }: Around = {}) {
  const folder = await aFolder()
  const storeOf = (name: string) => createDurableRowsStore({ file: join(folder, `${name}.json`) })
  const { session, keyBundle, vault } = await aVault({ userId: 'ada' })
  const items = await Promise.all(logins.map((login) => anItem({ session, vault }, login)))
  // Every record comes as revision 1, and one without an `id` goes under the owner's id, `ada`.
  const records = [keyBundle, vault, ...items.map(({ record }) => record)].map(
    (record) =>
      ({ entityType: record.kind, entityId: 'id' in record ? record.id : 'ada', revision: 1, record }) as SyncChange,
  )
  const logout = vi.fn(async () => ({ ok: true }) as const)
  // The dialog never answers, so a save that needs it stays under way until something ends it.
  const nativeDialog = { prompt: vi.fn(() => new Promise(() => {})), cancel: vi.fn() }
  const cancelTransport = vi.fn()
  const runtime = createDesktopVaultRuntime({
    accounts: {
      login: async () => ({ sessionToken: 'token', accountId: 'ada', expiresAt: '2099-01-01T00:00:00.000Z' }),
      finishTwoFactor: () => Promise.reject(new Error('no code is asked for')),
      logout,
    },
    // Each sync gets the same full list, whatever cursor it asks from. `api` comes last and can
    // add calls or replace this one.
    makeApi: () => ({ sync: async () => ({ cursor: 2, changes: records }), ...api }) as unknown as OrvaneTavraApi,
    // Every sign-in gets this same session. Tests that sign in again after a lock bring
    // `unlockAgain`, which opens a new one.
    unlockVault: async () => session,
    nativeDialog,
    budgetTransact: storeOf('budget'),
    auditTransact: storeOf('audit'),
    freshnessTransact: storeOf('freshness'),
    mutationTransact: storeOf('mutations'),
    authorizeItem: () => true,
    authorizeUse: () => true,
    configWriter: () => {},
    isTrustedSender: (sender) => sender === event,
    cancelTransport,
    ...changes,
  })
  // A copy for each sign-in, so that nothing done to the input reaches the next one.
  const signIn = () => runtime.commands.dispatch(event, 'signIn', { ...credentials })
  return { runtime, signIn, vault, items, logout, nativeDialog, cancelTransport }
}

/** The calls of the client that cloud tickets need. */
function apiOf(server: ReturnType<typeof aVaultServer>) {
  const { stopEpoch, stopEpochWait, createRelayRoute, deleteRelayRoute, deleteRelayRoutesForInstall } = server
  // How long `wait` is doesn't count here: any number but 0 picks the waiting call, from epoch 0
  // when `since` is left out.
  const getStopEpoch = ({ wait, since = 0, signal }: { wait?: number; since?: number; signal?: AbortSignal }) =>
    wait ? stopEpochWait({ since, signal }) : stopEpoch()
  return { getStopEpoch, createRelayRoute, deleteRelayRoute, deleteRelayRoutesForInstall }
}

/** What a runtime needs for tickets, and the agent at the other end of the relay. */
async function aRoad() {
  const relay = await aRelay()
  const server = aVaultServer()
  const copied: string[] = []
  const cloud: CloudOptions = {
    relayHost: relay.host,
    WebSocketImpl: relay.WebSocketImpl,
    // Keeps what the runtime hands out for copying, since `post` needs it to get through the
    // relay.
    copyProtected: async (text) => void copied.push(text),
    installId: async () => 'install',
  }
  // Posts as the agent that holds the first copied text, so a ticket has to be created before.
  async function post(path: string, body: object) {
    const headers = { 'content-type': 'application/json' }
    const answer = await callThrough(relay, copied[0]!, { method: 'POST', path, headers }, JSON.stringify(body))
    return JSON.parse(await textOf(answer))
  }
  return { relay, server, post, cloud, api: apiOf(server), unlockVault: unlockAgain }
}

it('closes the key dialog and ends every request at a lock, whatever fails of that', async () => {
  const { runtime, signIn, vault, nativeDialog, cancelTransport } = await aRuntime()
  expect(runtime.state).toEqual(locked)
  await signIn()
  expect(runtime.state).toMatchObject({ unlocked: true, context: { ownerId: 'ada' } })

  const save = runtime.commands.dispatch(event, 'items.save', { vaultId: vault.id, metadata: {} })
  // The lock has to come while the dialog is open, or there would be nothing to cancel.
  await expect.poll(() => nativeDialog.prompt).toHaveBeenCalledOnce()
  // Cancelling the dialog comes before `cancelTransport` in `endUses`, so this error would keep
  // the transport running if one failed step stopped the others.
  nativeDialog.cancel.mockImplementation(() => {
    throw new Error('no dialog')
  })
  runtime.lock()
  await expect(save).rejects.toThrow('Vault command unavailable.')
  expect(nativeDialog.cancel).toHaveBeenCalledOnce()
  // Not counted, because `lock` runs `endUses` itself and the vault gets it as `onLock` too.
  expect(cancelTransport).toHaveBeenCalled()
  expect(runtime.state).toEqual(locked)
})

it('signs in again after the disk was full', async () => {
  const store = createDurableRowsStore({ file: join(await aFolder(), 'freshness.json') })
  // Only the first transaction fails, and later ones reach the store. A failure here doesn't make
  // the runtime useless, so the same one can sign in again.
  const freshnessTransact = vi.fn<Transact>(store).mockRejectedValueOnce(new Error('ENOSPC'))
  const { signIn } = await aRuntime({ freshnessTransact })
  await expect(signIn()).rejects.toThrow('Vault command unavailable.')
  expect(await signIn()).toEqual({ status: 'unlocked' })
})

it('lists again after the disk was full during a save', async () => {
  const mutationTransact = vi.fn<Transact>(createDurableRowsStore({ file: join(await aFolder(), 'mutations.json') }))
  const { runtime, signIn, vault } = await aRuntime({
    mutationTransact,
    unlockVault: unlockAgain,
  })
  await signIn()
  // Set after the sign-in, so that the save is what meets the full disk.
  mutationTransact.mockRejectedValueOnce(new Error('ENOSPC'))
  const note = { vaultId: vault.id, type: 'secure_note', metadata: { title: 'Note' } }
  const saved = await runtime.commands.dispatch(event, 'items.save', note)
  expect(saved).toMatchObject({ status: 'outcome_unknown' })
  // The sync still brings only the key bundle and the vault, so the list is empty. What counts is
  // that it answers.
  expect(await runtime.commands.dispatch(event, 'items.list')).toEqual([])
})

// Each name makes the file, the option and the error, as `budget` gives `budgetTransact` and
// `budget_storage_faulted`. Freshness is not among them, because `ready` doesn't wait for it.
it.each(['mutation', 'budget', 'audit'])('takes no command when its file for %s is damaged', async (name) => {
  const file = join(await aFolder(), `${name}.json`)
  await writeFile(file, '[{')
  const { runtime, cancelTransport } = await aRuntime({ [`${name}Transact`]: createDurableRowsStore({ file }) })
  await expect(runtime.ready).rejects.toThrow(`${name}_storage_faulted`)
  // The runtime attached its own `catch` to `ready` first, so its lock has run by now.
  expect(cancelTransport).toHaveBeenCalledOnce()
  // Even `state` is refused, since a useless runtime trusts no sender at all.
  for (const [command, input] of [['signIn', credentials], ['state']] as const) {
    await expect(runtime.commands.dispatch(event, command, input)).rejects.toThrow('Vault command unavailable.')
  }
})

it('ends the connections of AI apps at a lock, and answers nobody at their address', async () => {
  const configWriter = vi.fn()
  // The last millisecond of 1 March 2027 in UTC, so `usedToday` asks the ledger for that day.
  const { runtime, signIn } = await aRuntime({ configWriter, clock: () => Date.parse('2027-03-01T23:59:59.999Z') })
  const { keys, usedToday, cloudUsage } = runtime
  await signIn()
  const expiresAt = Date.now() + 60_000
  await keys.connect({ app: 'codex', providers: ['openai'], itemId: 'key', dailySpendCents: 100, expiresAt })
  expect(keys.apps()).toMatchObject([{ app: 'codex', dailySpendCents: 100, revoked: false }])
  // An app without calls has used 0, while an unknown ticket has no view at all.
  expect([usedToday('ada', 'codex'), cloudUsage('ada', 'ticket')]).toEqual([0, undefined])

  runtime.lock()
  expect(keys.listening).toBe(false)
  // `fetch` rejects only when nobody answers. An HTTP error would resolve and fail the test.
  await expect(fetch(configWriter.mock.lastCall![0].baseUrl)).rejects.toThrow()
  expect(keys.apps()).toEqual([])
  await runtime.close()
  await expect(keys.listen()).rejects.toThrow('gateway_closed')
})

it('lets agents elsewhere in with cloud tickets, but for the time of a lock', async () => {
  const { relay, server, post, ...parts } = await aRoad()
  const { runtime, signIn } = await aRuntime(parts)
  // The body names no model, so `model_not_allowed` shows that the request came through to the
  // ticket's own checks.
  const ask = async () => (await post('/openai/responses', {})).error

  await signIn()
  // The agent's own request finds the stop. If the server told of it first, the agent might find nobody who answers.
  server.stopEpochWait.mockReturnValue(new Promise(() => {}))
  const { id } = await runtime.cloud!.create({
    label: 'Night shift',
    provider: 'openai',
    itemId: 'key',
    routes: ['openai/responses'],
    models: ['gpt-5'],
    dailyCents: 100,
    lifetimeCents: 100,
    expiresAt: Date.now() + 3_600_000,
    noPaidDefaultsConfirmed: false,
  })
  expect(await ask()).toBe('model_not_allowed')

  runtime.lock()
  // The lock doesn't wait for the relay, and a request sent too soon might still find a free line.
  await expect.poll(() => relay.free).toHaveLength(0)
  await expect(ask()).rejects.toThrow('locked or offline')
  await signIn()
  // Signing in alone doesn't bring the ticket back, and connecting again takes a while, hence the
  // poll.
  runtime.cloud!.resume()
  await expect.poll(() => runtime.cloud!.relayState(id)).toBe('connected')
  expect(await ask()).toBe('model_not_allowed')

  // Finding the moved epoch leads through `onEpochMoved` to `cloud.endStopped`. So the ticket
  // turns to `ended`, where the lock had only suspended it.
  server.state.epoch = 1
  // Its line may be cut before it gets to hear why.
  expect(await ask().catch(() => 'stopped')).toBe('stopped')
  await expect.poll(() => runtime.cloud!.relayState(id)).toBe('ended')
  await runtime.close()
})

it('lets an agent elsewhere work in the browser, signed in with the login that the owner has chosen', async () => {
  const { post, ...parts } = await aRoad()
  const played = aPlayedBrowser({ [`${SHOP}/login`]: loginPage(), [`${SHOP}/home`]: { title: 'Hello Ada' } })
  const browser = { driverFactory: played.driverFactory, owner: createOwnerQueue() }
  // Both logins are for the same shop, so the address can't tell them apart and only the owner's
  // choice does.
  const { runtime, signIn, items } = await aRuntime({ ...parts, browser, logins: [{ url: SHOP }, { url: SHOP }] })
  await signIn()
  const itemId = items[0]!.record.id
  const grant = { grantId: 'tb_1', allowedHosts: ['shop.example'], itemId, expiresAt: Date.now() + 3_600_000 }
  const { id } = await runtime.cloud!.createBrowserTicket(grant)
  // The agent asks for the login page and gets the page behind it, as the login is filled in on
  // the way. The answer holds neither name nor password.
  expect(await post('/tavra-browser/v1/open', { url: `${SHOP}/login` })).toEqual({
    ok: true,
    url: `${SHOP}/home`,
    title: 'Hello Ada',
  })
  expect(played.window.typed.map(([, text]) => text)).toEqual(['ada', 'a long secret'])
  // The second login fits the site as well, and is refused because the grant names the first.
  expect(runtime.browser!.authorizeLogin({ connectionId: id, itemId: items[1]!.record.id })).toBe(false)

  runtime.lock()
  expect(played.window.shown).toEqual(['destroyed'])
  await signIn()
  runtime.cloud!.resume()
  await expect.poll(() => runtime.cloud!.relayState(id)).toBe('connected')
  // The ticket is connected again, but the lock has ended its browser session for good.
  expect(await post('/tavra-browser/v1/read', {})).toEqual({ ok: false, code: 'LOCKED', ended: true })
  await runtime.close()
})

it('has ended only when the server has ended the session', async () => {
  const { runtime, signIn, logout } = await aRuntime()
  const answer = Promise.withResolvers<{ ok: true }>()
  logout.mockReturnValue(answer.promise)
  await signIn()
  const closed = vi.fn()
  // Not awaited, so that the test can look at the runtime while the server still owes its answer.
  const closing = runtime.close().then(closed)
  await expect.poll(() => logout).toHaveBeenCalledWith('token')
  // The lock is there at once, while `close` still waits. It would go on by itself after
  // `LOGOUT_MS`, 2000 ms, so the answer has to come sooner.
  expect([runtime.state, closed.mock.calls.length]).toEqual([locked, 0])
  answer.resolve({ ok: true })
  await closing
})

// Each case spoils one option. `cancelTransport: null` is refused although it may be left out,
// since a default replaces only `undefined`. The empty dialog passes `assertDependencies` and is
// refused by a part built after it.
it.each<[string, object]>([
  ['Trusted desktop dependencies required', { budgetTransact: undefined }],
  ['Trusted desktop dependencies required', { configWriter: {} }],
  ['Trusted desktop dependencies required', { cancelTransport: null }],
  ['Trusted account client required', { accounts: { login() {} } }],
  ['Trusted native dialog required', { nativeDialog: {} }],
])('is not made, with "%s", for %o', async (sentence, changes) => {
  await expect(aRuntime(changes)).rejects.toThrow(new TypeError(sentence))
})
