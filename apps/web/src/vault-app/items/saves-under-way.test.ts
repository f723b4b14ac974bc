/** A screen may pass the very item or draft that it got, or an equal copy. A save must work the same with both. */
import type { DecryptedItem } from '@orvane-tavra/web-core'
import { afterAll, afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { rawKeyAdapter } from '../../../../../packages/web-core/src/vault/raw-key-adapter.ts'
import { onAnotherDevice } from '../../../../../packages/web-core/test/a-vault.ts'
import { startTestServer, type TestServer } from '../../../../server/test/test-server.ts'
import { PANELS } from '../../lib/places.ts'
import { update, updateOpen } from '../app.ts'
import { lockVault } from '../lock-vault.ts'
import { editItem, openPanel } from '../open-vault/selection.ts'
import { refreshVault } from '../sync/refresh-vault.ts'
import { aNetwork } from '../test/a-web-vault.ts'
import { anOpenVault } from '../test/an-open-vault.ts'
import { togglePin } from './change-newest-version.ts'
import { saveVaultItem } from './save-vault-item.ts'

let server: TestServer
let person: Awaited<ReturnType<typeof anOpenVault>>
let network: ReturnType<typeof aNetwork>
let bank: DecryptedItem
let draft: { id: string }

beforeAll(async () => {
  server = await startTestServer()
})
afterAll(() => server.stop())
beforeEach(async () => {
  network = aNetwork()
  person = await anOpenVault(server)
  await person.addElsewhere('Bank')
  await refreshVault(person.app)
  bank = openVault().items[0]!
  draft = { id: crypto.randomUUID() }
})
afterEach(() => {
  vi.unstubAllGlobals()
})

/**
 * Read afresh on each call, because beforeEach replaces `person` and a save or refresh changes the
 * state.
 */
const openVault = () => person.app.state.get().open
const isItem = (path: string) => path.startsWith('/api/items/')

const edit = (item: DecryptedItem) => saveVaultItem(person.app, { ...item.payload, title: 'My bank' }, item)

/** Saves a new item, with another user name every time. */
const add = (newItem: typeof draft) =>
  saveVaultItem(person.app, { type: 'login', title: 'Mail', username: crypto.randomUUID() }, null, { draft: newItem })

/**
 * Makes what a caller passes: the same object, or with structuredClone an equal one. idOfEdit
 * builds its key from the record's id and revision, or a draft's id and 0, so both give the same
 * key.
 */
type Copy = <T>(value: T) => T
const itself: Copy = (value) => value

const saves: [string, (copy: Copy) => Promise<unknown>, string[]][] = [
  ['an edit', (copy) => edit(copy(bank)), ['My bank']],
  ['a pin', (copy) => togglePin(person.app, copy(bank)), ['Bank']],
  ['a new item', (copy) => add(copy(draft)), ['Bank', 'Mail']],
]

it.each(saves)('saves %s once when an equal copy is saved at the same time', async (_what, save, titles) => {
  await Promise.all([save(itself), save(structuredClone)])
  expect(person.titles()).toEqual(titles)
  // Both saves began with no editor open, so saveOnce takes the second for a repeated press and
  // leaves the error line empty.
  expect(person.app.state.get().error).toBe('')
})

it.each(saves)('saves %s once when an answer was lost and an equal copy is tried next', async (_what, save, titles) => {
  network.loseAnswers(isItem)
  expect(await save(itself)).toBeUndefined()
  network.mend()
  // For the new item this try has another user name, so its payload differs from the stored one.
  // The records remembered under the edit's id lead storeItem to the stored record, which it
  // replaces instead of adding a second.
  await save(structuredClone)
  expect(person.titles()).toEqual(titles)
})

it('opens no editor for an equal copy of what is being saved', async () => {
  // Not awaited yet, so that the next call comes while the save is under way.
  const saving = edit(bank)
  editItem(person.app, structuredClone(bank))
  expect(openVault().editing).toBeNull()
  await saving
  editItem(person.app, structuredClone(openVault().items[0]!))
  expect(openVault().editing).not.toBeNull()
})

it('leaves another failure on the error line when a save ends', async () => {
  const saving = edit(bank)
  editItem(person.app, bank)
  update(person.app, { error: 'Copy failed.' })
  await saving
  // saveOnce clears the error line only while it still holds its own message.
  expect(person.app.state.get().error).toBe('Copy failed.')
})

it('opens a new item once it is saved, also when an equal copy has replaced its draft', async () => {
  const { app } = person
  openPanel(app, PANELS.newItem)
  const saving = add(openVault().newItem)
  updateOpen(app, { newItem: structuredClone(openVault().newItem) })
  await saving
  expect(openVault().panel).toBe(openVault().newItem.id)
})

it('lets an item be edited again after a lock that came while it was being saved', async () => {
  const { app, vault } = person
  update(app, { place: { view: 'unlocked' } })
  // This request never settles, so the save never ends and its id stays among the edits under way
  // in the old session.
  vi.spyOn(app.api, 'putItem').mockReturnValueOnce(new Promise(() => {}))
  void edit(bank)
  await expect.poll(() => app.api.putItem).toHaveBeenCalled()
  lockVault(app)

  const { session } = await onAnotherDevice(vault, rawKeyAdapter)
  // Edits under way are kept per session. The item still has its old revision and so the same edit
  // id, but the new session knows of no save for it.
  app.unlocked = { session, keyBundle: vault.keyBundle }
  await refreshVault(app)
  await edit(openVault().items[0]!)
  expect(person.titles()).toEqual(['My bank'])
})

it('keeps one conflict copy when the answer to it was lost', async () => {
  const { app, vault } = person
  // Writes over revision 1, the one `bank` holds, so the edits below start from an outdated
  // revision and must conflict.
  await app.api.putItem(await vault.session.updateItem(bank.record, { ...bank.payload, title: 'Phone' }), 1)
  // Leaves out the item's own path: the refusal still arrives, and only the answer for the
  // conflict copy, which has an id of its own, is lost.
  network.loseAnswers((path) => isItem(path) && !path.endsWith(bank.record.id))
  expect(await edit(bank)).toBeUndefined()
  network.mend()
  // The retry finds the stored copy among the sent records and replaces it, yet still reports a
  // conflict with the original.
  expect(await edit(bank)).toMatchObject({ conflict: true, originalId: bank.record.id })
  expect(person.titles()).toEqual(['Phone', expect.stringContaining('My bank (conflict copy')])
  expect(openVault().panel).toBe(bank.record.id)
})
