/*
 * Checks that text typed into an item editor outlives a lock and is offered again until it is
 * saved or discarded. A test types with `type`, locks and reopens the vault with `unlockAgain`,
 * and then looks at the offers in `keptTexts`. From there `continueText` reopens the editor and
 * `saveEditor` saves it. The stored texts belong to a user id and outlast the session, which is
 * what the tests about other tabs and other vaults rely on.
 */
import type { DecryptedItem } from '@orvane-tavra/web-core'
import { expect, it } from 'vitest'
import { wasmAdapter } from '../../../../../packages/web-core/src/vault/core-module-adapter.ts'
import { anItem, aVault, onAnotherDevice } from '../../../../../packages/web-core/test/a-vault.ts'
import { PANELS } from '../../lib/places.ts'
import { changeSetup, finishEditing, setValue, startEditing } from '../../screens/editor/editor-state.ts'
import { closeVault } from '../lock-vault.ts'
import { editItem, openPanel } from '../open-vault/selection.ts'
import { refreshVault } from '../sync/refresh-vault.ts'
import {
  continueText,
  discardText,
  dropAllTexts,
  dropText,
  findKeptTexts,
  holdText,
  keepText,
  openTextId,
} from './kept-text.ts'
import { saveVaultItem } from './save-vault-item.ts'
import { aPersonForEachTest } from './test/a-person-for-each-test.ts'

const { person, openVault, itemCalled } = aPersonForEachTest()

/** Types into the open editor, and returns the id under which that is kept. */
async function type(username: string) {
  const { editing, newItem } = openVault()
  // Starts from the saved item or an empty form each time, not from text typed earlier. A second
  // call therefore replaces the first text under the same id.
  const start = startEditing(editing ? { item: editing.item } : { initialType: newItem.type })
  const id = openTextId(openVault())!
  await keepText(person.app, id, setValue(start, 'username', username))
  return id
}

async function editBank() {
  const item = await person.addElsewhere('Bank')
  await refreshVault(person.app)
  editItem(person.app, itemCalled('Bank'))
  return item
}

async function unlockAgain(vault = person.vault) {
  closeVault(person.app)
  // A new session for the same vault, so the text must open without anything that the old session
  // held in memory.
  const { session } = await onAnotherDevice(vault, wasmAdapter)
  person.app.unlocked = { session, keyBundle: vault.keyBundle }
  // The refresh has to come first: `findKeptTexts` compares each text with the listed items to
  // leave out what is saved already.
  await refreshVault(person.app)
  await findKeptTexts(person.app)
}

/** Saves the open editor as it is. */
function saveEditor() {
  const { editing, newItem } = openVault()
  // `typed` is filled by `continueText`, so this works only after a text was continued.
  const end = finishEditing((editing ?? newItem).typed!)
  if ('refused' in end) throw new Error('the text was refused')
  // A new item is saved under the id of its draft, by which `isSaved` finds it later.
  return saveVaultItem(person.app, end.payload, editing?.item ?? null, editing ? {} : { draft: newItem })
}

const offered = () => openVault().keptTexts.map(({ title }) => title)
const usernames = () => openVault().items.map(({ payload }) => payload.username)

it('leads back to an edit after a lock, until it is dropped', async () => {
  await editBank()
  await type('early')
  // Both texts have the same id, so only "late" is left to be offered.
  const id = await type('late')
  await unlockAgain()
  expect(openVault()).toMatchObject({ panel: null, keptTexts: [{ id, title: 'Bank', isNew: false }] })
  await continueText(person.app, id)
  expect(openVault()).toMatchObject({
    panel: itemCalled('Bank').record.id,
    editing: { id, typed: { payload: { username: 'late' } } },
  })
  dropText(person.app, id)
  await unlockAgain()
  expect(offered()).toEqual([])
})

it('says which of two logins of one site the text belongs to', async () => {
  const { app, vault } = person
  for (const username of ['maya', 'maya@work.example']) {
    // Both items have the title "Bank", so the offer has to add the username to tell them apart.
    const { record } = await anItem(vault, { title: 'Bank', username })
    await app.api.putItem(record)
  }
  await refreshVault(app)
  for (const item of openVault().items) {
    editItem(app, item)
    await type('typed')
  }
  await unlockAgain()
  expect(offered().sort()).toEqual(['Bank, maya', 'Bank, maya@work.example'])
})

it('leads back to a new item, which is then saved once', async () => {
  openPanel(person.app, PANELS.newItem, 'login')
  const id = await type('maya')
  await unlockAgain()
  await continueText(person.app, id)
  expect(openVault()).toMatchObject({ panel: PANELS.newItem, newItem: { id, type: 'login' } })
  await saveEditor()
  // The save succeeded, but this page never learned of it.
  await unlockAgain()
  expect(offered()).toEqual([])
  expect(usernames()).toEqual(['maya'])
})

it('offers nothing that is saved already, however it was written', async () => {
  openPanel(person.app, PANELS.newItem, 'login')
  const { id } = openVault().newItem
  // A setup link and a collection with spaces around it are stored in another form than they were
  // typed in. A plain comparison with the saved item would offer this text for ever.
  const link = 'otpauth://totp/Bank?secret=jbswy3dpehpk3pxp'
  const typed = changeSetup(setValue(startEditing({}), 'collection', ' Money '), { open: true, text: link })
  await keepText(person.app, id, typed)
  await unlockAgain()
  await continueText(person.app, id)
  await saveEditor()
  await unlockAgain()
  expect(offered()).toEqual([])
  expect(openVault().items).toHaveLength(1)
})

it.each<[string, (item: DecryptedItem) => Promise<unknown>, string[]]>([
  [
    'changed',
    async ({ record, payload }) => {
      const { app, vault } = person
      await app.api.putItem(await vault.session.updateItem(record, { ...payload, username: 'phone' }), record.revision)
    },
    ['phone', 'laptop'],
  ],
  [
    'deleted',
    async ({ record }) => {
      await person.app.api.putItem(person.vault.session.deleteItem(record), record.revision)
    },
    ['laptop'],
  ],
])('loses neither version when the item was %s elsewhere meanwhile', async (_how, change, left) => {
  const item = await editBank()
  const id = await type('laptop')
  // The kept text holds the item as it was before this change. Its save is therefore based on the
  // old revision and can't silently replace "phone" or fail on the deleted item.
  await change(item)
  await unlockAgain()
  await continueText(person.app, id)
  await saveEditor()
  expect(usernames()).toEqual(left)
})

it('offers no text that another tab has open', async () => {
  await editBank()
  const id = await type('maya')
  // `textsInOtherTabs` counts every held lock of this browser, including those of the same page,
  // so holding one here is enough to play another tab.
  const letGo = holdText(id)
  await unlockAgain()
  expect(offered()).toEqual([])
  letGo()
  await unlockAgain()
  expect(offered()).toEqual(['Bank'])
  // The text is taken by another tab after it was offered, so `continueText` has to ask again. It
  // opens no editor and withdraws the offer.
  holdText(id)
  await continueText(person.app, id)
  expect(openVault()).toMatchObject({ editing: null, keptTexts: [], toast: expect.stringContaining('another tab') })
})

it('discards no text that the person has gone on with in another tab', async () => {
  await editBank()
  const id = await type('maya')
  await unlockAgain()
  const letGo = holdText(id)
  // Only the offer goes. The text stays stored, as the next unlock shows once the lock is
  // released.
  await discardText(person.app, id)
  expect(openVault()).toMatchObject({ keptTexts: [], toast: expect.stringContaining('another tab') })
  letGo()
  await unlockAgain()
  expect(offered()).toEqual(['Bank'])
  await discardText(person.app, id)
  await unlockAgain()
  expect(offered()).toEqual([])
})

it('shows a text to nobody whom the server passes off as its writer, and keeps it for that writer', async () => {
  await editBank()
  await type('maya')
  // A vault with the same user id but keys of its own. It finds the text in storage and can't open
  // it, so nothing is offered and nothing is deleted.
  await unlockAgain(await aVault({ userId: person.vault.userId }))
  expect(offered()).toEqual([])
  await unlockAgain()
  expect(offered()).toEqual(['Bank'])
  // Works by user id alone and needs no open vault.
  dropAllTexts(person.vault.userId)
  await unlockAgain()
  expect(offered()).toEqual([])
})
