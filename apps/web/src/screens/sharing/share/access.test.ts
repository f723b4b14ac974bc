/*
 * Runs sharing and revoking against a test server and judges the result by who is listed and what
 * the others can still read. The helpers share and revoke do the dialog's part for Ana, the owner:
 * both refresh her phone first and then call giveAccess or takeAccess with the newest pins. The
 * server is started once for all tests, while the people and the vault are set up before each one,
 * so no test depends on the access given in another.
 */
import { findRecipientPins, sharingCode } from '@orvane-tavra/web-core'
import { generateSharingIdentity } from '@orvane-tavra/web-core/sharing'
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { readNewestRecords } from '../../../../../../packages/web-core/src/sharing-workflow/newest-records.ts'
import {
  aCircle,
  type Device,
  type Person,
} from '../../../../../../packages/web-core/src/sharing-workflow/test/a-person.ts'
import { startTestServer, type TestServer } from '../../../../../server/test/server.ts'
import { type FreshVault, giveAccess, listAccess, type People, type ShareTarget, takeAccess } from './access.ts'
import { whyNotRevoked } from './change-problem.ts'
import { lookUpRecipient } from './recipient.ts'

let server: TestServer
let ana: Person
let ben: Person
let cy: Person
let dee: Person
let vault: ShareTarget

beforeAll(async () => {
  server = await startTestServer()
})
afterAll(() => server.stop())

beforeEach(async () => {
  ;({ ana, ben, cy, dee } = await aCircle(server))
  // The target needs the vault's record as the server has it, so it is read after the circle was
  // created.
  const { vaults } = await readNewestRecords(ana.api, ana.phone.session)
  vault = { type: 'vault', vault: vaults.get(ana.vaultId)! }
})

/**
 * Searches what Ana's phone holds at the time of the call, so it works only after beforeEach has
 * run. An unknown title is not caught here.
 */
const itemOf = (title: string) => {
  const item = ana.phone.items.find(({ payload }) => payload.title === title)!
  return { type: 'item', item } as const
}

/**
 * Picks what giveAccess and takeAccess need from a device, with the private identity under the
 * name that they expect.
 */
const ownerOf = ({ api, session, ownerPrivateIdentity }: Device) => ({
  api,
  session,
  ownerIdentity: ownerPrivateIdentity,
})

async function refresh(device: Device): Promise<FreshVault> {
  // Has to come first: the pins are found among the device's items, so a key remembered a moment
  // ago would be missing otherwise.
  await device.refresh()
  return {
    vaultState: await readNewestRecords(device.api, device.session),
    recipientPins: findRecipientPins(device.items),
  }
}

/**
 * The text is what would be typed into the field: the user ID unless a test passes something else,
 * such as a sharing code.
 */
async function share(target: ShareTarget, { userId }: Person, text = userId) {
  const { recipientPins } = await refresh(ana.phone)
  await giveAccess(ownerOf(ana.phone), target, await lookUpRecipient(ana.api, text), recipientPins)
}

/**
 * A refusal is passed on as a rejection, which the tests on refusals catch.
 */
const revoke = async (target: ShareTarget, ...people: People) =>
  takeAccess(ownerOf(ana.phone), target, people, await refresh(ana.phone))

/**
 * Keeps the order of the list, since the tests compare it exactly.
 */
const whoHasAccess = async (target: ShareTarget) => (await listAccess(ana.api, target)).map(({ userId }) => userId)

it('shares a vault by a code that was typed with little care, and takes it back with all that came since', async () => {
  const code = sharingCode(ben.phone.ownerPrivateIdentity)
  // Cuts the user ID off the end, puts only the rest in lower case and adds blanks around it, so
  // the ID itself keeps its spelling.
  await share(vault, ben, `  ${code.slice(0, -ben.userId.length).toLowerCase()}${ben.userId} `)
  await share(vault, cy)
  expect(await whoHasAccess(vault)).toEqual([ben.userId, cy.userId])

  // Added through another device of Ana's, so the phone learns of it only when revoke refreshes.
  // Cy's list further down shows that the new item came through the revocation.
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
  // The edit is made on another device after the target was taken, so the revocation starts from
  // an item that is out of date.
  await (await ana.unlock()).edit('Bank', 'New bank')

  await revoke(bank, ben.userId)
  expect(await whoHasAccess(bank)).toEqual([cy.userId])
  expect(await cy.phone.readItem(bank.item.record.id)).toBe('New bank')
})

it('names those who can open an item because they have its vault, also after the item was taken back', async () => {
  const bank = itemOf('Bank')
  await share(vault, ben)
  await share(bank, ben)
  await share(bank, cy)
  const cyHasIt = { userId: cy.userId, generation: 1 }
  expect(await listAccess(ana.api, bank)).toEqual([{ userId: ben.userId, generation: 1, hasVault: true }, cyHasIt])

  await revoke(bank, ben.userId)
  // Taking back the item doesn't touch the vault, so Ben can still read it there. His generation
  // becomes null, while Cy, who stays, moves from generation 1 to 2.
  expect(await ben.phone.read(ana.vaultId)).toContain('Bank')
  expect(await listAccess(ana.api, bank)).toEqual([
    { userId: ben.userId, generation: null, hasVault: true },
    { ...cyHasIt, generation: 2 },
  ])
})

it('can try again after the key was remembered and the share failed', async () => {
  // Fails for one call only, so the second share goes through to the server.
  vi.spyOn(ana.api, 'commitVaultShare').mockRejectedValueOnce(new Error('no connection'))
  await expect(share(vault, ben)).rejects.toThrow('no connection')
  await share(vault, ben)
  expect(await ben.phone.read(ana.vaultId)).toEqual(['Bank', 'Mail'])
})

// The texts are functions because the table is built when the file is loaded, before beforeEach
// has created Ana.
it.each<[string, () => string, string]>([
  ['an own user id', () => ana.userId, 'choose another Orvane Tavra user'],
  ['a stranger', () => 'nobody', 'recipient has no Orvane Tavra sharing identity'],
  ['half a code', () => 'ot1-ABCDE', 'sharing code is incomplete'],
])('says what is wrong with %s', async (_about, text, problem) => {
  await expect(lookUpRecipient(ana.api, text())).rejects.toThrow(problem)
})

/** Why Ana can't take her vault back from Ben. */
async function refusal(...leaving: People) {
  // Turns the rejection into a value. If the revocation went through by mistake, its result would
  // land here and the expected text would not match.
  const error = await revoke(vault, ...leaving).catch((reason) => reason)
  // Access is read after the refusal. Whether the person with the changed key is on this list
  // decides the advice: a member is to be given the vault again, a recipient of a single item just
  // that item.
  return whyNotRevoked(error, ana.userId, leaving, await whoHasAccess(vault))
}

it.each<[string, () => Promise<void>, string]>([
  ['member', () => share(vault, cy), 'Share with'],
  [
    'recipient of a single item, who must not get the vault for that',
    () => share(itemOf('Bank'), cy),
    'Share their item with',
  ],
])('asks to verify the new key of a %s before anybody can be shut out', async (_who, giveToCy, advice) => {
  await share(vault, ben)
  await giveToCy()
  // Publishes a new key for Cy directly in the store as revision 2, so it no longer matches the
  // one Ana has remembered from sharing.
  const { publicRecord } = await generateSharingIdentity(cy.userId)
  server.store.putSharingIdentity(cy.userId, { ...publicRecord, revision: 2 }, 1)
  expect(await refusal(ben.userId)).toEqual({
    text: `recipient key changed for ${cy.userId}: nothing was revoked. ${advice} ${cy.userId} again using their sharing code to verify their key, then revoke again.`,
  })
})

it("gives no advice to share with oneself when the person's own key has changed", () => {
  // The error names Ana herself, so the message has to come back alone, without advice and without
  // a list of people to revoke together.
  const error = Object.assign(new Error('your own sharing key changed: nothing was revoked'), { userId: ana.userId })
  expect(whyNotRevoked(error, ana.userId, [ben.userId], [])).toEqual({ text: error.message })
})

// Targets are functions too, since neither the vault nor the items exist when the table is built.
it.each<[string, () => ShareTarget]>([
  ['a vault', () => vault],
  ['an item', () => itemOf('Bank')],
])('offers to shut out of %s together whoever publishes keys that nobody can use', async (_what, targetOf) => {
  const target = targetOf()
  await share(target, ben)
  // Both get access while their keys are still good. Then the hpkePublicKey in their record is
  // swapped for Ben's while the other key fields stay, so the record no longer fits together.
  for (const member of [cy, dee]) {
    await share(target, member)
    const published = server.store.getSharingIdentity(member.userId)!
    const { hpkePublicKey } = server.store.getSharingIdentity(ben.userId)!
    server.store.putSharingIdentity(member.userId, { ...published, hpkePublicKey, revision: 2 }, 1)
  }
  // Shutting out Cy alone is refused because Dee, who would stay, has an unusable key as well. The
  // offer therefore has to name both.
  const error = await revoke(target, cy.userId).catch((reason) => reason)
  const { text, together } = whyNotRevoked(error, ana.userId, [cy.userId], [])
  expect(text).toContain(`you can revoke ${cy.userId} and ${dee.userId} together`)
  // Uses the offered list as it is, which proves that it is enough for the revocation to go
  // through. Ben's key is good, so he keeps his access.
  await revoke(target, ...together!)
  expect(await whoHasAccess(target)).toEqual([ben.userId])
})
