/*
 * Covers the recipient's side of sharing against a running test server: Ana shares from her phone,
 * and Ben's web vault lists, names and opens what reaches him. The people and the app are set anew
 * before each test, while one server serves the whole file. Since `shares` and `openShare` go
 * through the same app, the tests follow the path of a view: list first, then open with what was
 * listed.
 */
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { aCircle, type Person } from '../../../../../packages/web-core/src/sharing-workflow/test/a-person.ts'
import { startTestServer, type TestServer } from '../../../../server/test/test-server.ts'
import type { App } from '../app.ts'
import { listIncomingShares, openShare, readTitle } from './incoming-shares.ts'
import { anAppThatShares } from './test/an-app-that-shares.ts'

let server: TestServer
let ana: Person
let ben: Person
/** The web vault of Ben. */
let app: App

beforeAll(async () => {
  server = await startTestServer()
})
afterAll(() => server.stop())

beforeEach(async () => {
  ;({ ana, ben } = await aCircle(server))
  app = await anAppThatShares(ben.phone)
})

/** Replaces an item by a record that nobody can open. */
async function damage(title: string) {
  const record = ana.phone.record(title)
  const { encryptedPayload, revision } = record
  // The sealed payload stands where the sealed item key belongs, so the record keeps its shape but
  // its key can't be opened. The revision rises by one, and the former revision goes along as the
  // second argument.
  await ana.api.putItem({ ...record, revision: revision + 1, encryptedItemKey: encryptedPayload }, revision)
}

it('opens what can be opened of a shared vault, and none of what its owner keeps there for the product', async () => {
  await ana.phone.share(ben)
  const hidden = { type: '__sharing_identity', title: 'Keys' }
  await ana.api.putItem(await ana.phone.session.createItem(ana.vaultId, crypto.randomUUID(), hidden))
  await damage('Bank')

  const { shares, problem } = await listIncomingShares(app)
  expect(problem).toBe('')
  expect(shares).toMatchObject([{ type: 'vault', id: ana.vaultId, ownerUserId: ana.userId }])
  // Of the three items only Mail comes back. Bank is counted as unreadable, while the internal
  // item opens and is then filtered out, so it shows up neither in `items` nor in the count.
  expect(await openShare(app, shares[0]!)).toEqual({
    title: `Vault from ${ana.userId}`,
    items: [{ record: ana.phone.record('Mail'), payload: expect.objectContaining({ title: 'Mail' }) }],
    unreadableCount: 1,
  })
})

it('names shared items by their titles, and says why one of them no longer opens', async () => {
  const bank = await ana.phone.shareItem('Bank', ben)
  const mail = await ana.phone.shareItem('Mail', ben)
  await ana.phone.refresh()
  await ana.phone.delete('Mail')

  expect(await readTitle(app, bank.itemId)).toBe('Bank')
  // `readTitle` gives the same empty text for a deleted item and for an unknown id. `openShare`
  // below has to tell them apart.
  expect(await readTitle(app, mail.itemId)).toBe('')
  expect(await readTitle(app, 'gone')).toBe('')
  const { keyId: signerKeyId } = ana.phone.ownerPrivateIdentity
  const item = { type: 'item', ownerUserId: ana.userId, signerKeyId } as const
  const opened = { title: `Item from ${ana.userId}`, items: [{ payload: { title: 'Bank' } }] }
  expect(await openShare(app, { ...item, id: bank.itemId })).toMatchObject(opened)
  await expect(openShare(app, { ...item, id: mail.itemId })).rejects.toThrow('this item has been deleted')
  await expect(openShare(app, { ...item, id: 'gone' })).rejects.toThrow("This isn't shared with you any more.")
})

it.each(['vault', 'item'])('opens no %s from another key than the one whose fingerprint was listed', async (type) => {
  await ana.phone.share(ben)
  await ana.phone.shareItem('Bank', ben)
  const { shares } = await listIncomingShares(app)
  const fromAna = shares.find((share) => share.type === type)!
  // Ben's own key id stands in for a signer other than Ana. The envelopes still name her key, so
  // the comparison with the listed id is what fails.
  const { keyId: signerKeyId } = ben.phone.ownerPrivateIdentity
  await expect(openShare(app, { ...fromAna, signerKeyId })).rejects.toThrow('fingerprint has changed')
})

it('shows the shared items when the shared vaults can’t be listed', async () => {
  const { itemId } = await ana.phone.shareItem('Bank', ben)
  // Each list catches its own failure, so the items still arrive.
  vi.spyOn(app.api, 'listIncomingVaultShares').mockRejectedValueOnce(new Error('no connection'))
  expect(await listIncomingShares(app)).toMatchObject({ shares: [{ id: itemId }], problem: 'no connection' })
})
