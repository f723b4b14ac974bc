/*
 * Runs the revocation of single items against a test server and judges it by what the recipients'
 * devices can still read. One server lasts for all tests, while `aCircle` is called again before
 * each of them.
 */
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest'
import { startTestServer, type TestServer } from '../../../../apps/server/test/test-server.ts'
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

beforeEach(async () => {
  ;({ ana, ben, cy, dee } = await aCircle(server))
})

it('shuts one recipient out of an item, while another device of the owner stays unlocked', async () => {
  const { itemId } = await ana.phone.shareItem('Bank', ben)
  await ana.phone.shareItem('Bank', cy)
  const tablet = await ana.unlock()
  expect(await ben.phone.readItem(itemId)).toBe('Bank')

  // Both shares are at generation 1, so the highest plus one gives 2. Ben's share is renewed along
  // with Cy's, but as a revoked one, and the answer keeps the order in which they were shared.
  const { generation, shares } = await ana.phone.revokeItem('Bank', ben)
  expect(generation).toBe(2)
  expect(shares.map(({ status }) => status)).toEqual(['revoked', 'active'])
  await expect(ben.phone.readItem(itemId)).rejects.toThrow('forbidden')
  expect(await cy.phone.readItem(itemId)).toBe('Bank')

  // The tablet must first learn of the item's new key. Its edit then reaches Cy without sharing
  // again.
  await tablet.refresh()
  await tablet.edit('Bank', 'Bank 2')
  await tablet.add('Late')
  expect(await cy.phone.readItem(itemId)).toBe('Bank 2')
  expect((await ana.unlock()).titles()).toEqual(['Bank 2', 'Late', 'Mail'])

  await tablet.refresh()
  await tablet.revokeItem('Bank 2', cy)
  await expect(cy.phone.readItem(itemId)).rejects.toThrow('forbidden')
  await expect(tablet.revokeItem('Bank 2', dee)).rejects.toThrow('recipient is not an active item share')
})

it('takes back an item that is as large as an item can be', async () => {
  // Another 100 characters make the request too large. The revocation sends this item together
  // with two renewed shares, so it needs more room than the request that added it.
  const large = 'x'.repeat(749_600)
  await expect(ana.phone.add(`${large}${'x'.repeat(100)}`)).rejects.toThrow('request body too large')
  await ana.phone.add(large)
  await ana.phone.refresh()

  const { itemId } = await ana.phone.shareItem(large, ben)
  await ana.phone.shareItem(large, cy)
  await ana.phone.revokeItem(large, ben)
  await expect(ben.phone.readItem(itemId)).rejects.toThrow('forbidden')
  expect(await cy.phone.readItem(itemId)).toBe(large)
})

it('returns a deleted item without a payload', async () => {
  const { itemId } = await ana.phone.shareItem('Bank', ben)
  await ana.phone.delete('Bank')
  // The share outlives the item, so Ben gets an empty answer here and not the refusal that follows
  // a revocation.
  expect(await ben.phone.readItem(itemId)).toBeUndefined()
})
