/** What a device saves after another one has given the vault a new key. */
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { startTestServer, type TestServer } from '../../../../apps/server/test/test-server.ts'
import { wasmAdapter } from '../vault/core-module-adapter.ts'
import { shareItemWithRecipient } from './index.ts'
import { aCircle, type Device, type Person } from './test/a-person.ts'

let server: TestServer
let ana: Person
let cy: Person
let dee: Person
let tablet: Device
let laptop: Device
let confirmed: Awaited<ReturnType<Device['confirm']>>

beforeAll(async () => {
  server = await startTestServer()
})
afterAll(() => server.stop())

/** Ana takes her vault back from Ben. Her tablet hasn't heard of that yet, and her laptop holds its keys as handles. */
beforeEach(async () => {
  const circle = await aCircle(server)
  ;({ ana, cy, dee } = circle)
  await ana.phone.share(circle.ben)
  await ana.phone.share(cy)
  confirmed = await ana.phone.confirm(dee)
  // Both devices unlock before the revocation, so they start with the old Vault Key. What the
  // tablet saves before its next refresh is therefore sealed under a key that has been replaced.
  tablet = await ana.unlock()
  laptop = await ana.unlock(wasmAdapter)
  await ana.phone.revoke(circle.ben)
})

it('needs no password to seal an item again that is shared with nobody', async () => {
  await tablet.add('Late')
  const askPassword = vi.fn()
  laptop.session.setReunlockHandler(askPassword)
  await laptop.refresh()
  expect(askPassword).not.toHaveBeenCalled()
  expect(await cy.phone.read(ana.vaultId)).toEqual(['Bank', 'Late', 'Mail'])
})

it('leaves a shared item to its recipients until the owner shares it again, and seals the others', async () => {
  // Dee's active share makes `resealUnlessShared` return 'Late' unchanged, so Cy can't read it
  // yet. 'Later' has no shares and gets the new key in the same refresh.
  const { itemId } = await tablet.addAndShareUnderOldKey('Late', confirmed)
  await tablet.add('Later')
  await laptop.refresh()
  expect(laptop.titles()).toEqual(['Bank', 'Late', 'Later', 'Mail'])
  expect(await cy.phone.read(ana.vaultId)).toEqual(['Bank', 'Later', 'Mail'])
  expect(await dee.phone.readItem(itemId)).toBe('Late')

  await shareItemWithRecipient({ ...laptop, ...confirmed, itemRecord: laptop.record('Late') })
  expect(await cy.phone.read(ana.vaultId)).toEqual(['Bank', 'Late', 'Later', 'Mail'])
  expect(await dee.phone.readItem(itemId)).toBe('Late')
})

it('gives no key to somebody whose share has ended, when the server shows that share again', async () => {
  const share = await tablet.addAndShareUnderOldKey('Late', confirmed)
  await ana.api.putItemShare(
    share.itemId,
    dee.userId,
    { ...share, revision: 2, status: 'revoked', envelope: null },
    share.revision,
  )
  // Replays the share as it was before it ended, so it looks active again although the server has
  // stored revision 2 as revoked.
  vi.spyOn(ana.api, 'listItemShares').mockResolvedValue([share])
  const commit = vi.spyOn(ana.api, 'commitItemShareRotation')
  await ana.phone.refresh()
  expect(ana.phone.titles()).toEqual(['Bank', 'Late', 'Mail'])
  // The spy lets real calls through. An empty list means that no commit carried a share, whether
  // or not there was a commit.
  expect(commit.mock.calls.flatMap(([, plan]) => plan.shares)).toEqual([])
})

it('shows everything when another device shares an item at the same moment', async () => {
  const late = await tablet.add('Late')
  // Binds the real method before the spy replaces it, or the mock would call itself.
  const list = ana.api.listItemShares.bind(ana.api)
  vi.spyOn(ana.api, 'listItemShares').mockImplementationOnce(async (itemId) => {
    const shares = await list(itemId)
    // The share lands after the list was read and before the commit, so the phone still believes
    // that nobody has the item.
    await shareItemWithRecipient({ ...tablet, ...confirmed, itemRecord: late })
    return shares
  })
  await ana.phone.refresh()
  expect(ana.phone.titles()).toEqual(['Bank', 'Late', 'Mail'])
  // The mock answered only once, so this refresh reads the real list of shares.
  await ana.phone.refresh()
  expect(await dee.phone.readItem(late.id)).toBe('Late')
})
