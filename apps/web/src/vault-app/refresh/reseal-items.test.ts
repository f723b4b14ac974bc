/** One device has saved an item under a key that its vault no longer uses. Another device then works with the item. */
import type { DecryptedItem } from '@orvane-tavra/web-core'
import { shareItemWithRecipient } from '@orvane-tavra/web-core/sharing-workflow'
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest'
import {
  aCircle,
  type Device,
  type Person,
} from '../../../../../packages/web-core/src/sharing-workflow/test/a-person.ts'
import { startTestServer, type TestServer } from '../../../../server/test/test-server.ts'
import { deleteVaultItem } from '../actions/delete-vault-item.ts'
import { saveVaultItem } from '../actions/save-vault-item.ts'
import { type App, createApp, updateOpen } from '../app.ts'
import { refreshVault } from './refresh-vault.ts'

let server: TestServer
let cy: Person
let dee: Person
let laptop: Device
let app: App
let lateId: string

beforeAll(async () => {
  // One server serves all tests here; the people and their vaults are made anew for each test.
  server = await startTestServer()
})
afterAll(() => server.stop())

/** Ana takes her vault back from Ben. Her tablet, which hasn't heard of that, adds an item and shares it with Dee. */
beforeEach(async () => {
  const circle = await aCircle(server)
  const { ana, ben } = circle
  ;({ cy, dee } = circle)
  await ana.phone.share(ben)
  await ana.phone.share(cy)
  const confirmed = await ana.phone.confirm(dee)
  // Both devices unlock before Ben is removed, so the tablet still seals its item under the
  // earlier key. Were it unlocked after the revoke, there would be nothing to seal again.
  const tablet = await ana.unlock()
  laptop = await ana.unlock()
  await ana.phone.revoke(ben)
  const itemRecord = await tablet.add('Late')
  await shareItemWithRecipient({ ...tablet, ...confirmed, itemRecord })
  lateId = itemRecord.id

  app = createApp({ baseUrl: server.url, desktop: null, reload: () => {} })
  Object.assign(app.api, { userId: ana.userId, token: ana.api.token })
  // The app works with the laptop's session directly, without going through a sign-in.
  app.unlocked = { session: laptop.session, keyBundle: undefined! }
  // No sharing identity is set yet, so this refresh lists the item but leaves it under its old
  // key, at revision 1.
  await refreshVault(app)
})

/**
 * Looks the item up at each call, because a refresh can replace it. A test that needs the earlier
 * version must keep the result before it refreshes.
 */
const late = () => app.state.get().open.items.find(({ record }) => record.id === lateId)!
const edit = (item: DecryptedItem) => saveVaultItem(app, { type: 'login', title: 'Later' }, item)

/**
 * The identity alone changes nothing; the refresh that follows stores the item under the newer
 * key, which takes it from revision 1 to 2.
 */
async function sealAgain() {
  updateOpen(app, { sharingIdentity: laptop.ownerPrivateIdentity })
  await refreshVault(app)
  expect(late().record.revision).toBe(2)
}

it('gives the item a new key once the sharing identity is there', async () => {
  // Cy is still a member, but can't read an item sealed under the old key.
  await expect(cy.phone.read(laptop.vaultId)).resolves.not.toContain('Late')
  updateOpen(app, { sharingIdentity: laptop.ownerPrivateIdentity })
  await refreshVault(app)
  expect(await cy.phone.read(laptop.vaultId)).toContain('Late')
  expect(await dee.phone.readItem(lateId)).toBe('Late')
})

it('edits the item without taking it from the people it is shared with', async () => {
  // No refresh follows, so the item is still under its old key when the edit begins, and the save
  // itself has to keep Dee's access.
  updateOpen(app, { sharingIdentity: laptop.ownerPrivateIdentity })
  await edit(late())
  expect(app.state.get().open).toMatchObject({ notice: '', toast: 'Saved' })
  expect(await dee.phone.readItem(lateId)).toBe('Later')
})

it('says so when an edit takes the item from the people it is shared with', async () => {
  // Without the sharing identity the edit is stored all the same, but Dee can no longer open the
  // item.
  await edit(late())
  expect(app.state.get().open.notice).toContain('share it with them again')
  await expect(dee.phone.readItem(lateId)).rejects.toThrow()
})

it.each<[string, (item: DecryptedItem) => Promise<unknown>, string[]]>([
  ['edits', edit, ['Later']],
  ['deletes', (item) => deleteVaultItem(app, item), []],
])('%s the item from before it was sealed again, also given as an equal copy', async (_does, change, titles) => {
  // The clone is equal in content but is another object, so recognising it can't depend on object
  // identity. It keeps revision 1 while the server moves on to 2.
  const known = structuredClone(late())
  await sealAgain()
  await refreshVault(app)
  await change(known)
  const { items } = app.state.get().open
  // The prefix matches both Late and Later, so a leftover original or a conflict copy would show
  // up as an extra title.
  expect(items.map(({ payload }) => payload.title).filter((title) => title?.startsWith('Late'))).toEqual(titles)
})

it('keeps both an edit and the version that another device has saved meanwhile', async () => {
  const known = late()
  await sealAgain()
  const { record, payload } = late()
  // Stands in for the other device by writing past saveVaultItem. The 2 is the revision that
  // sealAgain has just checked.
  await app.api.putItem(await laptop.session.updateItem(record, { ...payload, title: 'Phone' }), 2)
  await refreshVault(app)
  // Sealing again would not make the known version conflict, as the test above shows, but here the
  // content has changed too. The edit therefore becomes a separate copy, and the original keeps
  // the title Phone.
  expect(await edit(known)).toMatchObject({ conflict: true, originalId: lateId })
  expect(late().payload.title).toBe('Phone')
})
