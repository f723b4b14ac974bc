/*
 * Pins items and confirms previous secrets, mostly while the server holds a newer version than the
 * screen. A helper creates that gap by writing to the server behind the app's back and returns the
 * outdated item, which the tests then act on. They check that the change lands on the newest
 * version, that nothing else of it is lost, and what the person is told when the change can't be
 * made.
 */
import type { DecryptedItem, ItemPayload } from '@orvane-tavra/web-core'
import { expect, it, vi } from 'vitest'
import { refreshVault } from '../sync/refresh-vault.ts'
import { confirmPreviousSecret, togglePin } from './change-newest-version.ts'
import { aPersonForEachTest, loseConnection } from './test/a-person-for-each-test.ts'

const { person, openVault, itemCalled } = aPersonForEachTest()
/**
 * The times differ from run to run, so only their type is compared.
 */
const dated = { createdAt: expect.any(String), updatedAt: expect.any(String) }

it('pins an item once, however often the button is pressed', async () => {
  const { app, addElsewhere } = person
  await addElsewhere('Bank')
  await refreshVault(app)
  const item = itemCalled('Bank')
  // Both presses pass the same unpinned item, so both mean to pin it. One that finds the newest
  // version already pinned changes nothing, instead of taking the pin off again.
  await Promise.all([togglePin(app, item), togglePin(app, item)])
  expect(openVault().items.map(({ payload }) => payload.pinned)).toEqual([true])
  expect(app.state.get().error).toBe('')
  // The item is looked up again because togglePin goes by the version it is given. The old
  // unpinned `item` would ask for a pin once more.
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
  // Saved on top of revision 1 without a refresh afterwards, so the screen goes on showing the
  // first version.
  await app.api.putItem(await vault.session.updateItem(record, { ...payload, ...change }), 1)
  return itemCalled('Bank')
}

it.each<[string, (item: DecryptedItem) => Promise<unknown>, object]>([
  ['a pin', (item) => togglePin(person.app, item), { pinned: true }],
  [
    'a confirmed secret',
    (item) => confirmPreviousSecret(person.app, item),
    { secretHistory: undefined, secretConfirmedAt: expect.any(String) },
  ],
])('changes nothing but %s of what another device has saved meanwhile', async (_what, change, changed) => {
  // Neither field is a secret, so the confirmation still holds for the newest version.
  const item = await anItemChangedElsewhere({ username: 'phone', url: 'https://bank.example' })
  const { payload } = item
  await change(item)
  // toEqual treats an undefined property as a missing one, so `secretHistory: undefined` stands
  // for a history that is gone.
  expect(openVault().items.map((newest) => newest.payload)).toEqual([
    { ...payload, username: 'phone', url: 'https://bank.example', ...changed, ...dated },
  ])
})

it('pins what the person sees, also when another device has pinned it or given it another password', async () => {
  const item = await anItemChangedElsewhere({ password: 'newest', pinned: true })
  await togglePin(person.app, item)
  const [{ payload, record }] = openVault().items as [DecryptedItem]
  // The two writes of the helper make revision 2. It stays at 2 because the newest version is
  // pinned already and nothing is stored.
  expect([payload.password, payload.pinned, record.revision]).toEqual(['newest', true, 2])
})

it('takes a previous password for confirmed when another device has confirmed it', async () => {
  // With no history left in the newest version there is nothing to store, yet the person still
  // gets the usual toast.
  const item = await anItemChangedElsewhere({ secretHistory: undefined })
  await confirmPreviousSecret(person.app, item)
  expect(openVault().toast).toBe('Previous value cleared.')
})

it('says so when another device has deleted the item that is to be pinned', async () => {
  const { app, vault, addElsewhere } = person
  const { record } = await addElsewhere('Bank')
  await refreshVault(app)
  // The app isn't refreshed after this, so the item can still be found on screen and pinned.
  await app.api.putItem(vault.session.deleteItem(record), 1)
  await togglePin(app, itemCalled('Bank'))
  expect(app.state.get().error).toBe('This item was deleted on another device.')
})

it('keeps the previous password when the person has confirmed another one than the newest', async () => {
  // The person confirmed "second", which is on their screen, but the newest password is "third".
  // Dropping the history now could lose a password that is still needed.
  const item = await anItemChangedElsewhere({ password: 'third' })
  await confirmPreviousSecret(person.app, item)
  expect(itemCalled('Bank').payload).toMatchObject({ password: 'third', secretHistory: [{ value: 'first' }] })
  expect(person.app.state.get().error).toBe(
    'This item changed on another device, so its previous value was kept. Review the latest version first.',
  )
})

// The first path fails the refresh before the change is made, the second fails the write after it.
it.each(['/api/sync', '/api/items'])(
  'changes nothing on screen or on the server when a pin can’t reach %s',
  async (path) => {
    const item = await anItemChangedElsewhere({ password: 'newest' })
    loseConnection(path)
    expect(await togglePin(person.app, item)).toBeUndefined()
    expect(person.app.state.get().error).toBe("The server can't be reached. Check your connection and try again.")
    vi.restoreAllMocks()
    // Fetches what the server really holds, so that a pin stored in spite of the error would show
    // up.
    await refreshVault(person.app)
    expect(openVault().items.map(({ payload }) => [payload.password, payload.pinned])).toEqual([['newest', undefined]])
  },
)
