/*
 * Checks that sharing an item or a vault first deletes the previous passwords kept in it, and does
 * so only when the owner has confirmed the present ones and the share can go ahead. Each test
 * starts with "Bank" at "third", with "first" and "second" in its history, and shares through
 * shareBank or shareVault. The outcome is read from two sides: storedPrevious shows which old
 * passwords the server still has, and sharesWithBen whether anything reached the recipient. A
 * refused share should normally leave both as they were.
 */
import { afterAll, afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { startTestServer, type TestServer } from '../../../../apps/server/test/test-server.ts'
import { previousSecrets } from '../secret-rotation/index.ts'
import { generateSharingIdentity, openItemKeyEnvelope } from '../sharing/index.ts'
import { conflictCopyPayload } from '../sync-conflicts/conflict-copy.ts'
import { wasmAdapter } from '../vault/core-module-adapter.ts'
import { decryptSharedItem } from '../vault/index.ts'
import { shareItemWithRecipient, shareVaultWithRecipient } from './index.ts'
import type { ConfirmedSecrets } from './previous-secrets.ts'
import { aCircle, type Device, type Person } from './test/a-person.ts'

let server: TestServer
let ana: Person
let ben: Person
let cy: Person
let toBen: Awaited<ReturnType<Device['confirm']>>

beforeAll(async () => {
  server = await startTestServer()
})
afterAll(() => server.stop())

/** Ana has changed the password of "Bank" twice, and hasn't confirmed the new one. */
beforeEach(async () => {
  ;({ ana, ben, cy } = await aCircle(server))
  toBen = await ana.phone.confirm(ben)
  // The first value only fills in a password, and each later one moves its predecessor into the
  // history. Three values therefore leave two previous passwords.
  await ana.phone.changePassword('Bank', 'first', 'second', 'third')
})
afterEach(() => {
  vi.restoreAllMocks()
})

type Share = (device: Device, confirmed?: ConfirmedSecrets) => Promise<unknown>

/**
 * The record is looked up when the share runs, so it is the device's present version and not the
 * one from the setup. Leaving out the second argument means that nothing has been confirmed.
 */
const shareBank: Share = (device, confirmed) =>
  shareItemWithRecipient({ ...device, ...toBen, ...confirmed, itemRecord: device.record('Bank') })
const shareVault: Share = (device, confirmed) => shareVaultWithRecipient({ ...device, ...toBen, ...confirmed })
const BOTH: [string, Share][] = [
  ['an item', shareBank],
  ['a vault', shareVault],
]

/** The previous passwords as the server has them, on a device of its own. */
async function storedPrevious() {
  // A fresh unlock reads what the server has, so deletions made only in a device's memory don't
  // count. Sorting makes the result independent of the order of items.
  const { items } = await ana.unlock()
  return items.flatMap(({ payload }) => previousSecrets(payload).map(({ value }) => value)).sort()
}

/**
 * Looks for vault and item shares together, since a refused operation must leave neither behind.
 */
const sharesWithBen = () => [
  ...server.store.listIncomingVaultShares(ben.userId),
  ...server.store.listIncomingItemShares(ben.userId),
]

it('shares an item or a vault without the passwords from before, once the owner has confirmed the new ones', async () => {
  const { phone } = ana
  await phone.changePassword('Mail', 'fourth', 'fifth')
  const onDeleted = vi.fn()
  await shareBank(phone, { confirmedItems: [phone.item('Bank')], onDeleted })
  const bank = await ben.phone.readItemPayload(phone.record('Bank').id)
  expect(bank).toMatchObject({ title: 'Bank', password: 'third' })
  // The match above ignores additional fields, so the whole payload is searched for old passwords,
  // wherever they might be kept.
  expect(JSON.stringify(bank)).not.toMatch(/first|second/)
  // Sharing one item leaves the history of the others alone: "fourth" belongs to "Mail".
  expect(await storedPrevious()).toEqual(['fourth'])

  // "Bank" needs no second confirmation, because its history was emptied by the first share. Only
  // "Mail" has something left to delete, so the callback runs once for each share.
  await shareVault(phone, { confirmedItems: [phone.item('Mail')], onDeleted })
  const payloads = await ben.phone.readPayloads(ana.vaultId)
  expect(payloads.map(({ password }) => password).sort()).toEqual(['fifth', 'third'])
  expect(JSON.stringify(payloads)).not.toMatch(/first|second|fourth/)
  expect(onDeleted.mock.calls).toEqual([
    [1, 1],
    [1, 1],
  ])
})

it('shares no vault with a conflict copy in which a password from before is the present one', async () => {
  const { phone } = ana
  const { record, payload } = phone.item('Bank')
  // The old password is the copy's current one and its history is empty. Deleting histories would
  // not remove it, so confirming "Bank" isn't enough and the share has to stop before it deletes
  // anything.
  const earlier = { ...payload, password: 'second', secretHistory: undefined }
  const copy = conflictCopyPayload(earlier, record.id)
  await phone.api.putItem(await phone.session.createItem(ana.vaultId, crypto.randomUUID(), copy))
  const sharing = shareVault(phone, { confirmedItems: [phone.item('Bank')] })
  await expect(sharing).rejects.toThrow('Compare them first')
  expect(sharesWithBen()).toEqual([])
  expect(await storedPrevious()).toEqual(['first', 'second'])
})

it.each(BOTH)('shares nothing of %s while nobody has confirmed the new password', async (_what, share) => {
  await expect(share(ana.phone)).rejects.toThrow('Confirm first that the new ones work.')
  expect(await storedPrevious()).toEqual(['first', 'second'])
  expect(sharesWithBen()).toEqual([])
})

// "Mail" gets two passwords because the first alone would leave no previous one, and so nothing to
// confirm. For "Bank" a single change is enough, as it moves "third" into the history.
it.each<[string, string, string[]]>([
  ['the password that the owner has confirmed', 'Bank', ['fourth']],
  ['another one in the vault', 'Mail', ['fourth', 'fifth']],
])('deletes and shares nothing when another device has changed %s', async (_what, title, passwords) => {
  // Taken before the tablet's change, so the confirmation refers to a version that is no longer
  // the newest.
  const confirmedItems = [ana.phone.item('Bank')]
  await (await ana.unlock()).changePassword(title, ...passwords)
  const before = await storedPrevious()
  await expect(shareVault(ana.phone, { confirmedItems })).rejects.toThrow('changed on another device meanwhile')
  expect(await storedPrevious()).toEqual(before)
  expect(sharesWithBen()).toEqual([])
})

it('shares nothing when another device changes a password while those from before are being deleted', async () => {
  const { phone, api } = ana
  const tablet = await ana.unlock()
  const putItem = api.putItem.bind(api)
  // The first write is the one that empties the history of "Bank". The tablet's change lands right
  // after it, so a check made only before the deletions would miss it.
  vi.spyOn(api, 'putItem').mockImplementationOnce(async (...item) => {
    const answer = await putItem(...item)
    await tablet.changePassword('Bank', 'fourth')
    return answer
  })
  const share = shareVault(phone, { confirmedItems: [phone.item('Bank')] })
  await expect(share).rejects.toThrow('changed on another device meanwhile')
  // "first" and "second" were already deleted when the share stopped. "third" is there because the
  // tablet replaced it with "fourth".
  expect(await storedPrevious()).toEqual(['third'])
  expect(sharesWithBen()).toEqual([])
})

const REASONS: [string, (device: Device) => unknown][] = [
  [
    "the recipient's key has changed",
    async () => {
      // Written straight to the store, this replaces the key that toBen was confirmed with, as if
      // Ben's directory entry had changed since.
      const { publicRecord } = await generateSharingIdentity(ben.userId)
      server.store.putSharingIdentity(ben.userId, { ...publicRecord, revision: 2 }, 1)
    },
  ],
  ["the directory can't be reached", () => vi.spyOn(ana.api, 'getSharingIdentity').mockRejectedValue(new TypeError())],
  ['the owner refuses to type the password', ({ session }) => session.setReunlockHandler(() => null)],
]
// Two ways to share and three reasons make six cases. They check the order of work: whatever can
// refuse the share has to be asked before the deletions, which can't be undone.
it.each(BOTH.flatMap(([what, share]) => REASONS.map(([why, prepare]) => ({ what, share, why, prepare }))))(
  "deletes no previous password of $what that can't be shared because $why",
  async ({ share, prepare }) => {
    const tablet = await ana.unlock(wasmAdapter)
    await prepare(tablet)
    // "Bank" is properly confirmed here, so a missing confirmation can't be what stops the share.
    await expect(share(tablet, { confirmedItems: [tablet.item('Bank')] })).rejects.toThrow()
    // storedPrevious unlocks another device, which must not run into the directory mock that still
    // rejects.
    vi.restoreAllMocks()
    expect(await storedPrevious()).toEqual(['first', 'second'])
  },
)

it('gives the recipient no key to earlier versions of the item, which the server may still have', async () => {
  const { phone, api } = ana
  const { id } = phone.record('Bank')
  await shareBank(phone, { confirmedItems: [phone.item('Bank')] })
  const { share } = await ben.api.getSharedItem(id)
  const itemKey = await openItemKeyEnvelope({
    envelope: share.envelope!,
    ownerPublicIdentity: server.store.getSharingIdentity(ana.userId)!,
    recipientPrivateIdentity: ben.phone.ownerPrivateIdentity,
    expectedGeneration: share.generation,
  })
  const { changes } = await api.sync()
  // The sync answer lists a change for each stored version, so the older records of "Bank" can be
  // tried with the key that Ben received.
  const versions = changes.flatMap((change) =>
    change.entityId === id && change.entityType === 'item' ? change.record : [],
  )
  const opened = await Promise.allSettled(versions.map((record) => decryptSharedItem(record, itemKey)))
  // Only the last version may open. With four versions the expected list is false, false, false,
  // true, which holds only if the item gets a new key when it is shared.
  expect(opened.map(({ status }) => status === 'fulfilled')).toEqual([...Array(versions.length - 1).fill(false), true])
})

it('keeps the item open to those who have it already', async () => {
  const { phone } = ana
  const { id } = phone.record('Bank')
  const toCy = await phone.confirm(cy)
  const itemRecord = phone.record('Bank')
  await shareItemWithRecipient({ ...phone, ...toCy, itemRecord, confirmedItems: [phone.item('Bank')] })
  await phone.changePassword('Bank', 'fourth')
  // Sharing with Ben gives the item a new key, so Cy's share has to be renewed with it as well.
  // With the old key alone Cy could no longer read "fourth".
  await shareBank(phone, { confirmedItems: [phone.item('Bank')] })
  for (const friend of [ben, cy]) expect(await friend.phone.readItemPayload(id)).toMatchObject({ password: 'fourth' })
})
