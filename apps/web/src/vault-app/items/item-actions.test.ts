/*
 * Runs the item actions against a real test server: saving, pinning, deleting, merging, keeping
 * both versions and importing. One server serves all tests, while each test gets its own open
 * vault in `person`. Another device is played by encrypting with `person.vault.session` and
 * writing through `app.api.putItem` without a refresh, so that the app goes on with an outdated
 * version. Network faults come from replacing `fetch` or `putItem`, and they last until
 * `vi.restoreAllMocks`. Most tests then compare the state on screen, often after a refresh that
 * shows what the server really holds.
 */
import type { DecryptedItem, ItemPayload } from '@orvane-tavra/web-core'
import { afterAll, afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { startTestServer, type TestServer } from '../../../../server/test/test-server.ts'
import { PANELS } from '../../lib/places.ts'
import { update } from '../app.ts'
import { lockVault } from '../lock-vault.ts'
import { closePanel, editItem, openPanel, setUnsaved } from '../open-vault/selection.ts'
import { refreshVault } from '../sync/refresh-vault.ts'
import { anOpenVault } from '../test/an-open-vault.ts'
import { importItems, tellStoppedRun } from './add-items.ts'
import { confirmPreviousSecret, togglePin } from './change-newest-version.ts'
import { deleteVaultItem } from './delete-vault-item.ts'
import { keepBothVersions } from './keep-both-versions.ts'
import { mergeConflictCopies } from './merge-conflict-copies.ts'
import { saveVaultItem } from './save-vault-item.ts'

let server: TestServer
let person: Awaited<ReturnType<typeof anOpenVault>>

beforeAll(async () => {
  server = await startTestServer()
})
afterAll(() => server.stop())
beforeEach(async () => {
  person = await anOpenVault(server)
})
// Without this, a connection cut by one test would still be cut when `beforeEach` opens the vault
// of the next.
afterEach(() => {
  vi.restoreAllMocks()
})

/**
 * Reads the state anew at each call, so an expectation after an `await` sees what the action has
 * left there.
 */
const openVault = () => person.app.state.get().open
const dated = { createdAt: expect.any(String), updatedAt: expect.any(String) }
/**
 * Takes the first item with that title. The `!` only satisfies the type: if there is none, the
 * test fails where the result is used.
 */
const itemCalled = (title: string) => openVault().items.find(({ payload }) => payload.title === title)!

/** Cuts off the requests whose method and path contain `words`, after the first `after` of them. */
function loseConnection(words: string, { after = 0 } = {}) {
  // The real function has to be taken before the spy replaces it, or the mock would call itself.
  const { fetch } = globalThis
  let count = 0
  vi.spyOn(globalThis, 'fetch').mockImplementation((url, init) => {
    // The count rises only for requests that match. With `after: 2` the first two get through, and
    // the third gives 3 > 2 and is rejected, as is every match after it. A rejected request never
    // reaches the server.
    const isMeant = `${init?.method} ${url}`.includes(words) && ++count > after
    return isMeant ? Promise.reject(new TypeError('Failed to fetch')) : fetch(url, init)
  })
}

/** The server stores every write, but its answer breaks off. */
function loseAnswers() {
  const { fetch } = globalThis
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (url, init) => {
    // The request is completed first, so the write is stored whatever happens to its answer.
    const response = await fetch(url, init)
    if (init?.method !== 'PUT') return response
    // The stream fails on the first read. `fetch` itself therefore succeeds and status and headers
    // arrive, but reading the body throws.
    const body = new ReadableStream({ pull: (answer) => answer.error(new TypeError('network error')) })
    return new Response(body, response)
  })
}

/** An item that this device has open in the editor while another device saves it. */
async function anItemEditedTwice() {
  const { app, vault, addElsewhere } = person
  const item = await addElsewhere('Bank')
  await refreshVault(app)
  editItem(app, itemCalled('Bank'))
  // Both writes start from revision 1. This one gets there first, and the app isn't refreshed
  // afterwards, so the returned item still lacks the username "phone" and a save based on it comes
  // too late.
  const edited = await vault.session.updateItem(item.record, { ...item.payload, username: 'phone' })
  await app.api.putItem(edited, 1)
  return openVault().editing!.item
}

async function aConflictPair() {
  const item = await anItemEditedTwice()
  // The server has moved past the revision this save is based on, so "laptop" ends up in a copy
  // with `conflictOf`, while "phone" stays in the item itself.
  await saveVaultItem(person.app, { ...item.payload, username: 'laptop' }, item)
  const copy = openVault().items.find(({ payload }) => payload.conflictOf)!
  return { current: itemCalled('Bank'), copy }
}

it('saves a new item, opens it and says so', async () => {
  await saveVaultItem(person.app, { type: 'login', title: 'Bank' }, null)
  const { record } = itemCalled('Bank')
  expect(openVault()).toMatchObject({ panel: record.id, toast: 'Bank saved and encrypted', notice: '' })
})

it('shows a saved item when the list can’t be refreshed, and goes on from there', async () => {
  const { app } = person
  // Only the refresh is cut off. The write goes through, so the save counts as done and the
  // failure appears as a notice, not as an error.
  loseConnection('/api/sync')
  await saveVaultItem(app, { type: 'login', title: 'Bank' }, null)
  expect(app.state.get().error).toBe('')
  expect(openVault().notice).toBe('Saved. The list could not be refreshed: the server could not be reached.')

  const item = itemCalled('Bank')
  // This save starts from the item as the list shows it without a refresh. If its revision were
  // outdated, the edit would end as a conflict and the last line would find two titles.
  await saveVaultItem(app, { ...item.payload, title: 'Old bank' }, item)
  vi.restoreAllMocks()
  await refreshVault(app)
  expect(person.titles()).toEqual(['Old bank'])
})

it('keeps the editor open when an edit could not be saved', async () => {
  const { app } = person
  const item = await anItemEditedTwice()
  loseConnection('PUT')
  expect(await saveVaultItem(app, { ...item.payload, username: 'laptop' }, item)).toBeUndefined()
  expect(app.state.get().error).toBe("The server can't be reached. Check your connection and try again.")
  // `toBe` asks for the very same object: the editor must still hold the version it began with, or
  // a second attempt could overwrite the edit of the other device unnoticed.
  expect(openVault().editing?.item).toBe(item)
})

it.each([
  ['a new item', null],
  ['an edit', 'Bank'],
])('saves %s once when two answers were lost and a third request never arrived', async (_what, edited) => {
  const { app, addElsewhere } = person
  if (edited) await addElsewhere(edited)
  await refreshVault(app)
  const item = edited ? itemCalled(edited) : null
  // All four attempts share this id. For a new item it is what makes them attempts at one item,
  // since a new item is stored under the id of its draft.
  const draft = { id: crypto.randomUUID() }
  const save = (title: string) => saveVaultItem(app, { type: 'login', title }, item, { draft })

  // After these two saves the server holds "Old bank", though the app was told of two failures.
  // The third attempt changes nothing there, so the fourth has to replace a version that the app
  // never saw confirmed.
  loseAnswers()
  expect(await save('Old bank')).toBeUndefined()
  expect(await save('Old bank')).toBeUndefined()
  vi.restoreAllMocks()
  loseConnection('PUT')
  expect(await save('New bank')).toBeUndefined()
  vi.restoreAllMocks()
  await save('My bank')
  expect(person.titles()).toEqual(['My bank'])
  expect(openVault().panel).toBe(itemCalled('My bank').record.id)
})

it.each(['before', 'after'])('saves a new item once when its first request arrives just %s the next', async (when) => {
  const { fetch } = globalThis
  let first: (() => Promise<Response>) | undefined
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (url, init) => {
    if (init?.method !== 'PUT') return fetch(url, init)
    if (!first) {
      // The first request is held back and reported as failed. It is delivered around the next
      // write, as when a slow network brings it after the app has given up on it.
      first = () => fetch(url, init)
      throw new TypeError('Failed to fetch')
    }
    // With "before", "Old bank" already exists when "My bank" arrives. With "after", the late
    // request meets an item that is there already and must not replace it. The held request is
    // sent along with every later PUT, not just the second.
    if (when === 'before') await first()
    const answer = await fetch(url, init)
    if (when === 'after') await first()
    return answer
  })
  const draft = { id: crypto.randomUUID() }
  const save = (title: string) => saveVaultItem(person.app, { type: 'login', title }, null, { draft })
  expect(await save('Old bank')).toBeUndefined()
  await save('My bank')
  expect(person.titles()).toEqual(['My bank'])
})

it('keeps another device’s edit of a new item when the answer to its first save was lost', async () => {
  const { app, vault } = person
  const draft = { id: crypto.randomUUID() }
  const save = () => saveVaultItem(app, { type: 'login', title: 'Bank' }, null, { draft })
  loseAnswers()
  await save()
  vi.restoreAllMocks()
  // Brings in the item whose first save seemed to fail, so that the other device can base its edit
  // on the stored revision.
  await refreshVault(app)
  const { record, payload } = itemCalled('Bank')
  await app.api.putItem(await vault.session.updateItem(record, { ...payload, title: 'Phone' }), record.revision)
  // The draft id is known to the server, but what is stored there is no longer what this device
  // sent. Overwriting it would lose "Phone", so both versions must remain.
  await save()
  expect(person.titles()).toEqual(['Phone', 'Bank'])
})

it('leaves the person where they have gone during a save', async () => {
  const { app, addElsewhere } = person
  await addElsewhere('Bank')
  await refreshVault(app)
  // Not awaited, so that the editor for "Bank" opens while "Mail" is still on its way. The end of
  // the save must not then lead to the new item.
  const saving = saveVaultItem(app, { type: 'login', title: 'Mail' }, null)
  editItem(app, itemCalled('Bank'))
  await saving
  expect(openVault().editing?.item).toBe(itemCalled('Bank'))
})

it('says so when an item is saved again while its last change is still being saved', async () => {
  const { app, addElsewhere } = person
  await addElsewhere('Bank')
  await refreshVault(app)
  const item = itemCalled('Bank')
  const edit = (username: string) => {
    editItem(app, item)
    return saveVaultItem(app, { ...item.payload, username }, item)
  }
  const saving = edit('first')
  // Both edits start from the same revision. If the second were sent too, it would conflict with
  // the person's own first one, so it is refused and only "first" is stored.
  expect(await edit('second')).toBeUndefined()
  expect(app.state.get().error).toBe('The last change is still being saved. Try again in a moment.')
  await saving
  expect(openVault().items.map(({ payload }) => payload.username)).toEqual(['first'])
})

it.each([
  ['edited', editItem],
  ['pinned', togglePin],
])(
  'lets no item be %s while its last change is being saved, since the two would end as a conflict',
  async (_, change) => {
    const { app, addElsewhere } = person
    await addElsewhere('Bank')
    await refreshVault(app)
    const item = itemCalled('Bank')
    editItem(app, item)
    const saving = saveVaultItem(app, { ...item.payload, username: 'ada' }, item)
    closePanel(app)
    // `editItem` and `togglePin` take the same arguments, and `await` works with either. The call
    // has to come back while the save is still running, for it is refused and doesn't wait.
    await change(app, item)
    expect(openVault().editing).toBeNull()
    expect(app.state.get().error).toBe('The last change is still being saved. Try again in a moment.')
    await saving
    // The message holds only as long as the save does, so its end must also take the message away.
    expect(app.state.get().error).toBe('')
    expect(openVault().items.map(({ payload }) => payload.username)).toEqual(['ada'])
  },
)

it('says that an item is still being saved until that save ends, and not the save of another item', async () => {
  const { app, addElsewhere } = person
  for (const title of ['Bank', 'Mail']) await addElsewhere(title)
  await refreshVault(app)
  const putItem = app.api.putItem.bind(app.api)
  const release = new Map<string, () => void>()
  vi.spyOn(app.api, 'putItem').mockImplementation(async (record, ifRevision) => {
    // Each write waits here until the test calls the function stored under its record id, which
    // lets the test choose the order in which the two saves end.
    await new Promise<void>((resolve) => release.set(record.id, resolve))
    return putItem(record, ifRevision)
  })
  const [bank, mail] = ['Bank', 'Mail'].map(itemCalled) as [DecryptedItem, DecryptedItem]
  const saving = [bank, mail].map((item) => saveVaultItem(app, { ...item.payload, username: 'ada' }, item))
  // Before both writes have arrived, `release` has no function for them, and the calls below would
  // fail.
  await vi.waitFor(() => expect(release.size).toBe(2), 10_000)
  editItem(app, bank)
  // Only "Mail" ends here. The message is about "Bank", so it has to outlast this save and go with
  // the next one.
  release.get(mail.record.id)!()
  await saving[1]
  expect(app.state.get().error).toBe('The last change is still being saved. Try again in a moment.')
  release.get(bank.record.id)!()
  await saving[0]
  expect(app.state.get().error).toBe('')
})

it('pins an item once, however often the button is pressed', async () => {
  const { app, addElsewhere } = person
  await addElsewhere('Bank')
  await refreshVault(app)
  const item = itemCalled('Bank')
  // Both presses start from the same unpinned item, so both mean "pin". Toggling the stored value
  // twice would leave it unpinned.
  await Promise.all([togglePin(app, item), togglePin(app, item)])
  expect(openVault().items.map(({ payload }) => payload.pinned)).toEqual([true])
  expect(app.state.get().error).toBe('')
  // The item is looked up again because the earlier one still says that it isn't pinned. Unpinning
  // removes the key instead of storing `false`.
  await togglePin(app, itemCalled('Bank'))
  expect(itemCalled('Bank').payload).not.toHaveProperty('pinned')
})

/** An item as this device shows it, with a password that was replaced, while another device has saved it since. */
async function anItemChangedElsewhere(change: ItemPayload) {
  const { app, vault } = person
  const secretHistory = [{ field: 'password', value: 'first', replacedAt: '2026' }]
  const payload = { type: 'login', title: 'Bank', password: 'second', secretHistory }
  const record = await vault.session.createItem(vault.vault.id, crypto.randomUUID(), payload)
  await app.api.putItem(record)
  await refreshVault(app)
  // Written on top of revision 1, with no refresh after it. The returned item therefore has
  // "second" as its password and none of `change`, just as the person sees it.
  await app.api.putItem(await vault.session.updateItem(record, { ...payload, ...change }), 1)
  return itemCalled('Bank')
}

it.each<[string, (item: DecryptedItem) => Promise<unknown>, object]>([
  ['a pin', (item) => togglePin(person.app, item), { pinned: true }],
  ['a confirmed secret', (item) => confirmPreviousSecret(person.app, item), { secretHistory: undefined }],
])('changes nothing but %s of what another device has saved meanwhile', async (_what, change, changed) => {
  const item = await anItemChangedElsewhere({ username: 'phone', url: 'https://bank.example' })
  const { payload } = item
  await change(item)
  // The expected payload is the version the person saw, plus the other device's fields, plus the
  // one change. `toEqual` treats an undefined key as a missing one, so `secretHistory: undefined`
  // asks for no history at all.
  expect(openVault().items.map((newest) => newest.payload)).toEqual([
    { ...payload, username: 'phone', url: 'https://bank.example', ...changed, ...dated },
  ])
})

it('pins what the person sees, also when another device has pinned it or given it another password', async () => {
  const item = await anItemChangedElsewhere({ password: 'newest', pinned: true })
  // The person saw an unpinned item, so the press means "pin". The newest version is pinned
  // already and must stay so, where a plain toggle would give false.
  await togglePin(person.app, item)
  expect(openVault().items.map(({ payload }) => [payload.password, payload.pinned])).toEqual([['newest', true]])
})

it('keeps the previous password when the person has confirmed another one than the newest', async () => {
  const item = await anItemChangedElsewhere({ password: 'third' })
  // The person confirms "second", but the newest password is "third", which they haven't seen.
  // Dropping "first" now could take away the only one that still works.
  await confirmPreviousSecret(person.app, item)
  expect(itemCalled('Bank').payload).toMatchObject({ password: 'third', secretHistory: [{ value: 'first' }] })
  expect(person.app.state.get().error).toBe(
    'This item changed on another device, so its previous value was kept. Review the latest version first.',
  )
})

it.each(['/api/sync', '/api/items'])(
  'changes nothing on screen or on the server when a pin can’t reach %s',
  async (path) => {
    const item = await anItemChangedElsewhere({ password: 'newest' })
    // A pin needs both paths, one to fetch the newest version and one to write it. Whichever
    // fails, nothing may be half done.
    loseConnection(path)
    expect(await togglePin(person.app, item)).toBeUndefined()
    expect(person.app.state.get().error).toBe("The server can't be reached. Check your connection and try again.")
    // The connection has to be back for the refresh, which shows whether the server has stored a
    // pin after all.
    vi.restoreAllMocks()
    await refreshVault(person.app)
    expect(openVault().items.map(({ payload }) => [payload.password, payload.pinned])).toEqual([['newest', undefined]])
  },
)

it.each<[string, (copy: DecryptedItem) => Promise<unknown>]>([
  ['an edit', (copy) => saveVaultItem(person.app, { ...copy.payload, username: 'ada' }, copy)],
  ['a pin', (copy) => togglePin(person.app, copy)],
])('ends a conflict with %s of the copy, once the other version is deleted', async (_what, save) => {
  const { current, copy } = await aConflictPair()
  // While the other version exists, the conflict is still undecided, so a change of the copy must
  // keep its link.
  await save(copy)
  // Looked up by id at each call, since every save puts a newer version in the place of `copy`.
  const saved = () => openVault().items.find(({ record }) => record.id === copy.record.id)!
  expect(saved().payload.conflictOf).toBe(current.record.id)
  await deleteVaultItem(person.app, current)
  // The same action as before, but the link now points to a deleted item, so both conflict fields
  // go.
  await save(saved())
  expect(saved().payload).not.toHaveProperty('conflictOf')
  expect(saved().payload).not.toHaveProperty('conflictAt')
})

it('keeps an edit beside the item when another device has saved the item first', async () => {
  const item = await anItemEditedTwice()
  // A refresh doesn't change what the editor began with.
  await refreshVault(person.app)
  await saveVaultItem(person.app, { ...item.payload, username: 'laptop' }, item)
  expect(openVault().items.map(({ payload }) => payload.username)).toEqual(['phone', 'laptop'])
  expect(openVault()).toMatchObject({ panel: item.record.id, editing: null, toast: '' })
})

it('deletes an item only if no other device has changed what the person saw', async () => {
  const { app } = person
  // The editor shows the version from before "phone", so the deletion is refused with a notice.
  // The next call passes the version in the list, which the person can now see.
  await deleteVaultItem(app, await anItemEditedTwice())
  expect(openVault().notice).toBe(
    'This item changed on another device, so it was not deleted. Review the latest version first.',
  )
  await deleteVaultItem(app, itemCalled('Bank'))
  expect(openVault()).toMatchObject({ items: [], panel: null, editing: null, toast: 'Item deleted.' })
})

it('deletes an item from an outdated editor once the person was told what they had not seen', async () => {
  const { app, vault } = person
  const item = await anItemEditedTwice()
  await deleteVaultItem(app, item)
  // The refused deletion has also brought the newer version into the list, so this is "phone", and
  // the other device can build "tablet" on it.
  const { record, payload } = itemCalled('Bank')
  await app.api.putItem(await vault.session.updateItem(record, { ...payload, username: 'tablet' }), record.revision)
  // Being told of "phone" doesn't cover "tablet", so the same call is refused a second time. The
  // third succeeds with the same outdated item, because nothing has changed since the last notice.
  await deleteVaultItem(app, item)
  expect(openVault()).toMatchObject({ notice: expect.stringContaining('was not deleted'), editing: { item } })
  expect(itemCalled('Bank').payload.username).toBe('tablet')
  await deleteVaultItem(app, item)
  expect(openVault()).toMatchObject({ items: [], panel: null, editing: null, notice: '', toast: 'Item deleted.' })
})

it('deletes an item at once when another device has only pinned it', async () => {
  const { app, vault, addElsewhere } = person
  const { record, payload } = await addElsewhere('Bank')
  await refreshVault(app)
  editItem(app, itemCalled('Bank'))
  await app.api.putItem(await vault.session.updateItem(record, { ...payload, pinned: true }), 1)
  // The editor still holds the unpinned version. A pin changes nothing that the person would want
  // to read before deleting, so no notice is needed.
  await deleteVaultItem(app, openVault().editing!.item)
  expect(openVault()).toMatchObject({ items: [], panel: null, editing: null, notice: '', toast: 'Item deleted.' })
})

it('takes an item for deleted when only the answer to the deletion was lost', async () => {
  const { app, addElsewhere } = person
  await addElsewhere('Bank')
  await refreshVault(app)
  const item = itemCalled('Bank')
  openPanel(app, item.record.id)
  const putItem = app.api.putItem.bind(app.api)
  // A deletion is a write as well. This one is stored before the error is thrown, and as the mock
  // applies once, the second attempt reaches the real method.
  vi.spyOn(app.api, 'putItem').mockImplementationOnce(async (...write) => {
    await putItem(...write)
    throw new TypeError('Failed to fetch')
  })
  await deleteVaultItem(app, item)
  expect(app.state.get().error).not.toBe('')
  // The item is outdated now, since the server has it as deleted. That must count as success and
  // not as a change by another device.
  await deleteVaultItem(app, item)
  expect(openVault()).toMatchObject({ items: [], panel: null, notice: '', toast: 'Item deleted.' })
})

it('merges two versions into one', async () => {
  const { app } = person
  // `username: 'copy'` picks the value of the copy, which is "laptop". The current item has
  // "phone".
  await mergeConflictCopies(app, await aConflictPair(), { username: 'copy' })
  expect(openVault().items.map(({ payload }) => payload.username)).toEqual(['laptop'])
  expect(openVault().toast).toBe('Merged. Both devices now have the same version.')
})

it('leaves a new item open that the person has begun to write during a merge', async () => {
  const { app } = person
  const pair = await aConflictPair()
  const merging = mergeConflictCopies(app, pair, {})
  openPanel(app, PANELS.newItem)
  await merging
  expect(openVault().panel).toBe(PANELS.newItem)
})

it('opens after a save what the person wanted to open while it ran', async () => {
  const { app, addElsewhere } = person
  await addElsewhere('Bank')
  await refreshVault(app)
  const item = itemCalled('Bank')
  editItem(app, item)
  // `openPanel` doesn't leave an editor with unsaved text at once.
  setUnsaved(app, true)
  const saving = saveVaultItem(app, { ...item.payload, username: 'ada' }, item)
  openPanel(app, PANELS.health)
  // The wish is only remembered here, and the end of the save carries it out.
  expect(openVault().panel).toBe(item.record.id)
  await saving
  expect(openVault()).toMatchObject({ panel: PANELS.health, editing: null, leavingFor: null })
})

it.each([
  [
    'the item has changed again',
    async () => {
      const { app, vault } = person
      const { record, payload } = itemCalled('Bank')
      // The payload stays the same and only the revision moves on, which is enough to make the
      // pair outdated. The changed item, the old copy and the merge then make three.
      await app.api.putItem(await vault.session.updateItem(record, payload), record.revision)
    },
    'The item changed again on another device, so the merge was kept as another copy. Compare again.',
    3,
  ],
  [
    'the copy can’t be deleted',
    async () => loseConnection('PUT', { after: 1 }),
    'Merged. The other version could not be deleted: the server could not be reached.',
    2,
  ],
])('says how a merge ended when %s', async (_case, happen, notice, itemCount) => {
  const { app } = person
  const pair = await aConflictPair()
  // Has to come after the pair is made, whose own writes would otherwise be cut off or counted.
  // With `after: 1` the merged version gets through and the deletion of the copy doesn't, which
  // leaves two items.
  await happen()
  await mergeConflictCopies(app, pair, {})
  expect(openVault()).toMatchObject({ notice, comparing: null })
  expect(openVault().items).toHaveLength(itemCount)
})

it('turns the other version into an ordinary item', async () => {
  await keepBothVersions(person.app, await aConflictPair())
  expect(person.titles()).toEqual(['Bank', 'Bank (other device)'])
  expect(openVault().toast).toBe('Kept both. The other version is saved as “Bank (other device)”.')
  expect(itemCalled('Bank (other device)').payload).not.toHaveProperty('conflictOf')
})

const threeLogins = ['Bank', 'Mail', 'Shop'].map((title) => ({ type: 'login', title }))

it('says how far an import came, and shows what it saved', async () => {
  const { app } = person
  const onProgress = vi.fn()
  // The first two writes succeed and the third fails. The import rejects, yet the two stored items
  // must be on screen without a further refresh by the test.
  loseConnection('PUT', { after: 2 })
  await expect(importItems(app, threeLogins, onProgress)).rejects.toThrow(
    'Saved 2 of 3 items, then the server could not be reached.',
  )
  expect(onProgress.mock.calls).toEqual([
    [1, 3],
    [2, 3],
  ])
  expect(person.titles()).toEqual(['Bank', 'Mail'])
})

it.each([
  ['says nothing more to somebody who has stayed with an import', () => {}, ''],
  ['tells somebody who has left an import how it ended', () => closePanel(person.app), '3 items saved and encrypted.'],
])('%s', async (_case, go, notice) => {
  const { app } = person
  openPanel(app, PANELS.import)
  // `go` is passed as the progress callback, so the person leaves after the first saved item,
  // while the import is still running.
  await importItems(app, threeLogins, go)
  expect(openVault().notice).toBe(notice)
})

it('runs one import at a time', async () => {
  const { app } = person
  let second: Promise<unknown> | undefined
  await importItems(app, threeLogins, () => {
    // `??=` starts the second import at the first progress call only, which is why its message
    // says 1 of 3. The `catch` is attached at once, so the early rejection doesn't count as
    // unhandled.
    second ??= importItems(app, threeLogins).catch((error) => error.message)
  })
  expect(await second).toBe(
    'Another import or restore is still under way: 1 of 3 items are saved. Try again when it has ended.',
  )
  expect(person.titles()).toEqual(['Bank', 'Mail', 'Shop'])
})

it('says after the next unlock how far an import came that a lock has stopped', async () => {
  const { app } = person
  update(app, { place: { view: 'unlocked' } })
  // The lock falls in the progress call after the first item, so "Mail" is never saved and the
  // count stays at 1 of 2.
  const importing = importItems(app, [{ title: 'Bank' }, { title: 'Mail' }], () => lockVault(app))
  await expect(importing).rejects.toThrow('vault is locked')
  expect(openVault().notice).toBe('')
  // Called directly in place of a real unlock. Until then the notice stays empty, as somebody who
  // has just locked the vault wouldn't see it.
  tellStoppedRun(app)
  expect(openVault().notice).toBe('Your import or restore stopped when the vault was locked: 1 of 2 items were saved.')
})
