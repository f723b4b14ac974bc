/*
 * Tests listing and opening incoming shares against a running test server. Ana shares, and Ben
 * lists through his API and opens with a reader made from his phone's session and private
 * identity. The failures come from a damaged item, a deleted one, another signer key and a listing
 * that rejects. The table at the end checks the text that describes a payload.
 */
import type { ItemPayload } from '@orvane-tavra/web-core'
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { aCircle, type Person } from '../../../../../../packages/web-core/src/sharing-workflow/test/a-person.ts'
import { startTestServer, type TestServer } from '../../../../../server/test/server.ts'
import { listIncomingShares, openShare, readTitle } from './incoming-shares.ts'
import { whatIsInside } from './what-is-inside.ts'

let server: TestServer
let ana: Person
let ben: Person
let reader: Parameters<typeof openShare>[0]

// One server serves the whole file, while the circle of persons is set up before each test.
beforeAll(async () => {
  server = await startTestServer()
})
afterAll(() => server.stop())

beforeEach(async () => {
  ;({ ana, ben } = await aCircle(server))
  const { api, session, ownerPrivateIdentity } = ben.phone
  reader = { api, session, ownerIdentity: ownerPrivateIdentity }
})

/** An item that nobody can open any more. */
async function damage(title: string) {
  // The encrypted payload is put in the place of the encrypted item key, so the key can't be
  // decrypted. The record goes up by one revision and the old number is passed beside it: from
  // revision 1, that is 2 and 1.
  const record = ana.phone.record(title)
  const { encryptedPayload, revision } = record
  await ana.api.putItem({ ...record, revision: revision + 1, encryptedItemKey: encryptedPayload }, revision)
}

it('opens what can be opened of a shared vault, and none of what its owner keeps there for the product', async () => {
  await ana.phone.share(ben)
  // This item opens but is left out of the result, and it doesn't count as unreadable either.
  const hidden = { type: '__sharing_identity', title: 'Keys' }
  await ana.api.putItem(await ana.phone.session.createItem(ana.vaultId, crypto.randomUUID(), hidden))
  await damage('Bank')

  const { shares, problem } = await listIncomingShares(ben.api)
  expect(problem).toBe('')
  expect(shares).toMatchObject([{ type: 'vault', id: ana.vaultId, ownerUserId: ana.userId }])
  // Mail is the one item to show. Bank is damaged and makes the count 1; the hidden item appears
  // in neither.
  expect(await openShare(reader, shares[0]!)).toEqual({
    title: `Vault from ${ana.userId}`,
    items: [{ record: ana.phone.record('Mail'), payload: expect.objectContaining({ title: 'Mail' }) }],
    unreadableCount: 1,
  })
})

it('tells shared items by their titles, and says why one of them no longer opens', async () => {
  const bank = await ana.phone.shareItem('Bank', ben)
  const mail = await ana.phone.shareItem('Mail', ben)
  await ana.phone.refresh()
  await ana.phone.delete('Mail')

  expect(await readTitle(reader, bank.itemId)).toBe('Bank')
  // A deleted item and an id that was never shared both give an empty title, because readTitle
  // swallows errors. Opening them, as below, gives a separate reason for each.
  expect(await readTitle(reader, mail.itemId)).toBe('')
  expect(await readTitle(reader, 'gone')).toBe('')
  const { keyId: signerKeyId } = ana.phone.ownerPrivateIdentity
  const item = { type: 'item', ownerUserId: ana.userId, signerKeyId } as const
  const opened = { title: `Item from ${ana.userId}`, items: [{ payload: { title: 'Bank' } }] }
  expect(await openShare(reader, { ...item, id: bank.itemId })).toMatchObject(opened)
  await expect(openShare(reader, { ...item, id: mail.itemId })).rejects.toThrow('this item has been deleted')
  // The refusal reaches openShare with the code 'forbidden', which it replaces with this sentence.
  // Other errors, such as the one for the deleted item, pass through unchanged.
  await expect(openShare(reader, { ...item, id: 'gone' })).rejects.toThrow("This isn't shared with you any more.")
})

it.each(['vault', 'item'])('opens no %s from another key than the one whose fingerprint was listed', async (type) => {
  await ana.phone.share(ben)
  await ana.phone.shareItem('Bank', ben)
  const { shares } = await listIncomingShares(ben.api)
  const fromAna = shares.find((share) => share.type === type)!
  // Only the listed key id is swapped, for Ben's own. The share on the server is still signed by
  // Ana, so the two ids differ when they are compared.
  const { keyId: signerKeyId } = ben.phone.ownerPrivateIdentity
  await expect(openShare(reader, { ...fromAna, signerKeyId })).rejects.toThrow('fingerprint has changed')
})

it('shows the shared items when the shared vaults can’t be listed', async () => {
  const { itemId } = await ana.phone.shareItem('Bank', ben)
  // Only the vault listing rejects, and only once. The item still arrives, and the error's message
  // becomes the problem.
  vi.spyOn(ben.api, 'listIncomingVaultShares').mockRejectedValueOnce(new Error('no connection'))
  expect(await listIncomingShares(ben.api)).toMatchObject({ shares: [{ id: itemId }], problem: 'no connection' })
})

// A note gives its own text, and one that is an array comes out as JSON. Types with secrets give a
// fixed sentence instead. The type 'constructor' is also the name of a property that plain objects
// inherit, so a bare lookup by type would find something; the expected text is empty.
it.each<[string, object, string]>([
  ['a login', { type: 'login', password: 's3cret' }, 'Password decrypted locally'],
  ['a login without a password', { type: 'login' }, 'No password'],
  ['a note', { type: 'secure_note', notes: 'Two\nlines' }, 'Two\nlines'],
  ['a note that is no text', { type: 'secure_note', notes: ['a', 1] }, '["a",1]'],
  ['an API secret', { type: 'api_secret', secret: 's3cret' }, 'API secret decrypted locally'],
  ['an API secret without one', { type: 'api_secret' }, 'No secret'],
  ['a card', { type: 'card', number: '4000' }, 'Details decrypted locally'],
  ['a type that nobody knows', { type: 'constructor', password: 's3cret' }, ''],
])('says of %s what is inside', (_about, payload, text) => {
  expect(whatIsInside(payload as ItemPayload)).toBe(text)
})
