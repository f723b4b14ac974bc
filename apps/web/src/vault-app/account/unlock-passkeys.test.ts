/*
 * These tests run against a real test server and check that removing a passkey never overwrites
 * what another device has stored meanwhile. The key bundle is written twice past the app, so the
 * app still holds revision 1 when the server has revision 2. The first removal must fail and bring
 * in the newer list, and the second must then succeed from that list.
 */
import { DEFAULT_KDF } from '@orvane-tavra/web-core'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { startTestServer, type TestServer } from '../../../../server/test/test-server.ts'
import { refreshVault } from '../sync/refresh-vault.ts'
import { anOpenVault } from '../test/an-open-vault.ts'
import { removeUnlockPasskey } from './unlock-passkeys.ts'

let server: TestServer
beforeAll(async () => {
  server = await startTestServer()
})
afterAll(() => server.stop())

const idOf = (label: string) => label.replaceAll(' ', '_')

it('shows the passkeys as they are when another device has changed them first, and goes on from there', async () => {
  const { app, vault } = await anOpenVault(server)
  const shown = () => app.state.get().remote.keyBundle?.passkeys?.map(({ label }) => label)
  // The server refuses the weak key derivation of test vaults. This test needs no password, so any other will do.
  let keyBundle = { ...vault.keyBundle, kdf: DEFAULT_KDF }
  // Each round builds on the bundle from the round before, so all three passkeys end up in one
  // bundle.
  for (const label of ['Passkey on phone', 'Passkey on laptop', 'Passkey on tablet']) {
    const passkey = { credentialId: idOf(label), prfOutput: new Uint8Array(32), prfSalt: new Uint8Array(32), label }
    keyBundle = await vault.session.addPasskeyUnlock(keyBundle, passkey)
  }
  await app.api.putKeyBundle({ ...keyBundle, revision: 1 })
  await refreshVault(app)
  // This plays the other device: it drops the phone's passkey and isn't followed by a refresh.
  await app.api.putKeyBundle({ ...keyBundle, revision: 2, passkeys: keyBundle.passkeys!.slice(1) }, 1)

  await expect(removeUnlockPasskey(app, idOf('Passkey on tablet'))).rejects.toThrow('have changed meanwhile')
  expect(shown()).toEqual(['Passkey on laptop', 'Passkey on tablet'])
  await removeUnlockPasskey(app, idOf('Passkey on tablet'))
  expect(shown()).toEqual(['Passkey on laptop'])
})
