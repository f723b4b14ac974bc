/** A device has saved an item under a key that its vault no longer uses. */
import type { DecryptedItem } from '@orvane-tavra/web-core'
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import {
  aCircle,
  type Device,
  type Person,
} from '../../../../../packages/web-core/src/sharing-workflow/test/a-person.ts'
import { startTestServer, type TestServer } from '../../../../server/test/test-server.ts'
import type { App } from '../app.ts'
import { deleteVaultItem } from '../items/delete-vault-item.ts'
import { saveVaultItem } from '../items/save-vault-item.ts'
import { giveAccess } from '../sharing/change-access.ts'
import { lookUpRecipient } from '../sharing/look-up-recipient.ts'
import { anAppThatShares } from '../sharing/test/an-app-that-shares.ts'
import { refreshVault } from './refresh-vault.ts'

let server: TestServer
/**
 * Ana owns the vault. Ben loses it, Cy keeps it, and Dee is given single items without the vault.
 */
let ana: Person
let ben: Person
let cy: Person
let dee: Person
let tablet: Device
let laptop: Device
/** The web vault on Ana's laptop. */
let app: App
let toDee: Awaited<ReturnType<Device['confirm']>>

beforeAll(async () => {
  server = await startTestServer()
})
afterAll(() => server.stop())

/** Ana takes her vault back from Ben. Her tablet and her laptop haven't heard of that yet. */
beforeEach(async () => {
  ;({ ana, ben, cy, dee } = await aCircle(server))
  await ana.phone.share(ben)
  await ana.phone.share(cy)
  toDee = await ana.phone.confirm(dee)
  tablet = await ana.unlock()
  laptop = await ana.unlock()
  app = await anAppThatShares(laptop)
  // Has to come last. Devices that unlocked after the revocation would already have the new key,
  // and nothing would be saved under the old one.
  await ana.phone.revoke(ben)
})

const openVault = () => app.state.get().open
const itemCalled = (title: string) => openVault().items.find(({ payload }) => payload.title === title)!
/**
 * Takes the version to start from as an argument instead of looking it up, so that a test can save
 * from an outdated one.
 */
const edit = (item: DecryptedItem) => saveVaultItem(app, { type: 'login', title: 'Later' }, item)

/** The item as the laptop shows it before it is sealed again. */
async function anItemUnderOldKey() {
  await tablet.add('Late')
  // Makes the first attempt to seal the item again fail, so the refresh leaves it at revision 1.
  // The rejection is used up by then, and the next refresh stores revision 2.
  vi.spyOn(app.api, 'commitItemShareRotation').mockRejectedValueOnce(new TypeError('Failed to fetch'))
  await refreshVault(app)
  return itemCalled('Late')
}

async function aSharedItemUnderOldKey() {
  const { itemId } = await tablet.addAndShareUnderOldKey('Late', toDee)
  // No failure has to be staged here: a refresh leaves a shared item under its old key, and Dee
  // can still read it afterwards.
  await refreshVault(app)
  return itemId
}

async function share({ userId }: Person) {
  const { refreshed, problem } = await giveAccess(
    app,
    { type: 'item', item: itemCalled('Late') },
    await lookUpRecipient(app, userId),
  )
  expect(problem).toBeNull()
  // The refresh goes on after `giveAccess` has returned. A test that didn't wait could read the
  // list and the notice from before it.
  await refreshed
}

it('seals an item again that it saved itself before it heard of the new key', async () => {
  await saveVaultItem(app, { type: 'login', title: 'Late' }, null)
  // The item was first stored as revision 1 under the old key. The refresh that follows the save
  // brings the new key and stores it again as revision 2.
  expect(itemCalled('Late').record.revision).toBe(2)
  expect(await cy.phone.read(ana.vaultId)).toContain('Late')
})

it.each<[string, (item: DecryptedItem) => Promise<unknown>, string[]]>([
  ['edits', edit, ['Later']],
  ['deletes', (item) => deleteVaultItem(app, item), []],
])('%s the item from before it was sealed again, also given as an equal copy', async (_does, change, titles) => {
  // The clone is equal but not identical, so the app can't recognise the earlier version by object
  // identity.
  const known = structuredClone(await anItemUnderOldKey())
  await refreshVault(app)
  expect(itemCalled('Late').record.revision).toBe(2)
  await change(known)
  // The pattern matches Late, Later and any copy whose title begins like that; other titles give
  // null and drop out. The lists therefore also prove that no conflict copy was made.
  expect(openVault().items.flatMap(({ payload }) => payload.title?.match(/^Late.*/) ?? [])).toEqual(titles)
})

it('keeps both an edit and the version that another device has saved meanwhile', async () => {
  const known = await anItemUnderOldKey()
  await refreshVault(app)
  const { record, payload } = itemCalled('Late')
  // Revision 2 merely sealed the same content again, but revision 3 changes it. An edit that
  // starts from revision 1 can't simply replace that, so it has to end as a conflict.
  await app.api.putItem(await laptop.session.updateItem(record, { ...payload, title: 'Phone' }), 2)
  await refreshVault(app)
  expect(await edit(known)).toMatchObject({ conflict: true, originalId: record.id })
  expect(itemCalled('Phone').record.id).toBe(record.id)
})

it('says so when an edit takes the item from the people it is shared with, who get it again with the next share', async () => {
  const itemId = await aSharedItemUnderOldKey()
  expect(await dee.phone.readItem(itemId)).toBe('Late')
  // Adds a username but keeps the title, because `share` looks the item up as Late.
  await saveVaultItem(app, { type: 'login', title: 'Late', username: 'ana' }, itemCalled('Late'))
  expect(openVault().notice).toContain('share it with them again')
  await expect(dee.phone.readItem(itemId)).rejects.toThrow()
  await share(dee)
  expect(await dee.phone.readItem(itemId)).toBe('Late')
})

it('seals a shared item again when its owner shares it again, and says who must wait for the same', async () => {
  const itemId = await aSharedItemUnderOldKey()
  // Kept from before the item is sealed again, so the edit at the end starts from an outdated
  // record.
  const inEditor = itemCalled('Late')
  // Ben has lost the vault but can still be given this one item. Sharing it is what seals it again
  // here, and Dee's access ends with that.
  await share(ben)
  expect(openVault().notice).toContain("other people you share this item with can't open it any more")
  await expect(dee.phone.readItem(itemId)).rejects.toThrow()
  expect(await cy.phone.read(ana.vaultId)).toContain('Late')

  await share(dee)
  expect(await dee.phone.readItem(itemId)).toBe('Late')
  // The content hasn't changed since `inEditor`, so there is no conflict. The item is already
  // under the current key by now, and Ben keeps access through this edit.
  expect(await edit(inEditor)).toMatchObject({ conflict: false })
  expect(await ben.phone.readItem(itemId)).toBe('Later')
})
