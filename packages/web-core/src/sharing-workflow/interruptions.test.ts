/** A lock stops every operation under way, and no key stays in memory after the operation that used it. */
import { afterAll, afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { startTestServer, type TestServer } from '../../../../apps/server/test/test-server.ts'
import { shareItemWithRecipient, shareVaultWithRecipient } from './index.ts'
import { aCircle, type Device, type Person } from './test/a-person.ts'

let server: TestServer
let ana: Person
let ben: Person
let cy: Person
let confirmed: Awaited<ReturnType<Device['confirm']>>

beforeAll(async () => {
  server = await startTestServer()
})
afterAll(() => server.stop())

/** Ana shares her vault and an item with Ben and Cy. With Cy she shares another item, and then deletes it. */
beforeEach(async () => {
  ;({ ana, ben, cy } = await aCircle(server))
  for (const friend of [ben, cy]) {
    await ana.phone.share(friend)
    await ana.phone.shareItem('Bank', friend)
  }
  await ana.phone.shareItem('Mail', cy)
  await ana.phone.delete('Mail')
  confirmed = await ana.phone.confirm(cy)
})
afterEach(() => {
  vi.restoreAllMocks()
})

/**
 * Reads the test server's store directly, so the result doesn't depend on a device that is still
 * unlocked. It joins Ana's own changes, the item shares that reach Ben and Cy, and the memberships
 * of her vault, so that a partial write to one of them shows up as a difference.
 */
function everythingStored() {
  const { store } = server
  const { changes } = store.sync(ana.userId)
  const itemShares = [ben, cy].map(({ userId }) => store.listIncomingItemShares(userId))
  return { changes, itemShares, memberships: store.listVaultMemberships(ana.userId, ana.vaultId) }
}

it.each<[string, (device: Device) => Promise<unknown>]>([
  ['sharing a vault', (device) => shareVaultWithRecipient({ ...device, ...confirmed })],
  [
    'sharing an item',
    (device) => shareItemWithRecipient({ ...device, ...confirmed, itemRecord: device.record('Bank') }),
  ],
  ['taking a vault back', (device) => device.revoke(ben)],
  ['taking an item back', (device) => device.revokeItem('Bank', ben)],
])('%s stores nothing when the vault is locked while a key is being sealed', async (_operation, operate) => {
  const before = everythingStored()
  const sign = crypto.subtle.sign.bind(crypto.subtle)
  // Sealing a key signs its envelope, so the first signature is a moment when the operation is
  // already working with a key. The real signature still succeeds after the lock. The rejection
  // therefore has to come from a look at the session after sealing, before anything is sent.
  vi.spyOn(crypto.subtle, 'sign').mockImplementationOnce((...input) => {
    ana.phone.session.lock()
    return sign(...input)
  })
  await expect(operate(ana.phone)).rejects.toThrow('vault is locked')
  expect(everythingStored()).toEqual(before)
})

it('returns what was stored when the vault is locked before the server answers', async () => {
  const commit = ana.api.commitVaultRotation.bind(ana.api)
  // The real commit runs first, so the revocation is already stored when the session locks. An
  // error at this point would report a failure for something that did happen. The shares were made
  // at generation 1, hence 2 for the new key.
  vi.spyOn(ana.api, 'commitVaultRotation').mockImplementationOnce(async (...plan) => {
    const answer = await commit(...plan)
    ana.phone.session.lock()
    return answer
  })
  expect(await ana.phone.revoke(ben)).toMatchObject({ generation: 2 })
  expect((await ana.unlock()).titles()).toEqual(['Bank'])
})

it('keeps the newest key when another device replaces the key again before the server answers', async () => {
  const tablet = await ana.unlock()
  const commit = ana.api.commitVaultRotation.bind(ana.api)
  // The tablet's key is newer than the one the phone is still waiting to take over, and the
  // refresh hands it to the phone first. If the phone then went back to its own key, "Late" would
  // be sealed with an outdated one. The mock covers one call, so later commits go through as
  // usual.
  vi.spyOn(ana.api, 'commitVaultRotation').mockImplementationOnce(async (...plan) => {
    const answer = await commit(...plan)
    await tablet.revoke(cy)
    await ana.phone.refresh()
    return answer
  })
  await ana.phone.revoke(ben)
  await ana.phone.add('Late')
  await ana.phone.refresh()
  expect(ana.phone.titles()).toEqual(['Bank', 'Late'])
})

it('goes on when the server stored a revocation but its answer was lost', async () => {
  const commit = ana.api.commitVaultRotation.bind(ana.api)
  // The store has the new key while the phone sees only an error. "Late" must still be readable to
  // Cy, who keeps access, and the next revocation must build on what the server has.
  vi.spyOn(ana.api, 'commitVaultRotation').mockImplementationOnce(async (...plan) => {
    await commit(...plan)
    throw new TypeError('network error')
  })
  await expect(ana.phone.revoke(ben)).rejects.toThrow('network error')
  await ana.phone.add('Late')
  await ana.phone.refresh()
  expect(ana.phone.titles()).toEqual(['Bank', 'Late'])
  expect(await cy.phone.read(ana.vaultId)).toEqual(['Bank', 'Late'])
  await ana.phone.revoke(cy)
  expect((await ana.unlock()).titles()).toEqual(['Bank', 'Late'])
})

it('zero-fills a new Vault Key, whether the server stores the revocation or not', async () => {
  const rotate = vi.spyOn(ana.phone.session, 'rotateVaultKey')
  vi.spyOn(ana.api, 'commitVaultRotation').mockRejectedValueOnce(new TypeError('network error'))
  await expect(ana.phone.revoke(ben)).rejects.toThrow('network error')
  await ana.phone.revoke(ben)
  // The spy keeps a reference to the returned array, not a copy, so it shows the bytes as they are
  // after the operation. The first key belongs to the failed commit, the second to the stored one.
  const keys = rotate.mock.settledResults.map(({ value }) => value.vaultKey)
  expect(keys).toEqual([new Uint8Array(32), new Uint8Array(32)])
})

it('zero-fills the key of a shared vault, whether the session takes it or not', async () => {
  const add = vi.spyOn(ben.phone.session, 'addVaultKey').mockRejectedValueOnce(new Error('cancelled'))
  await expect(ben.phone.read(ana.vaultId)).rejects.toThrow('cancelled')
  expect(await ben.phone.read(ana.vaultId)).toEqual(['Bank'])
  // Recorded arguments are references as well, so zeros here mean that the caller wiped the key
  // after the session had refused or taken it.
  expect(add.mock.calls.map(([, key]) => key)).toEqual([new Uint8Array(32), new Uint8Array(32)])
})
