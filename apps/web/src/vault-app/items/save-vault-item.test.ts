/*
 * Follows a save from the editor to the list through the cases that could lose or double a text:
 * lost answers, late requests, writes by other devices, and a second change during a save. Other
 * devices are played by sealing a record with the session and putting it straight to the server,
 * which leaves the app's own state behind until it refreshes. Lost connections and answers are
 * played by replacing fetch, and restoring the mocks brings the connection back within a test. The
 * tests then read the vault's items, panel, notice and error.
 */
import { confirmSecretChange, type DecryptedItem, type ItemPayload } from '@orvane-tavra/web-core'
import { expect, it, vi } from 'vitest'
import { PANELS } from '../../lib/places.ts'
import { heldSession } from '../held-session.ts'
import { closePanel, editItem, leaveUnsaved, openPanel, setUnsaved } from '../open-vault/selection.ts'
import { refreshVault } from '../sync/refresh-vault.ts'
import { confirmPreviousSecret, togglePin } from './change-newest-version.ts'
import { deleteVaultItem } from './delete-vault-item.ts'
import { saveVaultItem } from './save-vault-item.ts'
import { aPersonForEachTest, loseConnection } from './test/a-person-for-each-test.ts'

const { person, openVault, itemCalled, anItemEditedTwice, aConflictPair } = aPersonForEachTest()

/** The server stores every write, but its answer breaks off. */
function loseAnswers() {
  // Taken before the spy is set, since the mock would otherwise call itself.
  const { fetch } = globalThis
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (url, init) => {
    const response = await fetch(url, init)
    if (init?.method !== 'PUT') return response
    // The status and headers still arrive, and the failure comes when the body is read. By then
    // the real request has been stored.
    const body = new ReadableStream({ pull: (answer) => answer.error(new TypeError('network error')) })
    return new Response(body, response)
  })
}

it('saves a new item, opens it and says so', async () => {
  await saveVaultItem(person.app, { type: 'login', title: 'Bank' }, null)
  const { record } = itemCalled('Bank')
  expect(openVault()).toMatchObject({ panel: record.id, toast: 'Bank saved and encrypted', notice: '' })
})

it('shows a saved item when the list can’t be refreshed, and goes on from there', async () => {
  const { app } = person
  // Breaks the refresh but not the write, so the item can reach the list only from the record that
  // the save returned.
  loseConnection('/api/sync')
  await saveVaultItem(app, { type: 'login', title: 'Bank' }, null)
  expect(app.state.get().error).toBe('')
  expect(openVault().notice).toBe('Saved. The list could not be refreshed: the server could not be reached.')

  const item = itemCalled('Bank')
  // This edit has to replace the record of the first save, though no refresh has confirmed it. A
  // wrong revision would leave a conflict copy, and the last check would find two titles.
  await saveVaultItem(app, { ...item.payload, title: 'Old bank' }, item)
  vi.restoreAllMocks()
  await refreshVault(app)
  expect(person.titles()).toEqual(['Old bank'])
})

it('saves an edit that was begun before the password was confirmed, and brings no previous one back', async () => {
  const { app } = person
  await saveVaultItem(app, { type: 'login', title: 'Bank', password: 'first' }, null)
  await saveVaultItem(app, { ...itemCalled('Bank').payload, password: 'second' }, itemCalled('Bank'))
  const item = itemCalled('Bank')
  await confirmPreviousSecret(app, item)
  // The item was taken before the confirmation, so its payload still lists the first password. The
  // confirmed record counts as known to the person, because it differs only in history and times
  // and holds no previous value that the item lacks.
  await saveVaultItem(app, { ...item.payload, username: 'ada' }, item)
  expect(openVault().items.map(({ payload }) => [payload.username, payload.secretHistory])).toEqual([
    ['ada', undefined],
  ])
})

it.each<[string, ItemPayload, (string | undefined)[]]>([
  ['another text', { username: 'ada' }, []],
  ['a new password', { password: 'third' }, ['second']],
])('brings no previous password back with %s when another device has just dropped it for a share', async (...row) => {
  const [, edit, previous] = row
  const { app, vault } = person
  await saveVaultItem(app, { type: 'login', title: 'Bank', password: 'first' }, null)
  await saveVaultItem(app, { ...itemCalled('Bank').payload, password: 'second' }, itemCalled('Bank'))
  const item = itemCalled('Bank')
  const confirmed = await vault.session.updateItem(item.record, confirmSecretChange(item.payload))
  // The app doesn't hear of this write, so the save starts from the old record. It has to refresh,
  // find the newer one and take the confirmed secrets out of its own payload.
  await app.api.putItem(confirmed, item.record.revision)
  await saveVaultItem(app, { ...item.payload, ...edit }, item)
  const historyOf = ({ payload }: DecryptedItem) => (payload.secretHistory ?? []).map(({ value }) => value)
  expect(openVault().items.map(historyOf)).toEqual([previous])
})

it('loses no password that another device has saved, though the item shows the same one again', async () => {
  const { app, vault } = person
  await saveVaultItem(app, { type: 'login', title: 'Bank', password: 'first' }, null)
  const item = itemCalled('Bank')
  // The visible texts are the same as before, and only the history tells that another password was
  // in use for a while. That unknown value keeps the newer record from being replaced as if the
  // person had seen it.
  const secretHistory = [{ field: 'password', value: 'of an agent', replacedAt: '2026' }]
  const changedBack = await vault.session.updateItem(item.record, { ...item.payload, secretHistory })
  await app.api.putItem(changedBack, item.record.revision)
  await saveVaultItem(app, { ...item.payload, username: 'ada' }, item)
  // Looks through all items as text, since it doesn't matter which of them keeps the value.
  expect(JSON.stringify(openVault().items)).toContain('of an agent')
})

it('keeps the password of a try whose answer was lost, since another device may have shown it', async () => {
  const { app } = person
  await saveVaultItem(app, { type: 'login', title: 'Bank', password: 'first' }, null)
  const item = itemCalled('Bank')
  loseAnswers()
  await saveVaultItem(app, { ...item.payload, password: 'second' }, item)
  vi.restoreAllMocks()
  // Before this try the vault is refreshed, and the stored record matches one that was sent. Its
  // password is therefore added to the history, though this device never saw that save succeed.
  await saveVaultItem(app, { ...item.payload, password: 'third' }, item)
  const { password, secretHistory } = itemCalled('Bank').payload
  expect([password, ...secretHistory!.map(({ value }) => value)]).toEqual(['third', 'second', 'first'])
  await confirmPreviousSecret(app, itemCalled('Bank'))
  expect(itemCalled('Bank').payload).not.toHaveProperty('secretHistory')
})

it('refuses an item that is full of previous values, and says how to make room', async () => {
  const { app } = person
  const change = async (letter: string) => {
    // The first call finds no item and creates one. The later ones edit it, and each pushes the
    // present secret into the history.
    const item = itemCalled('Certificate') ?? null
    await saveVaultItem(app, { type: 'api_secret', title: 'Certificate', secret: letter.repeat(240_000) }, item)
  }
  for (const letter of 'abc') await change(letter)
  expect(app.state.get().error).toBe('')
  // The payload would hold four values of 240,000 characters, three of them previous. Those make
  // up 720,000 of about 960,000, more than half, so the message blames the history and not the
  // size of the new secret.
  await change('d')
  expect(app.state.get().error).toMatch(/^This item is full: it keeps 3 previous values\./)
  expect(itemCalled('Certificate').payload).toMatchObject({ secret: /^c+$/, secretHistory: [{}, {}] })
})

it('keeps the editor open when an edit could not be saved', async () => {
  const { app } = person
  const item = await anItemEditedTwice()
  loseConnection('PUT')
  expect(await saveVaultItem(app, { ...item.payload, username: 'laptop' }, item)).toBeUndefined()
  expect(app.state.get().error).toBe("The server can't be reached. Check your connection and try again.")
  // The same object must remain, because the next try needs the version that the person began
  // with.
  expect(openVault().editing?.item).toBe(item)
})

it('says no more why an item could not be saved once the person has discarded it', async () => {
  const { app } = person
  openPanel(app, PANELS.newItem)
  setUnsaved(app, true)
  loseConnection('PUT')
  await saveVaultItem(app, { type: 'login', title: 'Bank' }, null)
  closePanel(app)
  // Text is still unsaved, so closing the panel doesn't discard it yet and the error has to stay
  // until the person really leaves.
  expect(app.state.get().error).not.toBe('')
  leaveUnsaved(app)
  expect(app.state.get().error).toBe('')
})

it.each([
  ['a new item', null],
  ['an edit', 'Bank'],
])('saves %s once when two answers were lost and a third request never arrived', async (_what, edited) => {
  const { app, addElsewhere } = person
  if (edited) await addElsewhere(edited)
  await refreshVault(app)
  const item = edited ? itemCalled(edited) : null
  // All four tries must pass the same draft. For a new item it is the only link to the records
  // sent earlier, and without it each try would look like another item.
  const draft = { id: crypto.randomUUID() }
  const save = (title: string) => saveVaultItem(app, { type: 'login', title }, item, { draft })

  loseAnswers()
  expect(await save('Old bank')).toBeUndefined()
  expect(await save('Old bank')).toBeUndefined()
  vi.restoreAllMocks()
  loseConnection('PUT')
  expect(await save('New bank')).toBeUndefined()
  vi.restoreAllMocks()
  // Three records have been sent by now, but the server holds the second one. The refresh finds
  // the payload that matches, and this try replaces that record instead of adding an item.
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
      // Keeps the request as it was, to be sent later, while the app is told that it failed.
      first = () => fetch(url, init)
      throw new TypeError('Failed to fetch')
    }
    // The old request now takes the draft's id first, so the new one is refused. The save then
    // looks again for what an earlier try has stored, and replaces it.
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
  await refreshVault(app)
  const { record, payload } = itemCalled('Bank')
  await app.api.putItem(await vault.session.updateItem(record, { ...payload, title: 'Phone' }), record.revision)
  // The id of the draft is taken, but the payload there is no longer one that this device sent.
  // Replacing it would lose the phone's title, so the text is saved as a second item.
  await save()
  expect(person.titles()).toEqual(['Phone', 'Bank'])
})

it('leaves the person where they have gone during a save', async () => {
  const { app, addElsewhere } = person
  await addElsewhere('Bank')
  await refreshVault(app)
  const saving = saveVaultItem(app, { type: 'login', title: 'Mail' }, null)
  // Moves the person after the save has noted where they were, so its end must not open the new
  // item over this editor.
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
  // The second save is turned away at once and not queued, so its text never reaches the item.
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
    // Closes the editor first, so that an editor found open afterwards could only come from the
    // change under test.
    closePanel(app)
    await change(app, item)
    expect(openVault().editing).toBeNull()
    expect(app.state.get().error).toBe('The last change is still being saved. Try again in a moment.')
    await saving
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
    // Holds each write until the test releases it by its record's id, which lets the two saves end
    // in a chosen order.
    await new Promise<void>((resolve) => release.set(record.id, resolve))
    return putItem(record, ifRevision)
  })
  const [bank, mail] = ['Bank', 'Mail'].map(itemCalled) as [DecryptedItem, DecryptedItem]
  const saving = [bank, mail].map((item) => saveVaultItem(app, { ...item.payload, username: 'ada' }, item))
  // Both writes must have arrived at the mock, or there would be nothing to release below.
  await expect.poll(() => release.size).toBe(2)
  editItem(app, bank)
  release.get(mail.record.id)!()
  await saving[1]
  // The message was caused by the bank item, so the end of the other save must not clear it.
  expect(app.state.get().error).toBe('The last change is still being saved. Try again in a moment.')
  release.get(bank.record.id)!()
  await saving[0]
  expect(app.state.get().error).toBe('')
})

it.each<[string, (copy: DecryptedItem) => Promise<unknown>]>([
  ['an edit', (copy) => saveVaultItem(person.app, { ...copy.payload, username: 'ada' }, copy)],
  ['a pin', (copy) => togglePin(person.app, copy)],
])('ends a conflict with %s of the copy, once the other version is deleted', async (_what, save) => {
  const { current, copy } = await aConflictPair()
  await save(copy)
  const saved = () => openVault().items.find(({ record }) => record.id === copy.record.id)!
  expect(saved().payload.conflictOf).toBe(current.record.id)
  await deleteVaultItem(person.app, current)
  // Reads the copy from the list again, since the first save gave it a new revision. The marks go
  // now because the item they point to is deleted.
  await save(saved())
  expect(saved().payload).not.toHaveProperty('conflictOf')
  expect(saved().payload).not.toHaveProperty('conflictAt')
})

it('saves an edit as it is when another device has only sealed the item again since, as for a share', async () => {
  const { app } = person
  await saveVaultItem(app, { type: 'login', title: 'Bank' }, null)
  const item = itemCalled('Bank')
  const resealed = await heldSession(app).updateItem(item.record, item.payload)
  await app.api.putItem(resealed, item.record.revision)
  await saveVaultItem(app, { ...item.payload, username: 'ada' }, item)
  // The new item has revision 1, the second sealing 2 and the edit 3. One row also shows that no
  // conflict copy was made.
  expect(openVault().items.map(({ record, payload }) => [record.revision, payload.username])).toEqual([[3, 'ada']])
})

it('keeps an edit beside the item when another device has saved the item first', async () => {
  const item = await anItemEditedTwice()
  // A refresh doesn't change what the editor began with.
  await refreshVault(person.app)
  await saveVaultItem(person.app, { ...item.payload, username: 'laptop' }, item)
  expect(openVault().items.map(({ payload }) => payload.username)).toEqual(['phone', 'laptop'])
  // After a conflict the original is opened, not the copy, so that the person can compare the two,
  // and no toast claims a plain save.
  expect(openVault()).toMatchObject({ panel: item.record.id, editing: null, toast: '' })
})

it('opens after a save what the person wanted to open while it ran', async () => {
  const { app, addElsewhere } = person
  await addElsewhere('Bank')
  await refreshVault(app)
  const item = itemCalled('Bank')
  editItem(app, item)
  setUnsaved(app, true)
  const saving = saveVaultItem(app, { ...item.payload, username: 'ada' }, item)
  openPanel(app, PANELS.health)
  // The unsaved text holds the person at the item for now. The wish to leave is kept and carried
  // out once the save has ended.
  expect(openVault().panel).toBe(item.record.id)
  await saving
  expect(openVault()).toMatchObject({ panel: PANELS.health, editing: null, leavingFor: null })
})
