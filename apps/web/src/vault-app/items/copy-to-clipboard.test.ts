/*
 * Copies from items in an open vault to a fake clipboard, which is a plain variable that the tests
 * can read. All tests share one server, but each starts with its own vault and with a foreign text
 * on the clipboard.
 */
import type { DecryptedItem } from '@orvane-tavra/web-core'
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { startTestServer, type TestServer } from '../../../../server/test/test-server.ts'
import { type App, update } from '../app.ts'
import { lockVault } from '../lock-vault.ts'
import { anOpenVault } from '../test/an-open-vault.ts'
import { copyItem } from './copy-to-clipboard.ts'

let server: TestServer
let app: App
let clipboard: string

beforeAll(async () => {
  server = await startTestServer()
})
afterAll(async () => {
  vi.unstubAllGlobals()
  await server.stop()
})
beforeEach(async () => {
  ;({ app } = await anOpenVault(server))
  update(app, { place: { view: 'unlocked' } })
  // Differs from the copied password and from an empty text, so both an unwanted copy and an
  // unwanted wipe would be noticed.
  clipboard = 'a text of another app'
  vi.stubGlobal('navigator', {
    clipboard: {
      async writeText(text: string) {
        clipboard = text
      },
    },
  })
})

const anItem = (payload: object) => ({ payload }) as DecryptedItem

it('wipes a copied password when the vault locks', async () => {
  await copyItem(app, anItem({ password: 'tidal-Lantern-7741' }))
  expect(clipboard).toBe('tidal-Lantern-7741')
  lockVault(app, { user: true })
  // The wipe may finish after lockVault has returned, so the clipboard is polled.
  await expect.poll(() => clipboard).toBe('')
})

it('leaves the clipboard alone when an item has nothing to copy', async () => {
  // An empty password counts as nothing to copy, and copyItem never falls back on the title.
  await copyItem(app, anItem({ title: 'Bank', password: '' }))
  expect(clipboard).toBe('a text of another app')
  expect(app.state.get().open.toast).toBe('There is nothing to copy in this item.')
})
