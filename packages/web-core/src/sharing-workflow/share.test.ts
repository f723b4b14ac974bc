/*
 * Runs the sharing workflow against a test server and checks much of the outcome from the
 * recipient's side, by reading what was shared. The server is started once, while the people are
 * set up anew before each test, so revisions and generations don't carry over. Races are staged by
 * wrapping one API call or the password prompt, so that Ana's other device acts at an exact point
 * of the work.
 */
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { startTestServer, type TestServer } from '../../../../apps/server/test/test-server.ts'
import { wasmAdapter } from '../vault/core-module-adapter.ts'
import { sealedItemKey } from '../vault/item-key-numbers.ts'
import { inspectRecipientIdentity, shareItemWithRecipient, shareVaultWithRecipient } from './index.ts'
import { aCircle, type Device, type Person } from './test/a-person.ts'

let server: TestServer
let ana: Person
let ben: Person
let cy: Person
let dee: Person

beforeAll(async () => {
  server = await startTestServer()
})
afterAll(() => server.stop())

beforeEach(async () => {
  ;({ ana, ben, cy, dee } = await aCircle(server))
})

it('counts the generations of a vault', async () => {
  const first = await ana.phone.share(ben)
  expect(first.membership).toMatchObject({ revision: 1, generation: 1 })
  expect(await ana.phone.share(cy)).toMatchObject({ generation: 1 })
  // Ben has the vault already, so he alone gets a higher generation.
  expect(await ana.phone.share(ben)).toMatchObject({ membership: { revision: 2 }, generation: 2 })
  // Dee has no active membership, so nothing is added to the highest generation, which has been 2
  // since Ben's second share.
  expect(await ana.phone.share(dee)).toMatchObject({ generation: 2 })

  const { generation, memberships } = await ana.phone.revoke(ben)
  expect(generation).toBe(3)
  // All three memberships move to generation 3, Ben's ended one included.
  expect(memberships.map((membership) => membership.generation)).toEqual([3, 3, 3])
  const { createdAt } = first.membership
  const again = await ana.phone.share(ben)
  // Ben is no longer active, so he comes back at generation 3 and not 4. His record goes on,
  // though: revisions 1 and 2 were shares, 3 was the revocation, and this is 4 with the first
  // creation time.
  expect(again.membership).toMatchObject({ revision: 4, generation: 3, status: 'active', createdAt })
  for (const { phone } of [ben, cy, dee]) expect(await phone.read(ana.vaultId)).toEqual(['Bank', 'Mail'])
})

it('counts the generations of an item', async () => {
  const first = await ana.phone.shareItem('Bank', ben)
  // Unlike with a vault, sharing once more raises only the revision. Ben still has the item, so it
  // keeps its key and the highest generation, 1.
  expect(await ana.phone.shareItem('Bank', ben)).toMatchObject({ revision: 2, generation: 1 })
  await ana.phone.revokeItem('Bank', ben)
  await ana.phone.refresh()
  // Nobody else has a key of the item now, so the generations begin anew.
  const again = await ana.phone.shareItem('Bank', ben)
  expect(again).toMatchObject({ revision: 4, generation: 1, status: 'active', createdAt: first.createdAt })
  expect(await ben.phone.readItem(again.itemId)).toBe('Bank')
})

// The steps are functions because the table is built before `beforeEach` has assigned `ana`.
it.each<['a new key' | 'the same key', string, () => Promise<unknown>]>([
  ['a new key', 'nobody else has it', async () => {}],
  ['a new key', 'it was taken back from everybody', () => shareAndTakeBack()],
  ['the same key', 'the recipient has it already', () => ana.phone.shareItem('Bank', ben)],
  ['the same key', 'somebody else has it', () => ana.phone.shareItem('Bank', cy)],
  ['the same key', 'machines may use it', () => ana.phone.edit('Bank', 'Bank', 'api_secret')],
])('shares an item under %s when %s', async (key, _why, prepare) => {
  const { phone } = ana
  await prepare()
  await phone.refresh()
  // Taken after the preparation, so that only a key change made by the share itself counts.
  const before = phone.record('Bank')
  const { itemId } = await phone.shareItem('Bank', ben)
  const sealedKeys = [before, phone.record('Bank')].map(sealedItemKey)
  // Equal keys get equal numbers: [1, 1] means that the share kept the key, [1, 2] that it made a
  // new one.
  expect(await phone.session.numberItemKeys(before, sealedKeys)).toEqual([1, key === 'a new key' ? 2 : 1])
  expect(await ben.phone.readItem(itemId)).toBe('Bank')
})

async function shareAndTakeBack() {
  await ana.phone.shareItem('Bank', cy)
  await ana.phone.revokeItem('Bank', cy)
}

it('shares nothing when another device changes the item at the same moment', async () => {
  const tablet = await ana.unlock()
  // Bound before the spy takes its place, so that the mock reaches the real method and not itself.
  const commit = ana.api.commitItemShareRotation.bind(ana.api)
  // Nobody else has "Bank", so the share goes out together with a new key in this one call. The
  // tablet's edit lands just before it, and the refusal has to cover both the item and the share.
  vi.spyOn(ana.api, 'commitItemShareRotation').mockImplementationOnce(async (...plan) => {
    await tablet.changePassword('Bank', 'new')
    return commit(...plan)
  })
  await expect(ana.phone.shareItem('Bank', ben)).rejects.toThrow('revision_conflict')
  expect(await ben.api.listIncomingItemShares()).toEqual([])
})

it('shares the current keys from a device that has missed a revocation', async () => {
  const tablet = await ana.unlock(wasmAdapter)
  await ana.phone.share(ben)
  const confirmed = await ana.phone.confirm(cy)
  await ana.phone.revoke(ben)

  await shareVaultWithRecipient({ ...tablet, ...confirmed })
  expect(await cy.phone.read(ana.vaultId)).toEqual(['Bank', 'Mail'])
  // The tablet still holds the record from before the revocation. It only says which item is meant
  // and which secret and key were seen; what gets shared is the newest record, read from the
  // server.
  const itemRecord = tablet.record('Bank')
  await shareItemWithRecipient({ ...tablet, ...confirmed, itemRecord })
  expect(await cy.phone.readItem(itemRecord.id)).toBe('Bank')

  await ana.phone.refresh()
  await ana.phone.delete('Bank')
  const share = shareItemWithRecipient({ ...tablet, ...confirmed, itemRecord })
  await expect(share).rejects.toThrow('this item has been deleted')
})

it('shares the current Item Key when it has changed while the person was asked for the password', async () => {
  await ana.phone.share(ben)
  const confirmed = await ana.phone.confirm(cy)
  const tablet = await ana.unlock(wasmAdapter)
  // The revocation happens while the password dialog is open. The share must therefore ask before
  // it reads any record, or it would seal the key from before the revocation.
  tablet.session.setReunlockHandler(async () => {
    await ana.phone.revoke(ben)
    return 'correct horse battery'
  })
  const { itemId } = await shareItemWithRecipient({ ...tablet, ...confirmed, itemRecord: tablet.record('Bank') })
  expect(await cy.phone.readItem(itemId)).toBe('Bank')
})

/**
 * While Ana's phone shares "Bank" with Cy, her tablet does something else just before or after that is stored. Dee has the item
 * already, so it keeps its key.
 */
async function shareWhile(when: 'before' | 'after', act: (tablet: Device) => Promise<unknown>) {
  // Ben gets the vault so that the tablet has somebody to revoke, which gives the item a new key.
  await ana.phone.share(ben)
  await ana.phone.shareItem('Bank', dee)
  const confirmed = await ana.phone.confirm(cy)
  const tablet = await ana.unlock()
  const putItemShare = ana.api.putItemShare.bind(ana.api)
  // Only the first store is disturbed. When the workflow shares a newer key, its second store goes
  // straight to the server.
  vi.spyOn(ana.api, 'putItemShare').mockImplementationOnce(async (...share) => {
    if (when === 'before') await act(tablet)
    const answer = await putItemShare(...share)
    // The answer is held back until the tablet is done, so the workflow's second look at the item
    // comes after the tablet's change.
    if (when === 'after') await act(tablet)
    return answer
  })
  return shareItemWithRecipient({ ...ana.phone, ...confirmed, itemRecord: ana.phone.record('Bank') })
}

it.each(['before', 'after'] as const)(
  'shares the key that an item gets on another device just %s the share is stored',
  async (when) => {
    // With "before", the tablet knows nothing of Cy's share, so the workflow finds a newer item
    // beside its own unchanged share and shares again. With "after", the tablet renews Cy's share
    // itself.
    const { itemId } = await shareWhile(when, (tablet) => tablet.revoke(ben))
    expect(await cy.phone.readItem(itemId)).toBe('Bank')
  },
)

it('gives nothing back that another device has taken back just after the share was stored', async () => {
  // Cy's share is stored as revision 1, and taking it back moves it on. The workflow no longer
  // finds its own revision and so must not share again.
  const { itemId } = await shareWhile('after', (tablet) => tablet.revokeItem('Bank', cy))
  await expect(cy.phone.readItem(itemId)).rejects.toThrow('forbidden')
})

it('shares with no other key than the one that was confirmed', async () => {
  const confirmed = await ana.phone.confirm(ben)
  // The key id has to come after the spreads to replace the confirmed one. The identity is still
  // Ben's, so the two disagree.
  const share = { ...ana.phone, ...confirmed, expectedRecipientKeyId: cy.phone.ownerPrivateIdentity.keyId }
  const changed = 'recipient fingerprint changed before share'
  await expect(shareVaultWithRecipient(share)).rejects.toThrow(changed)
  await expect(shareItemWithRecipient({ ...share, itemRecord: ana.phone.record('Bank') })).rejects.toThrow(changed)
})

it.each<[string, () => string, string]>([
  ['nobody', () => '', 'choose another Orvane Tavra user'],
  ['oneself', () => ana.userId, 'choose another Orvane Tavra user'],
  ['somebody unknown', () => 'nobody', 'recipient has no Orvane Tavra sharing identity'],
])('finds no recipient in %s', async (_who, userId, refusal) => {
  await expect(inspectRecipientIdentity(ana.api, userId())).rejects.toThrow(refusal)
})
