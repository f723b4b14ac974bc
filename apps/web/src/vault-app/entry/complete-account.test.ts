/*
 * Lets two devices of one account run `completeAccount` at once against a real test server. Each
 * device has its own app and session but the same user, token and key bundle, so they meet only on
 * the server.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import { rawKeyAdapter } from '../../../../../packages/web-core/src/vault/raw-key-adapter.ts'
import { onAnotherDevice } from '../../../../../packages/web-core/test/a-vault.ts'
import { anAccount } from '../../../../../packages/web-core/test/an-account.ts'
import { startTestServer } from '../../../../server/test/test-server.ts'
import { createApp } from '../app.ts'
import { stepsOf } from '../steps.ts'
import { refreshVault } from '../sync/refresh-vault.ts'
import { completeAccount } from './complete-account.ts'

let server: Awaited<ReturnType<typeof startTestServer>>
beforeAll(async () => {
  server = await startTestServer()
})
afterAll(() => server.stop())

it('gives two devices that open a new account at the same moment one sharing identity', async () => {
  const { api, ...home } = await anAccount(server)
  async function aDevice() {
    const app = createApp({ baseUrl: server.url, desktop: null, reload: () => {} })
    Object.assign(app.api, { userId: api.userId, token: api.token })
    const { session } = await onAnotherDevice(home, rawKeyAdapter)
    app.unlocked = { session, keyBundle: home.keyBundle }
    // Fills the open items that `completeAccount` searches for an identity.
    await refreshVault(app)
    return { app, session }
  }
  // Both devices are ready before either begins, so neither starts out with an identity that the
  // other has made.
  const devices = [await aDevice(), await aDevice()]
  await Promise.all(devices.map(({ app, session }) => completeAccount(app, stepsOf(app), session)))

  const published = await api.getSharingIdentity()
  const keyIds = devices.map(({ app }) => app.state.get().open.sharingIdentity?.keyId)
  // Comparing with the published key matters: a device that lost the race must have taken over the
  // winner's identity and not kept its own.
  expect(keyIds).toEqual([published?.keyId, published?.keyId])
})
