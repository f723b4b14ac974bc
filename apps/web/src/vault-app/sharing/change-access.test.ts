/*
 * Runs giving and taking access against a test server, with Ana's web vault on one side and the
 * devices of Ben, Cy and Dee on the other. Before each test the people and the app are set up, and
 * then the helpers `share` and `revoke` go the way the dialog would: look up or list first, then
 * change. Results are read from the access list, from what the others can still open, and from the
 * text of the problem. Failures are made by spying on single calls of the app's API.
 */
import { decryptSharedItem, sharingCode } from '@orvane-tavra/web-core'
import { generateSharingIdentity } from '@orvane-tavra/web-core/sharing'
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { aCircle, type Person } from '../../../../../packages/web-core/src/sharing-workflow/test/a-person.ts'
import { startTestServer, type TestServer } from '../../../../server/test/test-server.ts'
import type { AccessChange, People, ShareTarget } from '../../lib/sharing-views.ts'
import { type App, updateOpen } from '../app.ts'
import { saveVaultItem } from '../items/save-vault-item.ts'
import { refreshVault } from '../sync/refresh-vault.ts'
import { giveAccess, takeAccess } from './change-access.ts'
import { whyNotRevoked } from './change-problem.ts'
import { listAccess } from './list-access.ts'
import { lookUpRecipient } from './look-up-recipient.ts'
import { anAppThatShares } from './test/an-app-that-shares.ts'

let server: TestServer
let ana: Person
let ben: Person
let cy: Person
let dee: Person
/** The web vault of Ana. */
let app: App
let vault: ShareTarget

beforeAll(async () => {
  server = await startTestServer()
})
afterAll(() => server.stop())

beforeEach(async () => {
  ;({ ana, ben, cy, dee } = await aCircle(server))
  app = await anAppThatShares(ana.phone)
  // Keeps the record as it is at the start. Later changes can make it old, but giving access uses
  // just its id, and taking access prefers the record from a fresh sync.
  vault = { type: 'vault', vault: app.state.get().remote.vaults.get(ana.vaultId)! }
})

/**
 * Looks in the current state, so a call after a refresh finds the newer item. Each call also makes
 * a new object, and `changeAccess` compares the open dialog's target by identity: a test that
 * opens the dialog has to keep one target.
 */
const itemOf = (title: string) => {
  const item = app.state.get().open.items.find(({ payload }) => payload.title === title)!
  return { type: 'item', item } as const
}

/** What went wrong, if anything did. */
async function problemOf(change: Promise<AccessChange>) {
  // The change resolves before its refresh has ended. Without waiting for that, the next step of a
  // test could start from old records or miss a recipient key that was just stored. Success gives
  // null.
  const { problem, refreshed } = await change
  await refreshed
  return problem
}

async function share(target: ShareTarget, { userId }: Person, text = userId) {
  return problemOf(giveAccess(app, target, await lookUpRecipient(app, text)))
}

/**
 * The list is read right before the change, so everybody with access counts as seen and may get
 * the new key. The first of `people` becomes the main recipient to revoke, the others are revoked
 * along with them.
 */
const revoke = async (target: ShareTarget, ...people: People) =>
  problemOf(takeAccess(app, target, people, await listAccess(app, target)))

const whoHasAccess = async (target: ShareTarget) => (await listAccess(app, target)).map(({ userId }) => userId)

it('shares a vault by a carelessly typed code, and takes it back with all items that were added since', async () => {
  const code = sharingCode(ben.phone.ownerPrivateIdentity)
  // The user id ends the code and keeps its case. Just the part before it is lowered, and spaces
  // are put around the whole.
  await share(vault, ben, `  ${code.slice(0, -ben.userId.length).toLowerCase()}${ben.userId} `)
  await share(vault, cy)
  expect(await whoHasAccess(vault)).toEqual([ben.userId, cy.userId])

  // Ana's app hasn't synced this item when the revocation begins. Cy can read it afterwards
  // because `takeAccess` refreshes first and so includes it among the items that get the new key.
  await (await ana.unlock()).add('Added on the tablet')
  await revoke(vault, ben.userId)
  expect(await whoHasAccess(vault)).toEqual([cy.userId])
  await expect(ben.phone.read(ana.vaultId)).rejects.toThrow('forbidden')
  expect(await cy.phone.read(ana.vaultId)).toEqual(['Added on the tablet', 'Bank', 'Mail'])
})

it('shares an item and takes it back, although it was edited since the dialog opened', async () => {
  const bank = itemOf('Bank')
  await share(bank, ben)
  await share(bank, cy)
  await (await ana.unlock()).edit('Bank', 'New bank')

  // `bank` still holds the record from before the edit. The revocation uses its id to find the
  // newer one after a refresh.
  await revoke(bank, ben.userId)
  expect(await whoHasAccess(bank)).toEqual([cy.userId])
  expect(await cy.phone.readItem(bank.item.record.id)).toBe('New bank')
})

it('sends nothing under the old key from another tab, which still shows the item as it was before', async () => {
  // Made before the share, so its state goes on showing the item with its first record.
  const tab = await anAppThatShares(await ana.unlock())
  const bank = itemOf('Bank')
  await share(bank, ben)
  // Taken between the share and the revocation, so this is the key that Ben got. The bytes are
  // copied to outlast the callback.
  const bensKey = await ana.phone.session.withItemKey(bank.item.record, (key) => new Uint8Array(key))
  await revoke(bank, ben.userId)

  const put = vi.spyOn(tab.api, 'putItem')
  await saveVaultItem(tab, { type: 'login', title: 'Typed now' }, bank.item)
  // The server refuses an edit of the old version, but has received it.
  expect(put).toHaveBeenCalledTimes(2)
  // The count above matters here: with no recorded calls, this loop would pass without checking
  // anything.
  for (const [sent] of put.mock.calls) await expect(decryptSharedItem(sent, bensKey)).rejects.toThrow()
})

/** Whoever has the key that "Bank" had before Cy got it could also read what the item was then. */
it.each([
  ['at once', 0],
  ['after the share was stored', 1],
])('gives nobody the earlier key of an item when the server shows an old edit %s', async (_when, stored) => {
  let { record: old, payload } = itemOf('Bank').item
  // Each edit builds on the record that the last one returned. `old` ends up as the newest record
  // from before Cy's share.
  for (let edit = 0; edit < 5; edit++) old = await ana.phone.session.updateItem(old, payload)
  await share(itemOf('Bank'), cy)

  const put = vi.spyOn(app.api, 'putItemShare')
  // Bound before the spy replaces it. Otherwise the mock would call itself.
  const sync = app.api.sync.bind(app.api)
  vi.spyOn(app.api, 'sync').mockImplementation(async () => {
    const { changes, ...answer } = await sync()
    const change = { seq: 1, entityType: 'item', entityId: old.id, revision: old.revision, record: old } as const
    // The number of stored shares decides when the old edit shows up. With `stored` 0, 0 < 0 is
    // false and the very first answer has it. With 1, the answers stay honest until one
    // `putItemShare` was made, and then the old edit is appended.
    return { ...answer, changes: put.mock.calls.length < stored ? changes : [...changes, change] }
  })
  expect(await share(itemOf('Bank'), ben)).toMatchObject({ text: /^The sync server returned an older version/ })
  // No further share may go out once the old edit was seen: none in the first case, and just the
  // one already made in the second.
  expect(put).toHaveBeenCalledTimes(stored)
})

it('names those who can open an item because they have its vault, also after the item was taken back', async () => {
  const bank = itemOf('Bank')
  await share(vault, ben)
  await share(bank, ben)
  await share(bank, cy)
  const cyHasIt = { userId: cy.userId, generation: 1 }
  expect(await listAccess(app, bank)).toEqual([{ userId: ben.userId, generation: 1, hasVault: true }, cyHasIt])

  await revoke(bank, ben.userId)
  expect(await ben.phone.read(ana.vaultId)).toContain('Bank')
  // Ben's own share of the item is gone, hence the null, while the vault still opens it for him.
  // Cy moves from generation 1 to 2 because the revocation gave the item a new key.
  expect(await listAccess(app, bank)).toEqual([
    { userId: ben.userId, generation: null, hasVault: true },
    { ...cyHasIt, generation: 2 },
  ])
})

it('can try again after the key was remembered and the share failed', async () => {
  // Fails once, after the recipient's key was saved. The second attempt finds that key as a match,
  // skips saving it, and reaches the real call.
  vi.spyOn(app.api, 'commitVaultShare').mockRejectedValueOnce(new Error('no connection'))
  expect(await share(vault, ben)).toEqual({ text: 'no connection' })
  await share(vault, ben)
  expect(await ben.phone.read(ana.vaultId)).toEqual(['Bank', 'Mail'])
})

it.each<[string, () => ShareTarget, string]>([
  ['an item', () => itemOf('Bank'), 'Previous value deleted. no connection'],
  ['a vault', () => vault, 'Previous values deleted in 2 of 2 items. no connection'],
])(
  'asks about the previous passwords in %s, and tells when they are deleted and the share fails',
  async (_what, targetOf, text) => {
    await ana.phone.changePassword('Bank', 'first', 'second')
    await ana.phone.changePassword('Mail', 'third', 'fourth', 'fifth')
    await refreshVault(app)
    const target = targetOf()
    updateOpen(app, { shareTarget: target })
    const found = await lookUpRecipient(app, ben.userId)
    const confirmedItems = found.itemsToConfirm()
    expect(await problemOf(giveAccess(app, target, found))).toMatchObject({
      text: /^Previous passwords .* never shared/,
    })
    // The refused attempt has deleted nothing, so the same items still wait for a confirmation.
    expect(found.itemsToConfirm()).toEqual(confirmedItems)

    // A vault and an item are committed by different calls, so both are made to fail once.
    for (const commit of ['commitVaultShare', 'commitItemShareRotation'] as const) {
      vi.spyOn(app.api, commit).mockRejectedValueOnce(new Error('no connection'))
    }
    // The deletions come before the failing commit, and the text keeps their last count: 1 of 1
    // item gives "Previous value deleted.", and the vault with Bank and Mail gives "2 of 2 items".
    expect(await problemOf(giveAccess(app, target, { ...found, confirmedItems }))).toEqual({ text })
    expect(found.itemsToConfirm()).toEqual([])
    // Passes without confirmed items, since no previous passwords are left to ask about.
    expect(await problemOf(giveAccess(app, target, found))).toBeNull()
  },
)

it.each<[string, () => string, string]>([
  ['an own user id', () => ana.userId, 'choose another Orvane Tavra user'],
  ['an email address', () => 'ben@example.org', 'Look them up by their sharing code instead.'],
  ['a stranger', () => 'nobody', 'recipient has no Orvane Tavra sharing identity'],
  ['half a code', () => 'ot1-ABCDE', 'sharing code is incomplete'],
])('says what is wrong with %s', async (_about, text, problem) => {
  await expect(lookUpRecipient(app, text())).rejects.toThrow(problem)
})

it.each<[string, () => Promise<unknown>, string]>([
  ['member', () => share(vault, cy), 'Share with'],
  [
    'recipient of a single item, who must not get the vault for that',
    () => share(itemOf('Bank'), cy),
    'Share their item with',
  ],
])('asks to verify the new key of a %s before access can be revoked', async (_who, giveToCy, advice) => {
  await share(vault, ben)
  await giveToCy()
  const { publicRecord } = await generateSharingIdentity(cy.userId)
  // Cy now has a published key that differs from the one Ana's vault remembers. Revoking Ben needs
  // a new vault key for those who stay, so it stops at Cy.
  server.store.putSharingIdentity(cy.userId, { ...publicRecord, revision: 2 }, 1)
  // The advice depends on the list of the vault's members. As a member Cy is in it, which gives
  // "Share with". With just the item Cy isn't, which gives "Share their item with".
  expect(await revoke(vault, ben.userId)).toEqual({
    text: `recipient key changed for ${cy.userId}: nothing was revoked. ${advice} ${cy.userId} again using their sharing code to verify their key, then revoke again.`,
  })
})

it('says what to do when a vault is too large for new keys', async () => {
  await share(vault, ben)
  // This exact message selects the text about size. Another wording would be shown as it is.
  vi.spyOn(app.api, 'commitVaultRotation').mockRejectedValueOnce(new Error('request body too large'))
  const { text } = (await revoke(vault, ben.userId))!
  expect(text).toMatch(/nobody has lost access\. Delete large notes/)
})

it("gives no advice to share with oneself when the person's own key has changed", () => {
  const error = Object.assign(new Error('your own sharing key changed: nothing was revoked'), { userId: ana.userId })
  expect(whyNotRevoked(error, ana.userId, [ben.userId], [])).toEqual({ text: error.message })
})

it.each<[string, () => ShareTarget]>([
  ['a vault', () => vault],
  ['an item', () => itemOf('Bank')],
])('offers to revoke access to %s together for all whose published keys can’t be used', async (_what, targetOf) => {
  const target = targetOf()
  await share(target, ben)
  for (const member of [cy, dee]) {
    await share(target, member)
    const published = server.store.getSharingIdentity(member.userId)!
    const { hpkePublicKey } = server.store.getSharingIdentity(ben.userId)!
    // Puts Ben's public key into the member's record and leaves the other fields alone, so the
    // record no longer fits together.
    server.store.putSharingIdentity(member.userId, { ...published, hpkePublicKey, revision: 2 }, 1)
  }
  // Revoking Cy alone fails at Dee, who would stay but can't get a new key. The offer is therefore
  // those leaving plus the one named by the error: Cy and Dee.
  const { text, together } = (await revoke(target, cy.userId))!
  expect(text).toContain(`you can revoke ${cy.userId} and ${dee.userId} together`)
  await revoke(target, ...together!)
  expect(await whoHasAccess(target)).toEqual([ben.userId])
})

it('says how a change ended, and shows a failure above the vault when the dialog is closed', async () => {
  const told = () => [app.state.get().open.toast, app.state.get().error]
  const bank = itemOf('Bank')
  // Each success replaces the toast, so the last person shared with is the one it names.
  for (const person of [ben, cy, dee]) await share(vault, person)
  expect(told()).toEqual([`Personal vault shared with ${dee.userId}`, ''])
  await share(bank, ben)
  expect(told()).toEqual([`Bank shared with ${ben.userId}`, ''])
  await revoke(bank, ben.userId)
  expect(told()).toEqual([`${ben.userId} can still open Bank: the whole vault is shared with them`, ''])
  await share(bank, ben)
  // Ben has the vault and a share of Bank, Cy has just the vault. Both lose the vault, and the
  // added sentence names Ben alone.
  await revoke(vault, ben.userId, cy.userId)
  const single = `This includes the single items in it that you had shared with ${ben.userId}`
  expect(told()).toEqual([`${ben.userId} and ${cy.userId} can no longer open Personal vault. ${single}`, ''])

  // Rejects on every call, because the same failure is tried with the dialog open and then closed.
  const commit = vi.spyOn(app.api, 'commitVaultRotation').mockRejectedValue(new Error('no connection'))
  // The very object that `revoke` gets below, so the dialog counts as open and the problem is
  // returned without touching the error line.
  updateOpen(app, { shareTarget: vault })
  expect(await revoke(vault, dee.userId)).toEqual({ text: 'no connection' })
  expect(app.state.get().error).toBe('')
  updateOpen(app, { shareTarget: null })
  await revoke(vault, dee.userId)
  expect(app.state.get().error).toBe(`Revoking access for ${dee.userId}: no connection`)
  commit.mockRestore()
})
