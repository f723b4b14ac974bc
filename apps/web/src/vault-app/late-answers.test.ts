/**
 * A lock that comes before the server has answered.
 *
 * A flow that a screen starts gets a row in the table, with the request whose answer comes too late.
 */
import type { DecryptedItem } from '@orvane-tavra/web-core'
import { afterAll, afterEach, beforeAll, expect, it, vi } from 'vitest'
import { aCircle, type Person } from '../../../../packages/web-core/src/sharing-workflow/test/a-person.ts'
import { startAccountServer } from '../../../server/test/account-server.ts'
import { startTestServer, type TestServer } from '../../../server/test/test-server.ts'
import type { IncomingShare, Recipient, ShareTarget } from '../lib/sharing-views.ts'
import { listDevices, signOutDevice, signOutOtherDevices } from './account/devices.ts'
import { writeRecoveryKeyNote } from './account/recovery-key-note.ts'
import { confirmTwoStep, isTwoStepOn, setUpTwoStep, turnOffTwoStep } from './account/two-step-settings.ts'
import { rememberConfirmed } from './account/unconfirmed-recovery-key.ts'
import { saveAgentLimits } from './agents/account-limits.ts'
import { agentCalls } from './agents/agent-calls.ts'
import { type App, createApp, update } from './app.ts'
import { consentCalls } from './consent/consent-requests.ts'
import { readDevCode } from './entry/sign-up-flow.ts'
import { findBreaches } from './health/find-breaches.ts'
import { findMissing } from './items/add-items.ts'
import { saveApiSecretItem } from './items/save-api-secret-item.ts'
import { lockVault } from './lock-vault.ts'
import { giveAccess, takeAccess } from './sharing/change-access.ts'
import { listIncomingShares, openShare, readTitle } from './sharing/incoming-shares.ts'
import { listAccess } from './sharing/list-access.ts'
import { lookUpRecipient } from './sharing/look-up-recipient.ts'
import { anAppThatShares } from './sharing/test/an-app-that-shares.ts'
import type { AppState } from './state.ts'
import { LockedMeanwhile } from './steps.ts'
import { acceptServerData } from './sync/accept-server-data.ts'
import { renewVaultKeys } from './vaults/renew-vault-keys.ts'

let server: TestServer
let accountServer: Awaited<ReturnType<typeof startAccountServer>>
let token: string
let ana: Person
let ben: Person
let sharedItemId: string
let toBen: Recipient

// Both servers run for the whole table, so the rows share Ana's vault, Ben's access and Ada's
// account. What an earlier row has stored at a server is still there for a later one.
beforeAll(async () => {
  ;[server, accountServer] = await Promise.all([startTestServer(), startAccountServer()])
  ;({ ana, ben } = await aCircle(server))
  // Ben gets Ana's vault and, apart from it, a single item, because the rows for a shared vault
  // and for a shared item each need a share of their own kind.
  await ana.phone.share(ben)
  ;({ itemId: sharedItemId } = await ana.phone.shareItem('Bank', ben))
  toBen = { identity: (await ana.api.getSharingIdentity(ben.userId))!, fingerprint: '', code: null }

  // Ada signs up through the account server's own flow. Only the session token is kept, and
  // adasApp hands it to each new app.
  const person = { email: 'ada@example.org', password: 'correct horse battery staple' }
  const accounts = await createApp({ baseUrl: accountServer.url, desktop: null }).loadAccounts()
  await accounts.startSignup(person.email)
  ;({ sessionToken: token } = await accounts.finishSignup({
    ...person,
    code: (await accounts.devCode(person.email)) ?? '',
  }))
})
afterAll(() => Promise.all([server.stop(), accountServer.stop()]))
afterEach(() => vi.unstubAllGlobals())

// None of these apps loses its token with a lock, so the server would answer a request that comes too late.
const anasApp = async () => anAppThatShares(await ana.unlock())
/**
 * Unlocks anew for each row, because the lock in the row before has called lock on the session of
 * its own app.
 */
const bensApp = async () => anAppThatShares(await ben.unlock())

async function adasApp() {
  // No vault is unlocked here, since these flows need only a token. The view still has to be set:
  // lockVault leaves the state alone while the view is 'loading', 'error' or 'server-choice', and
  // then there would be no lock to overtake the answer.
  const app = createApp({ baseUrl: accountServer.url, desktop: null })
  app.api.token = token
  update(app, { place: { view: 'unlocked' } })
  return app
}

/**
 * Read from the state at the moment the row calls its flow. That is before the lock, so the vault
 * is there.
 */
const ownVault = ({ state }: App) => state.get().remote.vaults.get(ana.vaultId)!
const vaultOf = (app: App): ShareTarget => ({ type: 'vault', vault: ownVault(app) })
/**
 * Puts the share together by hand instead of listing it first, so that the first request of the
 * row is one that openShare makes itself.
 */
const fromAna = (type: IncomingShare['type'], id: string): IncomingShare => {
  return { type, id, ownerUserId: ana.userId, signerKeyId: ana.phone.ownerPrivateIdentity.keyId }
}
/**
 * Who had access as the person last saw it, which takeAccess gets beside the list of those who
 * leave.
 */
const access = () => [{ userId: ben.userId, generation: 1 }]
const logins = ['hunter2', 'letmein'].map((password) => {
  return { record: { id: password, vaultId: 'personal' }, payload: { type: 'login', password } } as DecryptedItem
})
const HIGHER_LIMITS = { version: 1, dailySpendLimitCents: 1_000_000, agentUsesPerMinute: 60 } as const
/**
 * Nothing keeps hold of the controller, so this signal is never aborted. If the check ends early,
 * the lock has ended it and not a cancellation.
 */
const breachCheck = { signal: new AbortController().signal, onAsk() {} }

/**
 * The bundle counts as confirmed and stands in the state before the note is written. The spread
 * keeps the rest of remote, such as the vaults.
 */
function noteSavedKey(app: App) {
  rememberConfirmed(ana.keyBundle)
  update(app, { remote: { ...app.state.get().remote, keyBundle: ana.keyBundle } })
  return writeRecoveryKeyNote(app)
}

/** Locks the vault while the answer from a matching path is on its way, and notes every request after that. */
function lockBeforeAnswer(app: App, path: RegExp) {
  // This is the real fetch only because afterEach takes the stub of the row before away. Otherwise
  // the stubs would pile up, and an old one would go on locking the app of its own row.
  const reach = globalThis.fetch
  // The caller gets this object before anything has happened and reads it after the flow has
  // ended. A null in locked also means that the lock is still to come.
  const seen = { locked: null as AppState | null, askedLate: [] as string[] }
  vi.stubGlobal('fetch', async (url: string, init: RequestInit) => {
    // Noted before the request is sent, so a late request counts even when it fails. Requests that
    // were already on their way when the lock came aren't late.
    if (seen.locked) seen.askedLate.push(url)
    // Any address outside the app's own server gets an empty answer with status 200, so the test
    // never depends on an outside service.
    const answer = await (url.startsWith(app.api.baseUrl) ? reach(url, init) : new Response())
    // By now the server has done its work and its answer is here, but the flow hasn't seen it.
    // Only the first match locks; a later request to the same path is passed on and stands in
    // askedLate.
    if (!seen.locked && path.test(url)) {
      lockVault(app)
      // lockVault doesn't wait for anything, so this is the state as the lock left it, before the
      // flow can go on.
      seen.locked = app.state.get()
    }
    return answer
  })
  return seen
}

// biome-ignore format: a table reads by its columns
it.each<[string, () => Promise<App>, RegExp, (app: App) => Promise<unknown>]>([
  ['who has access',             anasApp, /members$/,  (app) => listAccess(app, vaultOf(app))],
  ['somebody to share with',     anasApp, /identity/,  (app) => lookUpRecipient(app, ben.userId)],
  ["the server's older data",    anasApp, /sync/,      (app) => acceptServerData(app, '')],
  ["a vault's new key",          anasApp, /vaults/,    (app) => renewVaultKeys(app, [ownVault(app)])],
  ['a share',                    anasApp, /sync/,      (app) => giveAccess(app, vaultOf(app), toBen)],
  ['a share at its first step',  anasApp, /members$/, (app) => giveAccess(app, vaultOf(app), toBen)],
  ['a revocation',               anasApp, /sync/,      (app) => takeAccess(app, vaultOf(app), [ben.userId], access())],
  ['what an import lacks',       anasApp, /sync/,      (app) => findMissing(app, logins.map(({ payload }) => payload))],
  ['what others share',          bensApp, /incoming/,  (app) => listIncomingShares(app)],
  ['the title of a shared item', bensApp, /identity/,  (app) => readTitle(app, sharedItemId)],
  ['a shared item',              bensApp, /identity/,  (app) => openShare(app, fromAna('item', sharedItemId))],
  ['a shared vault',             bensApp, /identity/,  (app) => openShare(app, fromAna('vault', ana.vaultId))],
  ['a breach check',             anasApp, /range/,     (app) => findBreaches(app, logins, breachCheck)],
  ['that a Recovery Key is saved', anasApp, /items/,   noteSavedKey],
  ['a pasted key',               anasApp, /items/,     (app) => saveApiSecretItem(app, { type: 'api_secret' })],
  ['whether two-step is on',     adasApp, /status$/,   (app) => isTwoStepOn(app)],
  ['a set-up of two-step',       adasApp, /setup$/,    (app) => setUpTwoStep(app)],
  ['a refused two-step code',    adasApp, /confirm$/,  (app) => confirmTwoStep(app, '000000')],
  ['a doubt about that code',    adasApp, /status$/,   (app) => confirmTwoStep(app, '000000')],
  ['the end of two-step',        adasApp, /disable$/,  (app) => turnOffTwoStep(app, '000000')],
  ['the code of a sign-up',      adasApp, /outbox/,    (app) => readDevCode(app, 'ada@example.org')],
  ['the devices',                adasApp, /sessions$/, (app) => listDevices(app)],
  ['the sign-out of a device',   adasApp, /revoke$/,   (app) => signOutDevice(app, 'tablet')],
  ['the sign-out of all others', adasApp, /others$/,   (app) => signOutOtherDevices(app)],
  ['what agents may use',        adasApp, /grants$/,   (app) => agentCalls(app).listAgentGrantsWithBindings()],
  ['the end of an agent’s token', adasApp, /credentials/, (app) => agentCalls(app).revokeAgentCredential('token')],
  ['new limits for agents',      adasApp, /limits$/,   (app) => saveAgentLimits(app, HIGHER_LIMITS)],
  ['the answer to an AI app',    adasApp, /authorize$/, (app) => consentCalls(app).deny({})],
])('asks for nothing more and shows nothing when a lock overtakes %s', async (_what, open, path, flow) => {
  const app = await open()
  // The stub comes after the app is open, so the requests of unlocking can't match the path and
  // lock too early.
  const seen = lockBeforeAnswer(app, path)
  await expect(flow(app)).rejects.toThrow(LockedMeanwhile)
  expect(seen.askedLate).toEqual([])
  // Compares the object itself and not its contents: even an equal copy, set after the lock, would
  // fail here.
  expect(app.state.get()).toBe(seen.locked)
})
