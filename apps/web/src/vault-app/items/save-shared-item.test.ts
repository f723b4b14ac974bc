/*
 * Runs two apps of one person against a real test server, with a phone that shares an item in
 * between. The second app then saves an edit, and the test checks both its messages and that the
 * other person can still read the item.
 */
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { aCircle } from '../../../../../packages/web-core/src/sharing-workflow/test/a-person.ts'
import { startTestServer, type TestServer } from '../../../../server/test/test-server.ts'
import { anAppThatShares } from '../sharing/test/an-app-that-shares.ts'
import { refreshVault } from '../sync/refresh-vault.ts'
import { saveVaultItem } from './save-vault-item.ts'

let server: TestServer
beforeAll(async () => {
  server = await startTestServer()
})
afterAll(async () => {
  vi.unstubAllGlobals()
  await server.stop()
})

/** Two tabs of one browser share its storage. */
beforeEach(() => {
  // One map serves both apps within a test, and a new one for each test keeps stored values from
  // leaking into the next.
  const kept = new Map<string, string>()
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, text: string) => kept.set(key, text),
    removeItem: (key: string) => kept.delete(key),
  })
})

it('saves an item that the phone has just shared, and warns of nothing, since the others can still open it', async () => {
  const { ana, ben } = await aCircle(server)
  const [first, second] = [await anAppThatShares(await ana.unlock()), await anAppThatShares(await ana.unlock())]
  await ana.phone.shareItem('Bank', ben)
  await refreshVault(first)
  // The item is read from the second app, while the refresh above was the first one's. The empty
  // notice expected below means that the save didn't ask the person to share again.
  const bank = second.state.get().open.items.find(({ payload }) => payload.title === 'Bank')!
  await saveVaultItem(second, { ...bank.payload, username: 'ana' }, bank)
  expect(second.state.get().open).toMatchObject({ notice: '', toast: 'Saved' })
  expect(await ben.phone.readItem(bank.record.id)).toBe('Bank')
})
