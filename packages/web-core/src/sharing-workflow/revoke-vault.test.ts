/*
 * Runs the revocation of a whole vault against a test server: who can still read afterwards, what
 * happens to items saved under the old key, and which conditions stop it. Before each test the
 * vault is shared with Ben and Cy, so one can be shut out while the other shows that access goes
 * on. Dee is no member; she stands for people who hold single items or nothing. The tests of
 * refusals also read the vault as Ben, to show that nothing was replaced halfway.
 */
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest'
import { startTestServer, type TestServer } from '../../../../apps/server/test/test-server.ts'
import { emptyRecipientPins, type RecipientPins, withRecipientPin } from '../sharing/recipient-pins.ts'
import { wasmAdapter } from '../vault/core-module-adapter.ts'
import type { KeyAdapter } from '../vault/key-adapter.ts'
import { rawKeyAdapter } from '../vault/raw-key-adapter.ts'
import { shareItemWithRecipient } from './index.ts'
import { aCircle, type Person } from './test/a-person.ts'

let server: TestServer
let ana: Person
let ben: Person
let cy: Person
let dee: Person

beforeAll(async () => {
  server = await startTestServer()
})
afterAll(() => server.stop())

/** Ana shares her vault with Ben and Cy. */
beforeEach(async () => {
  ;({ ana, ben, cy, dee } = await aCircle(server))
  await ana.phone.share(ben)
  await ana.phone.share(cy)
})

const refused = 'forbidden'

it.each<[string, KeyAdapter]>([
  ['raw keys', rawKeyAdapter],
  ['handles', wasmAdapter],
])(
  'shuts a member out, and keeps what another device with %s still saves under the old key',
  async (_keys, adapter) => {
    // Unlocked before the revocation, so this device goes on sealing under the old key until it
    // refreshes.
    const tablet = await ana.unlock(adapter)
    expect(await ben.phone.read(ana.vaultId)).toEqual(['Bank', 'Mail'])

    await ana.phone.revoke(ben)
    await expect(ben.phone.read(ana.vaultId)).rejects.toThrow(refused)
    expect(await cy.phone.read(ana.vaultId)).toEqual(['Bank', 'Mail'])

    // The tablet doesn't know of the revocation yet. It edits an outdated record, and the edit becomes a conflict copy.
    await tablet.edit('Bank', 'Bank 2')
    await tablet.add('Late')
    const everything = ['Bank', expect.stringMatching(/^Bank 2 \(conflict copy/), 'Late', 'Mail']
    expect((await ana.unlock(adapter)).titles()).toEqual(everything)
    // No member can open an item under the old key, so this read also shows that the tablet's two
    // late items have been sealed again under the new one.
    expect(await cy.phone.read(ana.vaultId)).toEqual(everything)

    // Gives the tablet the new key and the current records. Without them its next edit would again
    // rest on outdated ones.
    await tablet.refresh()
    await tablet.edit('Late', 'Later')
    expect(await cy.phone.read(ana.vaultId)).toContain('Later')
    await tablet.revoke(cy)
    await expect(cy.phone.read(ana.vaultId)).rejects.toThrow(refused)
    expect((await ana.unlock()).titles()).toEqual(['Bank', expect.anything(), 'Later', 'Mail'])
  },
)

// 'Late' is saved under the first key, and two revocations replace that key twice. A device that
// unlocks afterwards must still find the way back to it.
it('lets other devices open an item saved under an old key before any of them has sealed it again', async () => {
  const tablet = await ana.unlock()
  await ana.phone.revoke(ben)
  await tablet.add('Late')
  await ana.phone.revoke(cy)
  expect((await ana.unlock()).titles()).toEqual(['Bank', 'Late', 'Mail'])
})

// Dee's share is kept and gets the item's new key. Ben is a member as well as a recipient, so his
// share of 'Mail' isn't ended beforehand but revoked in the same request as his membership.
it('goes on sharing single items, except with whoever is shut out', async () => {
  const bank = await ana.phone.shareItem('Bank', dee)
  const mail = await ana.phone.shareItem('Mail', ben)
  await ana.phone.revoke(ben)
  expect(await dee.phone.readItem(bank.itemId)).toBe('Bank')
  await expect(ben.phone.readItem(mail.itemId)).rejects.toThrow(refused)
})

it('goes on sharing an item that was saved and shared under the old key', async () => {
  const tablet = await ana.unlock()
  const confirmed = await tablet.confirm(dee)
  await ana.phone.revoke(ben)
  const late = await tablet.add('Late')
  await shareItemWithRecipient({ ...tablet, ...confirmed, itemRecord: late })

  await ana.phone.refresh()
  // The phone's refresh adds no further revision, because resealing leaves an item with an active
  // share alone. Cy can read it below, so sharing it had already put it under the new key.
  expect(ana.phone.record('Late').revision).toBe(2)
  expect(await dee.phone.readItem(late.id)).toBe('Late')
  expect(await cy.phone.read(ana.vaultId)).toContain('Late')
})

/** Damages a stored item, so that nobody can open it any more. */
async function damage(title: string) {
  const record = ana.phone.record(title)
  const { encryptedPayload, revision } = record
  // The encrypted payload takes the place of the encrypted item key, which no vault key can then
  // unwrap. The revision goes up by one as in an ordinary edit, so that the server accepts the
  // record.
  await ana.api.putItem({ ...record, revision: revision + 1, encryptedItemKey: encryptedPayload }, revision)
}

it.each<[string, (title: string) => Promise<unknown>]>([
  ['deleted', (title) => ana.phone.delete(title)],
  ['damaged', damage],
])('works while a %s item is still shared with somebody who is gone', async (_state, spoil) => {
  const { itemId } = await ana.phone.shareItem('Bank', dee)
  await spoil('Bank')
  // With Dee gone from the directory, looking her up would fail the whole revocation. It succeeds
  // because the share of a lost item is set apart before the identities are checked.
  server.store.db.prepare('DELETE FROM sharing_identities WHERE user_id = ?').run(dee.userId)

  await (await ana.unlock(wasmAdapter)).revoke(ben)
  // This share was ended by a request of its own before the commit, since there is no item key
  // left to seal for it.
  expect(server.store.listItemShares(ana.userId, itemId)).toMatchObject([{ status: 'revoked', envelope: null }])
  await expect(ben.phone.read(ana.vaultId)).rejects.toThrow(refused)
  expect(await cy.phone.read(ana.vaultId)).toEqual(['Mail'])
  expect((await ana.unlock()).titles()).toEqual(['Mail'])
})

it('works for a vault too large for an ordinary request', async () => {
  // Each note has 14 times 60, or 840 characters, so a thousand of them come to 840,000 before
  // encryption. They go straight into the store, which spares a thousand requests.
  const payload = { title: 'Note', notes: 'a long secret '.repeat(60) }
  for (let number = 0; number < 1_000; number++) {
    const record = await ana.phone.session.createItem(ana.vaultId, `${ana.userId}-${number}`, payload)
    server.store.putItem(ana.userId, record.id, record)
  }
  const counts: number[][] = []
  await ana.phone.revoke(ben, { onProgress: (...count) => counts.push(count) })
  // The 1,000 notes plus 'Bank' and 'Mail' make 1,002. Shares are read in batches of 8, so the
  // last of the 126 calls follows a batch of 2.
  expect(counts.at(-1)).toEqual([1_002, 1_002])
  await expect(ben.phone.read(ana.vaultId)).rejects.toThrow(refused)
  expect(await cy.phone.read(ana.vaultId)).toHaveLength(1_002)
})

// The pins and refusals are functions because the table is built before `beforeEach` has set `cy`
// and `dee`. Each refusal concerns Cy or the pins as a whole: Ben is leaving, so his key isn't
// checked.
it.each<[string, () => RecipientPins | null, () => object]>([
  [
    'there are no pins',
    () => null,
    () => ({ code: 'RECIPIENT_PINS_UNAVAILABLE', message: 'recipient pins unavailable: nothing was revoked' }),
  ],
  [
    'a member was never confirmed',
    emptyRecipientPins,
    () => ({
      code: 'RECIPIENT_KEY_UNVERIFIED',
      userId: cy.userId,
      message: `recipient key not verified for ${cy.userId}: nothing was revoked`,
    }),
  ],
  [
    'a member was confirmed with another key',
    () => withRecipientPin(null, { userId: cy.userId, keyId: dee.phone.ownerPrivateIdentity.keyId }),
    () => ({
      code: 'RECIPIENT_KEY_CHANGED',
      userId: cy.userId,
      message: `recipient key changed for ${cy.userId}: nothing was revoked`,
    }),
  ],
])('changes nothing when %s', async (_about, recipientPins, refusal) => {
  // The identities are checked before a new key is made or a share is ended, so the owner's stored
  // state must be exactly the same afterwards.
  const before = server.store.sync(ana.userId)
  await expect(ana.phone.revoke(ben, { recipientPins: recipientPins() })).rejects.toMatchObject(refusal())
  expect(server.store.sync(ana.userId)).toEqual(before)
  expect(await ben.phone.read(ana.vaultId)).toEqual(['Bank', 'Mail'])
})

it('changes nothing when another device has changed an item in between', async () => {
  // Taken before the edit, so the record of 'Bank' is one revision behind when the revocation
  // sends it.
  const stale = [ana.phone.record('Bank'), ana.phone.record('Mail')]
  await ana.phone.edit('Bank', 'Bank 2')
  // One outdated record makes the server refuse the whole request. 'Mail' and the memberships stay
  // as they were too, and the session takes up a new key only after a successful commit.
  await expect(ana.phone.revoke(ben, { itemRecords: stale })).rejects.toMatchObject({ code: 'revision_conflict' })
  await ana.phone.refresh()
  expect(ana.phone.titles()).toEqual(['Bank 2', 'Mail'])
  expect(await ben.phone.read(ana.vaultId)).toEqual(['Bank 2', 'Mail'])
})

it('changes nothing when somebody has access whom the owner has not seen', async () => {
  // Cy is left out on purpose. The comparison comes before any item or share is read.
  const seenUserIds = [ben.userId]
  await expect(ana.phone.revoke(ben, { seenUserIds })).rejects.toThrow(`${cy.userId} has access as well`)
  expect(await ben.phone.read(ana.vaultId)).toEqual(['Bank', 'Mail'])
})

it('refuses for somebody who is no member', async () => {
  // Dee has an account but no membership, and this is found out right after the members are
  // listed.
  await expect(ana.phone.revoke(dee)).rejects.toThrow('recipient is not an active vault member')
})
