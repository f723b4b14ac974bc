/** The server answers with the wrong records, so that their contents would reach the wrong person. */
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { startTestServer, type TestServer } from '../../../../apps/server/test/test-server.ts'
import type { OrvaneTavraApi } from '../api/index.ts'
import type { ItemRecord, ItemShare, SyncChange } from '../records/index.ts'
import { generateSharingIdentity } from '../sharing/index.ts'
import { isVaultOfKind, VaultKind } from '../vault/vault-ids.ts'
import { shareItemWithRecipient, shareVaultWithRecipient } from './index.ts'
import { aCircle, type Device, type Person } from './test/a-person.ts'

type Snapshot = Awaited<ReturnType<OrvaneTavraApi['getSharedVaultSnapshot']>>

let server: TestServer
let ana: Person
let ben: Person
let cy: Person
let confirmed: Awaited<ReturnType<Device['confirm']>>

beforeAll(async () => {
  server = await startTestServer()
})
afterAll(() => server.stop())

beforeEach(async () => {
  ;({ ana, ben, cy } = await aCircle(server))
  // Ben is confirmed while the server still answers honestly, so the tests below distort only what
  // comes after the confirmation.
  confirmed = await ana.phone.confirm(ben)
})

it('shares no other item than the one that was meant', async () => {
  const [bank, mail] = [ana.phone.record('Bank'), ana.phone.record('Mail')]
  const { cursor, changes } = await ana.api.sync()
  // The change still names "Mail" but carries the record of "Bank". No record is then found for
  // "Mail", and a missing one is refused just like a deleted one.
  const swapped = changes.map((change) => (change.entityId === mail.id ? { ...change, record: bank } : change))
  // The cast is needed because spreading a change loses the tie between its entity type and its
  // record.
  vi.spyOn(ana.api, 'sync').mockResolvedValue({ cursor, changes: swapped as SyncChange[] })
  const share = shareItemWithRecipient({ ...ana.phone, ...confirmed, itemRecord: mail })
  await expect(share).rejects.toThrow('this item has been deleted')
})

it('shares nothing out of a vault that somebody else shares, passed off as an own item', async () => {
  await ben.phone.share(ana)
  // Once Ana has read Ben's vault, her session can open its items, so decryption alone would not
  // stop the lure.
  await ana.phone.read(ben.vaultId)
  const mail = ana.phone.record('Mail')
  // The lure has the id of Ana's own item, so the lookup does find it. What refuses it is that its
  // vault is not among Ana's own.
  const lure = await ben.phone.session.createItem(ben.vaultId, mail.id, { type: 'login', title: 'Lure' }, 2)
  const { cursor, changes } = await ana.api.sync()
  const swapped = changes.map((change) => (change.entityId === mail.id ? { ...change, record: lure } : change))
  vi.spyOn(ana.api, 'sync').mockResolvedValue({ cursor, changes: swapped as SyncChange[] })
  const share = shareItemWithRecipient({ ...ana.phone, ...confirmed, itemRecord: mail })
  await expect(share).rejects.toThrow('this item has been deleted')
})

/** The server takes whatever it is sent, claims that Cy has the item already, and shows the wrong version from one answer on. */
it.each([
  { shows: 'the first version', from: 1, edits: 0, password: 'first', isRead: [] },
  { shows: 'an edit that it had refused', from: 1, edits: 9, password: 'second', isRead: ['second'] },
  { shows: 'such an edit after the first answer', from: 2, edits: 9, password: 'second', isRead: ['second'] },
  { shows: 'such an edit after the second answer', from: 3, edits: 9, password: 'second', isRead: ['second'] },
])('lets a recipient read no previous password when the server shows $shows', async (row) => {
  // `from` is the number of the first sync answer that shows the wrong version, and `edits` is how
  // many updates are piled onto the first version to make it.
  const { from, edits, password, isRead } = row
  const { api, phone } = ana
  // A real share to Cy, which is shown below as one of "Bank" by changing its item id.
  const forMail = await phone.shareItem('Mail', cy)
  await phone.changePassword('Bank', 'first')
  const first = phone.item('Bank')
  let wrong = first.record
  // Each edit builds on the one before and is never sent. With 0 edits the wrong version is simply
  // the first one; with 9 it has the same password as the version that Ana confirms, so the
  // password doesn't give it away.
  for (let edit = 0; edit < edits; edit++) {
    wrong = await phone.session.updateItem(wrong, { ...first.payload, password })
  }
  await phone.changePassword('Bank', 'second')
  const bank = phone.item('Bank')

  // Holds whatever the server could hand to a recipient, with the newest version last. Items that
  // the workflow stores are added at the end.
  const versions: ItemRecord[] = [first.record, wrong, bank.record]
  const shares: ItemShare[] = []
  let answers = 0
  vi.spyOn(api, 'sync').mockImplementation(async () => {
    // With `from` 2, answer 1 shows the last stored version (1 < 2) and answer 2 the wrong one.
    // With `from` 1, even the first answer is wrong.
    const record = ++answers < from ? versions.at(-1)! : wrong
    const { id: entityId, revision } = record
    return { cursor: 1, changes: [{ seq: 1, entityType: 'item', entityId, revision, record }] }
  })
  // Cy's claimed share is listed each time, followed by the latest share stored for Ben, or by
  // nothing while there is none.
  vi.spyOn(api, 'listItemShares').mockImplementation(async (itemId) => [{ ...forMail, itemId }, ...shares.slice(-1)])
  // `push` returns the new length, which serves as a rising sequence number: the first item stored
  // gets 4.
  vi.spyOn(api, 'putItem').mockImplementation(async (record) => ({ record, syncSeq: versions.push(record) }))
  vi.spyOn(api, 'putItemShare').mockImplementation(async (_itemId, _userId, record) => {
    shares.push(record)
    return { record }
  })
  vi.spyOn(api, 'commitItemShareRotation').mockImplementation(async (_itemId, plan) => {
    versions.push(plan.item)
    shares.push(...plan.shares)
    return { generation: 1, ...plan }
  })
  const sharing = shareItemWithRecipient({ ...phone, ...confirmed, itemRecord: bank.record, confirmedItems: [bank] })
  // The workflow may succeed or refuse here. What counts is only what Ben can read afterwards.
  await sharing.catch(() => {})

  const read = new Set<unknown>()
  // Tries each stored share with each version, as a recipient who works together with the server
  // could. A pair that doesn't open counts as unread. The first row expects nothing at all, since
  // the version shown has another password than the confirmed one.
  for (const share of shares) {
    for (const item of versions) {
      vi.spyOn(ben.api, 'getSharedItem').mockResolvedValue({ share, item })
      const payload = await ben.phone.readItemPayload(item.id).catch(() => null)
      if (payload) read.add(payload.password)
    }
  }
  expect([...read]).toEqual(isRead)
})

it.each<[string, () => Promise<unknown>, () => Promise<unknown>]>([
  ['a vault', () => ana.phone.share(cy), () => ana.phone.revoke(cy)],
  ['an item', () => ana.phone.shareItem('Bank', cy), () => ana.phone.revokeItem('Bank', cy)],
])('gives the new keys of %s to nobody whom the owner never shared with', async (_what, share, revoke) => {
  await share()
  // Ben really has a share, but of "Mail". Only its item id is changed below, so it looks like one
  // of "Bank".
  const forMail = await ana.phone.shareItem('Mail', ben)
  const { id } = ana.phone.record('Bank')
  const listItemShares = ana.api.listItemShares.bind(ana.api)
  // Set up after the honest shares, so that it affects only the revocation, which would otherwise
  // pass the new key on to Ben as a remaining recipient.
  vi.spyOn(ana.api, 'listItemShares').mockImplementation(async (itemId) => {
    const shares = await listItemShares(itemId)
    return itemId === id ? [...shares, { ...forMail, itemId }] : shares
  })
  await expect(revoke()).rejects.toThrow(`you never shared this item with ${ben.userId}`)
})

/** The system vault holds the private sharing keys and the recipient pins. */
it.each<[string, (vaultId: string) => Promise<unknown>]>([
  ['shares', (vaultId) => shareVaultWithRecipient({ ...ana.phone, ...confirmed, vaultId })],
  [
    'gives new keys to the members of',
    async (id) => {
      const { changes } = await ana.api.sync()
      // Returning an empty list drops the changes that are not about vaults, and narrows the type
      // of the rest.
      const vaultRecord = changes.flatMap((change) => (change.entityType === 'vault' ? change.record : []))
      return ana.phone.revoke(ana, { vaultRecord: vaultRecord.find((record) => record.id === id)! })
    },
  ],
  ['accepts', (vaultId) => ana.phone.read(vaultId)],
])('never %s a system vault, whatever the server says', async (_what, use) => {
  // The session lists the system vault among its own, so a check for ownership alone would let it
  // through.
  const systemVaultId = ana.phone.session.vaultIds().find((id) => isVaultOfKind(id, VaultKind.system))!
  await expect(use(systemVaultId)).rejects.toThrow('internal vaults cannot be shared')
})

it('takes no sharing keys that somebody with access to a vault has put there', async () => {
  await ana.phone.share(ben)
  const { privatePayload, publicRecord } = await generateSharingIdentity(ana.userId)
  const { session, items, ownerPrivateIdentity } = ana.phone
  // The planted keys carry Ana's user id and lie in a vault that Ben has too.
  await ana.api.putItem(await session.createItem(ana.vaultId, crypto.randomUUID(), privatePayload))
  // The directory now agrees with the planted keys, so they can't be told by comparing them with
  // the server's answer.
  vi.spyOn(ana.api, 'getSharingIdentity').mockResolvedValue(publicRecord)
  await expect(ana.phone.refresh()).rejects.toThrow('server sharing identity does not match encrypted local identity')

  // Not even when the server passes the right ones off as deleted.
  const { record } = items.find(({ payload }) => payload.keyId === ownerPrivateIdentity.keyId)!
  await ana.api.putItem(session.deleteItem(record), record.revision)
  await expect(ana.phone.refresh()).rejects.toThrow('revision_conflict')
  // The very same object is expected: a failed refresh leaves the phone's identity as it was.
  expect(ana.phone.ownerPrivateIdentity).toBe(ownerPrivateIdentity)
})

it('shows no other shared item than the one that was asked for', async () => {
  const [bank, mail] = [await ana.phone.shareItem('Bank', ben), await ana.phone.shareItem('Mail', ben)]
  // The inner call still reaches the server, because a spy without a set answer passes calls
  // through. From then on every request gets "Mail".
  vi.spyOn(ben.api, 'getSharedItem').mockResolvedValue(await ben.api.getSharedItem(mail.itemId))
  expect(await ben.phone.readItem(mail.itemId)).toBe('Mail')
  await expect(ben.phone.readItem(bank.itemId)).rejects.toThrow('server answered with another shared item')
})

it.each<[string, (answer: Snapshot) => Partial<Snapshot>]>([
  ["with one of the reader's own items", ({ items }) => ({ items: [...items, ben.phone.record('Diary')] })],
  ["in somebody else's name", ({ membership }) => ({ membership: { ...membership, ownerUserId: cy.userId } })],
])('accepts no vault %s', async (_what, change) => {
  await ana.phone.share(ben)
  // Ben's session can open his own item, so a failed decryption would not reveal that it doesn't
  // belong to Ana's vault.
  await ben.phone.add('Diary')
  await ben.phone.refresh()
  const answer = await ben.api.getSharedVaultSnapshot(ana.vaultId)
  // The answer is genuine except for the one part that the row replaces.
  vi.spyOn(ben.api, 'getSharedVaultSnapshot').mockResolvedValue({ ...answer, ...change(answer) })
  // Whoever is looked up, the directory returns Ana's identity. In the row that names Cy as the
  // owner, the keys thus still fit the one who really shared, and the name itself has to be
  // checked.
  vi.spyOn(ben.api, 'getSharingIdentity').mockResolvedValue(await ben.api.getSharingIdentity(ana.userId))
  await expect(ben.phone.read(ana.vaultId)).rejects.toThrow('server answered with another shared vault')
})
