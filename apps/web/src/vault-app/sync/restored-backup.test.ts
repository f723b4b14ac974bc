/**
 * The operator restores a backup of the server while Ana's page stays open.
 *
 * After the backup Ana took her vault back from Ben. So the server has lost the vault's new key, and Ben has the old one.
 */
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type DecryptedItem, VaultSession } from '@orvane-tavra/web-core'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { aCircle, type Person } from '../../../../../packages/web-core/src/sharing-workflow/test/a-person.ts'
import { SNAPSHOT_FILE, snapshotDatabase } from '../../../../server/src/database/snapshot.ts'
import { CiphertextStore } from '../../../../server/src/store/ciphertext-store.ts'
import { startTestServer, type TestServer } from '../../../../server/test/test-server.ts'
import { type App, createApp } from '../app.ts'
import { unlockWithPassword } from '../entry/unlock-vault.ts'
import { importItems } from '../items/add-items.ts'
import { togglePin } from '../items/change-newest-version.ts'
import { deleteVaultItem } from '../items/delete-vault-item.ts'
import { mergeConflictCopies } from '../items/merge-conflict-copies.ts'
import { saveVaultItem } from '../items/save-vault-item.ts'
import { lockVault } from '../lock-vault.ts'
import { acceptServerData } from './accept-server-data.ts'
import { refreshVault } from './refresh-vault.ts'

let folder: string
let server: TestServer
let ana: Person
let ben: Person
let cy: Person
/**
 * The vault's key as Ben knew it. It is copied while he still has access, so every later
 * revocation must make it useless for new items.
 */
let bensKey: Uint8Array<ArrayBuffer>

beforeEach(async () => {
  useBrowser()
  folder = mkdtempSync(join(tmpdir(), 'restored-backup-'))
  // The store lies in a file, not in memory, because `restoreAfter` takes its snapshot from that
  // path.
  server = await startTestServer({ store: new CiphertextStore(join(folder, 'vault.sqlite')) })
  ;({ ana, ben, cy } = await aCircle(server))
  server.store.putKeyBundle(ana.userId, ana.keyBundle, null)
  await ana.phone.share(ben)
  await ana.phone.share(cy)
  bensKey = await ana.phone.session.withVaultKey(ana.vaultId, (key) => new Uint8Array(key))
})
afterEach(async () => {
  // The server stops first, since its database lies in the folder that is removed next, even after
  // a restore.
  await server.stop()
  rmSync(folder, { recursive: true })
  vi.unstubAllGlobals()
})

async function signIn() {
  const app = createApp({ baseUrl: server.url, desktop: null, reload: () => {} })
  Object.assign(app.api, { userId: ana.userId, token: ana.api.token })
  expect(await unlockWithPassword(app, ana.password)).toBe(true)
  // Unlocking returns before sharing is ready. A test that went on at once would race with that
  // remaining work.
  await expect.poll(() => app.state.get().open.sharingIdentity).toBeTruthy()
  return app
}

/** Chooses the browser whose memory the apps use from here on. Those in one browser share it, like its tabs. */
function useBrowser(kept = new Map<string, string>()) {
  // The stub is global, so an app uses whichever browser was chosen last, not the one it was
  // created in. Tests with two browsers have to switch back before each app acts.
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, text: string) => kept.set(key, text),
    removeItem: (key: string) => kept.delete(key),
  })
  return kept
}

/** Takes the vault back from Ben after a snapshot, which the operator then restores. */
async function shutBenOutAndRestore(...open: App[]) {
  return restoreAfter(() => ana.phone.revoke(ben), ...open)
}

/**
 * The order makes the restore: the snapshot is taken before the change, so the second server lacks
 * it. `mkdirSync` throws if the folder exists, so a test can restore only once.
 */
async function restoreAfter(change: () => Promise<unknown>, ...open: App[]) {
  const backup = join(folder, 'backup')
  mkdirSync(backup)
  snapshotDatabase(join(folder, 'vault.sqlite'), backup)
  await change()
  // The open apps have to see the change before it is lost. Otherwise the restored data wouldn't
  // look old to them.
  for (const app of open) await refreshVault(app)

  await server.stop()
  server = await startTestServer({ store: new CiphertextStore(join(backup, SNAPSHOT_FILE)) })
  // Only the apps passed in and Ana's own client move to the new server. A test that uses another
  // client afterwards has to set its address itself.
  for (const { api } of [...open, ana]) api.baseUrl = server.url
}

const openVault = ({ state }: App) => state.get().open
const titles = (app: App) =>
  openVault(app)
    .items.flatMap(({ payload }) => (payload.type === 'login' ? payload.title : []))
    .sort()
const itemCalled = (app: App, title: string) => openVault(app).items.find(({ payload }) => payload.title === title)!
const save = (app: App, title: string, existing: DecryptedItem | null = null) =>
  saveVaultItem(app, { type: 'login', title }, existing)

/** The titles that somebody can read with a key that they have kept, by default Ben, if the server helps them. */
async function readWithKeptKey(app: App, keptKey = bensKey) {
  // This session is given no vault key but the kept one. The records come from the app's list, and
  // one that doesn't decrypt adds nothing, so an empty result means that the key opens none of
  // them.
  const session = new VaultSession(ana.userId, new Uint8Array(32))
  await session.addVaultKey(ana.vaultId, keptKey, { shared: true })
  const read = openVault(app).items.map(({ record }) =>
    session.decryptItem(record).then(
      ({ title }) => title,
      () => [],
    ),
  )
  return (await Promise.all(read)).flat().sort()
}

async function expectAllToOpen(expected: string[]) {
  const app = await signIn()
  expect(titles(app)).toEqual(expected)
  // An unreadable item has no title to compare, so the list above could match while such an item
  // exists.
  expect(openVault(app).unreadableCount).toBe(0)
  return app
}

it.each<[string, (app: App) => Promise<App>]>([
  [
    'after the next sign-in',
    async (app) => {
      lockVault(app)
      return expectAllToOpen(['Bank', 'First', 'Imported', 'Mail', 'Second'])
    },
  ],
  ['in the page that stayed open', async (app) => app],
])('leaves every item readable, and nothing new to Ben, when Ana accepts the data %s', async (_when, goOn) => {
  const app = await signIn()
  // Saved before the snapshot, so the restored server still has this item, but in an older version
  // than the page has after its refresh.
  await save(app, 'Login')
  await shutBenOutAndRestore(app)

  // The page learns of the restore only after this edit, which the server refuses: it has an older item.
  const edited = await save(app, 'First', itemCalled(app, 'Login'))
  expect(edited).toMatchObject({ conflict: true })
  expect(openVault(app).staleWarning).toContain('older data')
  // Found by its id, because the title of a conflict copy can have an addition in brackets.
  const copy = openVault(app).items.find(({ record }) => record.id === edited!.record.id)!
  await mergeConflictCopies(app, { current: itemCalled(app, 'Login'), copy }, {})
  await save(app, 'Second')
  await togglePin(app, itemCalled(app, 'Mail'))
  await importItems(app, [{ type: 'login', title: 'Imported' }])
  // Only the new item is checked here. Ben may still read items from the backup until the data is
  // accepted, after which the list has to be empty.
  expect(await readWithKeptKey(app)).not.toContain('Second')

  const later = await goOn(app)
  expect(openVault(later).staleWarning).toContain('older data')
  await acceptServerData(later, ana.password)
  expect(openVault(later).staleWarning).toBe('')
  await save(later, 'Third')
  expect(await readWithKeptKey(later)).toEqual([])
  lockVault(later)
  await expectAllToOpen(['Bank', 'First', 'Imported', 'Mail', 'Second', 'Third'])
})

it('saves nothing under the old key, and gives the vault a new one when the data is accepted', async () => {
  const closed = await signIn()
  // The first app sees the new key and leaves that knowledge in the browser's memory. The next
  // sign-in starts without the key, but can tell that the server's data is older.
  await shutBenOutAndRestore(closed)
  lockVault(closed)
  const app = await signIn()
  expect(openVault(app).staleWarning).toContain('older data')
  expect(await save(app, 'Typed now')).toBeUndefined()
  expect(app.state.get().error).toContain("The server withholds this vault's newest key")

  await expect(acceptServerData(app, 'wrong')).rejects.toThrow('could not unlock this vault')
  // The refresh works the warning out again. That it is still there shows that the failed attempt
  // didn't make the device forget what it had seen.
  await refreshVault(app)
  expect(openVault(app).staleWarning).toContain('older data')

  await acceptServerData(app, ana.password)
  expect(openVault(app)).toMatchObject({
    staleWarning: '',
    notice: expect.stringContaining('share it with them again'),
  })
  expect(titles(app)).toEqual(['Bank', 'Mail'])
  await save(app, 'New')
  expect(await readWithKeptKey(app)).toEqual([])
  const other = await expectAllToOpen(['Bank', 'Mail', 'New'])
  expect(openVault(other).staleWarning).toBe('')

  // The original method is kept before the spy replaces it. Calling `other.api.sync` inside the
  // mock would call the mock again without end.
  const sync = other.api.sync.bind(other.api)
  vi.spyOn(other.api, 'sync').mockImplementation(async () => {
    const { changes, ...answer } = await sync()
    // The vault itself still arrives, and only its items are missing. Accepting older data once
    // must not stop later losses from being noticed.
    return { ...answer, changes: changes.filter(({ entityType }) => entityType !== 'item') }
  })
  await refreshVault(other)
  expect(openVault(other).staleWarning).toContain('older data')
})

it('lets a tab go on under the new key once the data is accepted in another tab', async () => {
  const tab = await signIn()
  await shutBenOutAndRestore(tab)
  // The accepting app shares its memory with the first tab, which has not refreshed and still
  // works with the lost key.
  await acceptServerData(await signIn(), ana.password)

  await save(tab, 'First')
  expect(openVault(tab).staleWarning).toBe('')
  await save(tab, 'Second')
  expect(await readWithKeptKey(tab)).toEqual([])
  await expectAllToOpen(['Bank', 'First', 'Mail', 'Second'])
})

it('rescues what a page has saved under a lost key before it heard that another browser has accepted the data', async () => {
  const browser = useBrowser()
  const app = await signIn()
  await shutBenOutAndRestore(app)
  // A copy of the map, so both browsers have seen the same data, but what the second one accepts
  // stays unknown to the first.
  useBrowser(new Map(browser))
  await acceptServerData(await signIn(), ana.password)

  useBrowser(browser)
  await save(app, 'First')
  expect(openVault(app).staleWarning).toContain('older data')
  expect(await save(app, 'Second')).toBeUndefined()
  await acceptServerData(app, ana.password)
  await save(app, 'Second')
  expect(await readWithKeptKey(app)).toEqual([])

  // An empty memory proves that the items open with the password and what the server has, without
  // help from an earlier visit.
  useBrowser()
  await expectAllToOpen(['Bank', 'First', 'Mail', 'Second'])
})

it('brings no lost key back that somebody has who was shut out after the restore', async () => {
  const app = await signIn()
  let cysKey = bensKey
  await restoreAfter(async () => {
    // Three revocations put the lost key three changes past the backup, while the tablet later
    // makes only two. So the lost key has more changes behind it than the server's current one,
    // yet Cy knows it and it must not win.
    for (let changes = 0; changes < 3; changes++) {
      await ana.phone.revoke(ben)
      await ana.phone.share(ben)
    }
    // Copied after the last round, while Cy still has access, so it is the newest of the lost
    // keys.
    cysKey = await ana.phone.session.withVaultKey(ana.vaultId, (key) => new Uint8Array(key))
  }, app)

  const tablet = await ana.unlock()
  await tablet.revoke(ben)
  await tablet.revoke(cy)
  await refreshVault(app)
  expect(await save(app, 'Typed now')).toBeUndefined()
  await acceptServerData(app, ana.password)
  await save(app, 'Typed now')
  expect(await readWithKeptKey(app, cysKey)).toEqual([])
  await expectAllToOpen(['Bank', 'Mail', 'Typed now'])
})

it('gives the lost key to a device that has never seen it, which then seals what it saved under the old one again', async () => {
  const browser = useBrowser()
  const app = await signIn()
  await shutBenOutAndRestore(app)
  const othersBrowser = useBrowser()
  const other = await signIn()
  await save(other, 'Late')
  // This browser never saw the lost key, so it has no reason to refuse the save, and Ben can read
  // the result.
  expect(await readWithKeptKey(other)).toContain('Late')

  useBrowser(browser)
  // The order of the refreshes matters: the page that still has the lost key has to hand it over
  // before the other device can take it and seal its item again.
  await refreshVault(app)
  useBrowser(othersBrowser)
  await refreshVault(other)
  expect(await readWithKeptKey(other)).toEqual([])
  useBrowser(browser)
  await expectAllToOpen(['Bank', 'Late', 'Mail'])
})

it('takes an item from nobody with whom it is shared, when Ana edits the version that the server has left', async () => {
  await ana.phone.shareItem('Bank', cy)
  const app = await signIn()
  await restoreAfter(() => save(app, 'Lost', itemCalled(app, 'Bank')), app)
  // `restoreAfter` doesn't move Cy's client, which would otherwise ask the stopped server.
  cy.api.baseUrl = server.url
  lockVault(app)
  const later = await signIn()
  expect(openVault(later).staleWarning).toContain('older data')
  const { record } = (await save(later, 'Typed now', itemCalled(later, 'Bank')))!
  expect(openVault(later).notice).toBe('')
  // Cy reads by the item's id, so the edit must have replaced the shared item and kept it readable
  // to him.
  expect(await cy.phone.readItem(record.id)).toBe('Typed now')
})

it.each<[string, (app: App, item: DecryptedItem) => Promise<unknown>, string[]]>([
  ['edits', (app, item) => save(app, 'Typed on the laptop', item), ['Typed on the laptop', 'Typed on the phone']],
  ['deletes', (app, item) => deleteVaultItem(app, item), ['Typed on the phone']],
])('keeps what another device saved after the restore, when Ana %s the lost version', async (_what, change, kept) => {
  const laptop = await signIn()
  await save(laptop, 'Login')
  const phone = await signIn()
  // The phone isn't passed in, so it never sees the pinned version and later edits the one from
  // the backup.
  await restoreAfter(() => togglePin(laptop, itemCalled(laptop, 'Login')), laptop)
  phone.api.baseUrl = server.url
  // Taken before the laptop refreshes, which replaces this version in its list.
  const lost = itemCalled(laptop, 'Login')

  await save(phone, 'Typed on the phone', itemCalled(phone, 'Login'))
  await refreshVault(laptop)
  // Both versions have the same revision but different content. If the backup has revision 1, the
  // lost pin made 2, and so did the phone's edit. Comparing revisions alone would let the laptop
  // overwrite the phone's text.
  expect(itemCalled(laptop, 'Typed on the phone').record.revision).toBe(lost.record.revision)
  await change(laptop, lost)
  // Cuts a title at the first space and bracket, so that a conflict copy compares by the text that
  // was typed.
  const shown = titles(await signIn()).map((title) => String(title).replace(/ \(.*/, ''))
  expect(shown).toEqual(['Bank', 'Mail', ...kept].sort())
})
