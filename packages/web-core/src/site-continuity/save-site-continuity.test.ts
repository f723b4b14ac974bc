/*
 * Drives saving, removing and reading of the history against a test server that the tests share,
 * with an account set up before each one. `observe` and `remove` sync and decrypt the items, then
 * write, and the tests read the result back through another sync. Giving `observe` an older list
 * of items plays a device that hasn't synced, while `storeCopy` adds an item without the checks
 * and trimming of a save. The counter `time` supplies the times, so expected values such as
 * `observedAt: 3` depend on the order of calls.
 */
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest'
import { startTestServer, type TestServer } from '../../../../apps/server/test/test-server.ts'
import { onAnotherDevice } from '../../test/a-vault.ts'
import { anAccount, type TestAccount } from '../../test/an-account.ts'
import { type OrvaneTavraApi, reduceSyncChanges } from '../api/index.ts'
import { type DecryptedItem, decryptItemRecords } from '../vault/index.ts'
import { rawKeyAdapter } from '../vault/raw-key-adapter.ts'
import { findSiteContinuity, removeSiteContinuity, saveSiteContinuity, siteContinuityEntry } from './index.ts'

const origin = 'https://bank.example'

let server: TestServer
let ana: TestAccount
let api: OrvaneTavraApi
let time = 0

beforeAll(async () => {
  server = await startTestServer()
})
afterAll(() => server.stop())

beforeEach(async () => {
  ana = await anAccount(server)
  api = ana.api
  time = 0
})

/** What a device has after a sync. The account holds no items but those of the history. */
async function readItems(session = ana.session) {
  const { vaults, items } = reduceSyncChanges({}, (await api.sync()).changes)
  // Comes before decryption, since the items may lie in a system vault that another device
  // created.
  await session.takeVaultRecords([...vaults.values()])
  return decryptItemRecords(session, [...items.values()])
}

/**
 * Moves the counter on, so two observations of one test differ at least in their time unless
 * `details` sets it.
 */
function observationOf(site: string, details: object = {}) {
  return { origin: site, observedAt: ++time, registrar: 'first', ...details }
}

/** Saves one more observation, from a device that knows only `items`. */
async function observe(site = origin, items?: DecryptedItem[], session = ana.session) {
  // Serves as both baseline and current, so a new site gets a single event. For a known site the
  // save ignores this baseline.
  const current = observationOf(site)
  const save = { api, session, items: items ?? (await readItems()) }
  return saveSiteContinuity({ ...save, origin: site, baseline: current, current })
}

async function remove(site = origin) {
  return removeSiteContinuity({ api, session: ana.session, items: await readItems(), origin: site })
}

/** Stores one more copy of the history, as another device may have, with so many events for each site. */
async function storeCopy(sites: string[], eventsPerSite = 1, details?: object) {
  // The system vault exists only after a first save, so a test has to call `observe` before this.
  const [vaultId] = ana.session.vaultIds().filter((id) => id.startsWith('__system'))
  const payload = {
    type: '__site_continuity',
    version: 2,
    sites: sites.map((site) => {
      // Copies of one site share this event when merged, as its id and content are the same. It
      // has no `registrar`, so it contradicts a baseline stored by `observe` in more than the
      // time.
      const first = { id: 'first', observation: { origin: site, observedAt: 0 } }
      const events = Array.from({ length: eventsPerSite - 1 }, () => {
        return { id: crypto.randomUUID(), observation: observationOf(site, details) }
      })
      const current = events.at(-1) ?? first
      return { origin: site, baselineEventId: 'first', currentEventId: current.id, events: [first, ...events] }
    }),
  }
  await api.putItem(await ana.session.createItem(vaultId!, crypto.randomUUID(), payload))
}

const manySites = (count: number, name = 'site') =>
  Array.from({ length: count }, (_, i) => `https://${name}-${i}.example`)

it('keeps the first observation of a site beside the newest', async () => {
  await observe()
  expect(siteContinuityEntry(await readItems(), origin).entry?.events).toHaveLength(1)
  await observe()
  await observe()
  const { entry } = siteContinuityEntry(await readItems(), origin)
  expect(entry).toMatchObject({ baseline: { observedAt: 1 }, current: { observedAt: 3 } })
  expect(entry?.events).toHaveLength(3)
})

it('stores a first observation that differs from its baseline as two events', async () => {
  // These differ only in time, 1 and 2. The save compares them with the time included and so
  // stores both.
  const [baseline, current] = [observationOf(origin), observationOf(origin)]
  await saveSiteContinuity({ api, session: ana.session, items: [], origin, baseline, current })
  expect(siteContinuityEntry(await readItems(), origin).entry).toMatchObject({ baseline, current })
})

it('loses nothing when two devices save at once, and folds their items afterwards', async () => {
  const first = await observe()
  const items = await readItems()
  await observe(origin, items)
  // The item has changed since `items` was read, so this update meets a revision conflict and the
  // save falls back to a new item.
  const late = await observe(origin, items)
  expect(late).toMatchObject({ vaultId: first.vaultId, revision: 1 })
  expect(late.id).not.toBe(first.id)
  expect(await readItems()).toHaveLength(2)

  // The first item has the higher revision, so the fold keeps it. Both items hold the first event
  // under the same id: the merge has 3 events, and this save adds the fourth.
  await observe()
  const folded = await readItems()
  expect(folded.map(({ record }) => record.id)).toEqual([first.id])
  expect(siteContinuityEntry(folded, origin).entry?.events).toHaveLength(4)
})

it('goes on with a site that two devices first observed at the same time', async () => {
  const { session: phone } = await onAnotherDevice(ana, rawKeyAdapter)
  const observeOnBoth = (site: string) => Promise.all([ana.session, phone].map((session) => observe(site, [], session)))
  await observeOnBoth(origin)
  const items = await readItems(phone)
  expect(items).toHaveLength(2)

  // A device may have the two items in either order.
  for (const copies of [items, items.toReversed()]) {
    // In the second round `copies` is out of date, because the first round updated one item and
    // deleted the other, so the save creates a new item. The earlier baseline has to win whichever
    // copy comes first.
    const record = await observe(origin, copies, phone)
    const written = [{ record, payload: await phone.decryptItem(record) }]
    expect(siteContinuityEntry(written, origin).entry).toMatchObject({ baseline: { observedAt: 1 } })
  }
  await observe()
  const folded = await readItems()
  expect(folded).toHaveLength(1)
  expect(siteContinuityEntry(folded, origin)).toMatchObject({ conflict: false, entry: { current: { observedAt: 5 } } })
  // The two baselines at 1 and 2, the rounds of the loop at 3 and 4, and the last save at 5.
  expect(siteContinuityEntry(folded, origin).entry?.events).toHaveLength(5)

  await observeOnBoth('https://shop.example')
  // Removal, too, accepts baselines that differ only in time.
  expect(await remove('https://shop.example')).toBe(true)
})

it('changes no site about which copies contradict each other, until a save for another site folds them', async () => {
  // Another device saw something else when it first looked.
  await observe()
  await storeCopy([origin])
  await expect(observe()).rejects.toThrow(
    'Conflicting website history. Resolve the encrypted vault sync conflict before checking again.',
  )
  await expect(remove()).rejects.toThrow('Resolve the encrypted vault sync conflict before disabling protection.')

  await observe('https://shop.example')
  // The fold took the baseline of the copy it read first, here the one at 1, although the other is
  // at 0.
  expect(siteContinuityEntry(await readItems(), origin)).toMatchObject({
    conflict: false,
    entry: { baseline: { observedAt: 1 } },
  })
})

it('forgets a site and nothing else', async () => {
  // False because no item exists yet.
  expect(await remove()).toBe(false)
  await observe()
  await observe('https://shop.example')
  expect(await remove()).toBe(true)
  const items = await readItems()
  expect(siteContinuityEntry(items, origin).entry).toBeNull()
  expect(siteContinuityEntry(items, 'https://shop.example').entry).not.toBeNull()
})

it.each<[string, object, string]>([
  [
    'a baseline of another site',
    { baseline: observationOf('https://shop.example') },
    'invalid site continuity evidence',
  ],
  ['nothing observed', { current: null }, 'invalid site continuity evidence'],
  ['an event id that is none', { newEventId: () => 'a b' }, 'invalid site continuity event id'],
  ['one id for two events', { newEventId: () => 'a' }, 'invalid site continuity event id'],
])('saves nothing with %s', async (_what, changes, refusal) => {
  // The times 1 and 2 make the observations differ, so the save needs two event ids. With equal
  // ones, the case that repeats an id would store a single event and not be refused.
  const observed = { origin, baseline: observationOf(origin), current: observationOf(origin) }
  const save = saveSiteContinuity({ api, session: ana.session, items: [], ...observed, ...changes })
  await expect(save).rejects.toThrow(refusal)
  expect(await readItems()).toEqual([])
})

it('keeps no key of a system vault that never reached the server', async () => {
  api.putVault = async () => {
    throw new Error('the network is down')
  }
  await expect(observe()).rejects.toThrow('the network is down')
  expect(ana.session.vaultIds()).toEqual([ana.vault.id])
})

it('keeps 64 events of a site: the baseline, the current one and the newest others', async () => {
  await observe('https://shop.example')
  await storeCopy([origin], 64)
  await storeCopy([origin], 64)
  const merged = siteContinuityEntry(await readItems(), origin).entry!.events
  // Twice 64 events, less the baseline that both copies share.
  expect(merged).toHaveLength(127)

  // A save for another site trims this site's events too.
  await observe('https://shop.example')
  const { entry } = siteContinuityEntry(await readItems(), origin)
  // The baseline and the current event are kept in any case, which leaves room for the 62 newest
  // others.
  expect(entry?.events).toEqual([merged[0], ...merged.slice(-63)])
  await observe()
  expect(siteContinuityEntry(await readItems(), origin).entry?.events).toEqual([
    merged[0],
    ...merged.slice(-62),
    expect.anything(),
  ])
})

it('keeps fewer events when the server would refuse the whole history', async () => {
  await observe()
  // Each copy has 10 × 63 × 900 = 567,000 bytes of evidence. Together they exceed the 700,000
  // bytes of a payload, so the limit of 64 events is halved.
  const details = { evidence: 'e'.repeat(900) }
  await storeCopy(manySites(10, 'a'), 64, details)
  await storeCopy(manySites(10, 'b'), 64, details)
  await observe()
  const items = await readItems()
  expect(items).toHaveLength(1)
  const { sites } = findSiteContinuity(items).payload
  expect(sites).toHaveLength(21)
  expect(siteContinuityEntry(items, 'https://a-0.example').entry).toMatchObject({ baseline: { observedAt: 0 } })
})

it('protects 150 sites, and loses none when devices together know more', async () => {
  await observe()
  await storeCopy(manySites(150))
  await storeCopy(['https://shop.example'])
  const known = async () => findSiteContinuity(await readItems()).payload.sites.length
  expect(await known()).toBe(152)
  // Refused even for a known site, since 151 others remain.
  await expect(observe()).rejects.toThrow('The protected-site limit has been reached.')

  // Leaves 151 sites, too many for one item, so the site is removed from its item and nothing is
  // folded.
  await remove('https://site-0.example')
  expect(await known()).toBe(151)
  // Leaves 150, which fit, so the three items become one.
  await remove()
  expect(await known()).toBe(150)
  expect(await readItems()).toHaveLength(1)

  // This site is no longer known and would be the 151st. The shop is among the 150, so a save for
  // it counts 149 others.
  await expect(observe()).rejects.toThrow('The protected-site limit has been reached.')
  await observe('https://shop.example')
  expect(await known()).toBe(150)
})
