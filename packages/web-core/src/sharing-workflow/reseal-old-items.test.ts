/** What a device saves after another one has given the vault a new key. */
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { startTestServer, type TestServer } from '../../../../apps/server/test/test-server.ts'
import { wasmAdapter } from '../core-module-adapter.ts'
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
  tablet = await ana.unlock()
  laptop = await ana.unlock(wasmAdapter)
  await ana.phone.revoke(circle.ben)
})

async function addAndShare(title: string) {
  return shareItemWithRecipient({ ...tablet, ...confirmed, itemRecord: await tablet.add(title) })
}

it('needs no password to seal an item again that is shared with nobody', async () => {
  await tablet.add('Late')
  const askPassword = vi.fn()
  laptop.session.setReunlockHandler(askPassword)
  await laptop.refresh()
  expect(askPassword).not.toHaveBeenCalled()
  expect(await cy.phone.read(ana.vaultId)).toEqual(['Bank', 'Late', 'Mail'])
})

it('shows everything, and asks only once, when the person gives no password', async () => {
  const { itemId } = await addAndShare('Late')
  await addAndShare('Later')
  const askPassword = vi.fn()
  laptop.session.setReunlockHandler(askPassword)
  await laptop.refresh()
  expect(askPassword).toHaveBeenCalledTimes(1)
  expect(laptop.titles()).toEqual(['Bank', 'Late', 'Later', 'Mail'])
  expect(await dee.phone.readItem(itemId)).toBe('Late')
})

it('shows everything when a recipient has published keys that nobody can seal to', async () => {
  await addAndShare('Late')
  await tablet.add('Later')
  const identity = server.store.getSharingIdentity(dee.userId)!
  await dee.api.putSharingIdentity({ ...identity, hpkePublicKey: 'AAAA', revision: 2 }, 1)
  await ana.phone.refresh()
  expect(ana.phone.titles()).toEqual(['Bank', 'Late', 'Later', 'Mail'])
  expect(await cy.phone.read(ana.vaultId)).toEqual(['Bank', 'Later', 'Mail'])
})

it('shows everything when another device shares an item at the same moment', async () => {
  const late = await tablet.add('Late')
  const list = ana.api.listItemShares.bind(ana.api)
  vi.spyOn(ana.api, 'listItemShares').mockImplementationOnce(async (itemId) => {
    const shares = await list(itemId)
    await shareItemWithRecipient({ ...tablet, ...confirmed, itemRecord: late })
    return shares
  })
  await ana.phone.refresh()
  expect(ana.phone.titles()).toEqual(['Bank', 'Late', 'Mail'])
  await ana.phone.refresh()
  expect(await dee.phone.readItem(late.id)).toBe('Late')
})
