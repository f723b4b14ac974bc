/*
 * Checks the backup advice for several settings, then starts a whole vault server inside the
 * test's own process, with real ports and a temporary folder. The process's signal and exit
 * functions are mocked, so the test can stop the server as a signal would and stay alive itself.
 */
import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import { connect } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { AccountService } from '@orvane-tavra/server'
import { expect, it, onTestFinished, vi } from 'vitest'
import { backChannelSettings } from '../../server/test/back-channel-settings.ts'
import { aCertificateAuthority } from '../../server/test/certificates.ts'
import { freePort } from '../../server/test/free-port.ts'
import { startWithOwnVault, whatToBackUp } from './own-vault.ts'

const IN_SETTINGS = 'with the secrets in the settings'

it.each([
  ['secrets that were made up', {}, 'Its data is the folder /srv/vault.'],
  [
    'a secret of the operator',
    { ORVANE_TAVRA_OPAQUE_SETUP: 'setup' },
    `Its data is the folder /srv/vault, ${IN_SETTINGS} ORVANE_TAVRA_OPAQUE_SETUP.`,
  ],
  [
    'both secrets',
    { ORVANE_TAVRA_OPAQUE_SETUP: 'setup', ORVANE_TAVRA_2FA_KEY: 'key' },
    `Its data is the folder /srv/vault, ${IN_SETTINGS} ORVANE_TAVRA_OPAQUE_SETUP and ORVANE_TAVRA_2FA_KEY.`,
  ],
])('says what to back up: %s', (_about, env, sentence) => {
  // The folder comes from the path of the database file. The result is an array, so `toContain`
  // wants one element that equals the whole sentence.
  expect(whatToBackUp({ ORVANE_TAVRA_DB: '/srv/vault/vault.sqlite', ...env })).toContain(sentence)
})

async function isOpen(port: number) {
  const socket = connect(port, '127.0.0.1')
  // `once` rejects on an 'error' event, so a refused connection gives false. `destroy` returns the
  // socket, which turns into true.
  return once(socket, 'connect').then(
    () => Boolean(socket.destroy()),
    () => false,
  )
}

it('lets other applications in only once the web app is ready', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'own-vault-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const identity = await (await aCertificateAuthority()).issue({ type: 'ip', value: '127.0.0.1' })
  await AccountService.ready()
  const [port, peerPort] = [await freePort(), await freePort()]
  const env = {
    PORT: String(port),
    ORVANE_TAVRA_DB: join(folder, 'vault.sqlite'),
    ORVANE_TAVRA_OPAQUE_SETUP: AccountService.createServerSetup(),
    ORVANE_TAVRA_2FA_KEY: randomBytes(32).toString('base64'),
    ...backChannelSettings(folder, peerPort, identity),
  }
  vi.spyOn(console, 'log').mockImplementation(() => {})
  // Records the handlers instead of installing them. The one for SIGTERM is called by hand below.
  const signals = vi.spyOn(process, 'once').mockReturnThis()
  const exit = vi.spyOn(process, 'exit').mockReturnValue(undefined as never)

  let isOpenWhileBuilding: boolean | undefined
  await startWithOwnVault(env, async (vault) => {
    // `serve` runs before `letPeersIn`, so the peer port must still be closed at this moment.
    isOpenWhileBuilding = await isOpen(peerPort)
    return createServer(vault)
  })
  expect([isOpenWhileBuilding, await isOpen(peerPort), await isOpen(port)]).toEqual([false, true, true])

  const [, stop] = signals.mock.calls.find(([signal]) => signal === 'SIGTERM')!
  stop()
  // Stopping goes on after `stop` has returned, hence the poll. The mocks must last until then,
  // since a real exit would end the test run.
  await expect.poll(() => exit).toHaveBeenCalledWith(0)
  vi.restoreAllMocks()
})
