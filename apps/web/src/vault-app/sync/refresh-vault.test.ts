/*
 * Refreshes a vault against a running test server and checks what reaches the open state: the
 * items, the stale-data warning, the unreadable count and the panel. A typical test stores records
 * through the API, may swap one answer of the feed for a falsified one, refreshes, and reads the
 * state again. Checks with `toBe` compare identity, because an unchanged list has to come back as
 * the very same array. A falsified answer is used up by one read, so the refresh after it sees the
 * true feed again.
 */
import type { SyncAnswer, SyncChange } from '@orvane-tavra/web-core/records'
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { rawKeyAdapter } from '../../../../../packages/web-core/src/vault/raw-key-adapter.ts'
import { onAnotherDevice } from '../../../../../packages/web-core/test/a-vault.ts'
import { startTestServer, type TestServer } from '../../../../server/test/test-server.ts'
import { createApp, updateOpen } from '../app.ts'
import { anOpenVault } from '../test/an-open-vault.ts'
import { refreshVault, showWritten } from './refresh-vault.ts'

let server: TestServer
let person: Awaited<ReturnType<typeof anOpenVault>>

beforeAll(async () => {
  server = await startTestServer()
})
afterAll(() => server.stop())
// The tests share one server, so each gets a new person: item revisions then start at 1 and the
// lists of titles hold nothing from an earlier test.
beforeEach(async () => {
  person = await anOpenVault(server)
})

/** Lets `change` falsify the server's answer the next time that the feed is read. */
function tamperOnce(change: (answer: SyncAnswer) => SyncAnswer | Promise<SyncAnswer>) {
  const { api } = person.app
  // Bound before the spy takes the method's place, so the falsified call can still fetch the true
  // answer and hand it to `change`.
  const sync = api.sync.bind(api)
  vi.spyOn(api, 'sync').mockImplementationOnce(async () => change(await sync()))
}

const openVault = () => person.app.state.get().open

it('opens only what has changed, and keeps everything else as it is', async () => {
  const { app, vault, addElsewhere } = person
  const bank = await addElsewhere('Bank')
  await addElsewhere('Mail')
  await refreshVault(app)
  const { items } = openVault()
  // Set after the first refresh, so the count below leaves out the opening of Bank and Mail. Of
  // the two refreshes that follow, the first opens nothing and the second opens the edited Bank.
  const decryptItem = vi.spyOn(vault.session, 'decryptItem')
  await refreshVault(app)
  expect(openVault().items).toBe(items)

  const edited = await vault.session.updateItem(bank.record, { ...bank.payload, title: 'Old bank' })
  // The second argument is the revision that this edit replaces.
  await app.api.putItem(edited, 1)
  await refreshVault(app)
  expect(person.titles()).toEqual(['Old bank', 'Mail'])
  expect(openVault().items[1]).toBe(items[1])
  expect(decryptItem).toHaveBeenCalledTimes(1)
})

it('reads the lists of incoming shares one after another, however often the vault is refreshed', async () => {
  const { app } = person
  const arrivals: (() => void)[] = []
  const list = vi.spyOn(app.api, 'listIncomingVaultShares').mockImplementation(async () => {
    await new Promise<void>((resolve) => arrivals.push(resolve))
    return []
  })
  // The first refresh starts a run that hangs on its arrival. The second queues another run, and
  // the third and fourth share it, so the list is asked for once until that arrival is released,
  // and then once more rather than three times.
  for (let refreshes = 0; refreshes < 4; refreshes++) await refreshVault(app)
  expect(list).toHaveBeenCalledTimes(1)
  arrivals[0]!()
  await expect.poll(() => list).toHaveBeenCalledTimes(2)
  arrivals[1]!()
  await refreshVault(app)
  await expect.poll(() => list).toHaveBeenCalledTimes(3)
})

it('keeps on screen what this device has written, without opening it again', async () => {
  const { app, vault, addElsewhere } = person
  const { record, payload } = await addElsewhere('Bank')
  await addElsewhere('Mail')
  await refreshVault(app)
  const edited = await vault.session.updateItem(record, { ...payload, title: 'Old bank' })
  await app.api.putItem(edited, 1)
  // This decrypts the edit and puts it into the list that the next refresh starts from. The feed
  // then brings an equal record, so both items count as unchanged and the array itself is kept.
  await showWritten(app, [edited])
  const { items } = openVault()
  await refreshVault(app)
  expect(openVault().items).toBe(items)
})

it('shows another device’s newer edit, also when this device’s older one is shown meanwhile', async () => {
  const { app, vault, addElsewhere } = person
  const { record, payload } = await addElsewhere('Bank')
  const edited = await vault.session.updateItem(record, { ...payload, title: 'Old bank' })
  await app.api.putItem(edited, 1)
  await showWritten(app, [edited])
  await app.api.putItem(await vault.session.updateItem(edited, { ...payload, title: 'New bank' }), 2)
  tamperOnce(async (answer) => {
    // The feed has been read with revision 3 when revision 2 is written down again, as a different
    // object. The refresh compares revisions, not objects: 3 >= 2 and 2 === 2, so it drops the
    // entry and the newer edit shows.
    await showWritten(app, [structuredClone(edited)])
    return answer
  })
  await refreshVault(app)
  expect(person.titles()).toEqual(['New bank'])
})

it('shows everything else when items are damaged, and says how many', async () => {
  const { app, vault, addElsewhere } = person
  await addElsewhere('Bank')
  const { record } = await addElsewhere('Mail')
  // Under another id the sealed record can't be opened.
  await app.api.putItem({ ...record, id: crypto.randomUUID() })
  await refreshVault(app)
  expect(person.titles()).toEqual(['Bank', 'Mail'])
  expect(openVault().unreadableCount).toBe(1)

  // With its key marked as shared, the vault no longer counts as the person's own, so none of its
  // items are listed. The live items are counted whoever owns the vault, which gives 3 - 0 = 3.
  await vault.session.addVaultKey(vault.vault.id, new Uint8Array(32), { shared: true })
  await refreshVault(app)
  expect(person.titles()).toEqual([])
  expect(openVault().unreadableCount).toBe(3)
})

/**
 * Needs a feed that still contains the older versions of a record. The copy goes to the end, after
 * the newest one.
 */
const replay = (revision: number) => (answer: SyncAnswer) => {
  const old = answer.changes.find((change) => change.entityType === 'item' && change.revision === revision)!
  return { ...answer, changes: [...answer.changes, old] }
}
/**
 * Vault records stay in, because the session takes its keys from them. For an item at revision 3,
 * a limit of 2 drops the newest version and a limit of 0 drops the item altogether.
 */
const upToItemRevision = (highest: number) => (answer: SyncAnswer) => {
  const isServed = (change: SyncChange) => change.entityType !== 'item' || change.revision <= highest
  return { ...answer, changes: answer.changes.filter(isServed) }
}

it.each([
  ['an older revision', upToItemRevision(2)],
  ['nothing of a record that was there', upToItemRevision(0)],
  ['an old record again after the newest', replay(1)],
  [
    'an old record as if it were the newest',
    (answer: SyncAnswer) => {
      // Raises the revision of the change alone; the record inside it stays the old one.
      const { changes } = replay(1)(answer)
      return { ...answer, changes: [...changes.slice(0, -1), { ...changes.at(-1)!, revision: 3 }] }
    },
  ],
])('warns while the server serves %s', async (_case, tamper) => {
  const { app, vault, addElsewhere } = person
  let { record, payload } = await addElsewhere('Bank')
  for (const title of ['Bank 2', 'Bank 3']) {
    const next = await vault.session.updateItem(record, { ...payload, title })
    // Replaces revision 1 and then revision 2, so the item ends at revision 3, which the cases
    // above count on.
    await app.api.putItem(next, record.revision)
    record = next
  }
  // An honest refresh comes first, so that the device has seen revision 3 before the server falls
  // behind it.
  await refreshVault(app)
  expect(openVault().staleWarning).toBe('')

  tamperOnce(tamper)
  await refreshVault(app)
  expect(openVault().staleWarning).toBe(
    'The sync server returned older data than this device has already seen (1 record). Do not trust recent changes until this is resolved.',
  )
  await refreshVault(app)
  expect(openVault().staleWarning).toBe('')
})

it('warns when the server loses an edit that it had accepted, and keeps the edit on screen', async () => {
  const { app, vault, addElsewhere } = person
  const { record, payload } = await addElsewhere('Bank')
  await refreshVault(app)
  const edited = await vault.session.updateItem(record, { ...payload, title: 'New bank' })
  await app.api.putItem(edited, 1)
  await showWritten(app, [edited])
  // No feed has shown revision 2 to this device; it knows of it from the accepted write. Since 1
  // >= 2 is false, the edit also stays among the written items and so on screen.
  tamperOnce(upToItemRevision(1))
  await refreshVault(app)
  expect(person.titles()).toEqual(['New bank'])
  expect(openVault().staleWarning).toContain('(1 record)')
})

it('does not take another tab’s newer records for a reason to warn, and remembers them', async () => {
  const { app, vault, addElsewhere } = person
  const otherTab = createApp({ baseUrl: server.url, desktop: null, reload: () => {} })
  Object.assign(otherTab.api, { userId: app.api.userId, token: app.api.token })
  const { session } = await onAnotherDevice(vault, rawKeyAdapter)
  otherTab.unlocked = { ...vault, session }
  // The answer was fetched before Bank existed, but the other tab has remembered Bank by the time
  // the answer is compared. The refresh judges by what it looked up before reading the feed, so
  // Bank isn't missed.
  tamperOnce(async (answer) => {
    await addElsewhere('Bank')
    await refreshVault(otherTab)
    return answer
  })
  await refreshVault(app)
  expect(openVault().staleWarning).toBe('')
  // No feed that this app has read contained Bank. The warning shows that the next refresh takes
  // in what the other tab remembered.
  tamperOnce(upToItemRevision(0))
  await refreshVault(app)
  expect(openVault().staleWarning).toContain('(1 record)')
})

it('remembers what it has seen also when the server gives the person another id', async () => {
  const { app, addElsewhere } = person
  await addElsewhere('Bank')
  await refreshVault(app)
  const feed = await app.api.sync()
  // The refresh looks up what it has seen by the session's user id, which this assignment doesn't
  // touch.
  app.api.userId = 'somebody'
  tamperOnce(() => upToItemRevision(0)(feed))
  await refreshVault(app)
  expect(openVault().staleWarning).toContain('(1 record)')
})

it('reads the feed once more, and only once, for everybody who asks during a refresh', async () => {
  const { app, addElsewhere } = person
  const sync = vi.spyOn(app.api, 'sync')
  let added: unknown
  tamperOnce(async (answer) => {
    added = await addElsewhere('Late')
    return answer
  })
  const first = refreshVault(app)
  // Waits until the first run has asked for the feed. Requests made before it began would share
  // that run instead of getting a later one.
  await expect.poll(() => sync).toHaveBeenCalled()
  const [second, third] = await Promise.all([refreshVault(app), refreshVault(app)])
  expect((await first).decrypted).toEqual([])
  // `refreshVault` wraps each call in its own promise, so the shared run shows in the identical
  // result object.
  expect(second).toBe(third)
  expect(second.decrypted).toEqual([added])
  expect(openVault().items).toEqual([added])
})

it('goes on after a failed refresh, with what it had on screen until then', async () => {
  const { app, addElsewhere } = person
  await addElsewhere('Bank')
  await refreshVault(app)
  tamperOnce(() => Promise.reject(new TypeError('fetch failed')))
  // The caller gets the error, while the queue catches it for itself. Otherwise the next run would
  // never begin.
  await expect(refreshVault(app)).rejects.toThrow('fetch failed')
  expect(person.titles()).toEqual(['Bank'])
  await addElsewhere('Mail')
  await refreshVault(app)
  expect(person.titles()).toEqual(['Bank', 'Mail'])
})

it('closes an item that was deleted elsewhere, but neither a panel nor an editor', async () => {
  const { app, vault, addElsewhere } = person
  const item = await addElsewhere('Bank')
  const { id } = item.record
  await refreshVault(app)
  await app.api.putItem(vault.session.deleteItem(item.record), 1)

  for (const [panel, editing, panelAfterwards] of [
    ['__security__', null, '__security__'],
    [id, { item, isRotating: false, id: 'text' }, id],
    [id, null, null],
  ] as const) {
    // The first pass already takes the item off the list. In the later passes the feed brings
    // nothing new, and the refresh must still close a panel that shows a deleted item without an
    // editor.
    updateOpen(app, { panel, editing })
    await refreshVault(app)
    expect(openVault().panel).toBe(panelAfterwards)
  }
  expect(openVault().deletedItemIds).toEqual([id])
})
