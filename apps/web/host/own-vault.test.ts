import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import { connect } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { AccountService, DATA_FOLDER } from '@orvane-tavra/server'
import { expect, it, onTestFinished, vi } from 'vitest'
import { backChannelSettings } from '../../server/test/back-channel-settings.ts'
import { aCertificateAuthority } from '../../server/test/certificates.ts'
import { freePort } from '../../server/test/free-port.ts'
import { startWithOwnVault, whatToBackUp } from './own-vault.ts'

const SECRETS = { ORVANE_TAVRA_OPAQUE_SETUP: 'setup', ORVANE_TAVRA_2FA_KEY: 'key' }
const elsewhere = { ORVANE_TAVRA_DB: '/srv/vault.sqlite' }
const withSecrets = [
  'Its data lies in /srv/vault.sqlite',
  `The secrets that signing in needs lie in ${DATA_FOLDER}. Back them up with the database.`,
]

it.each([
  ['the database where it is by default', {}, [`Its data lies in ${join(DATA_FOLDER, 'orvane-tavra.sqlite')}`]],
  ['another database, with secrets made up', elsewhere, withSecrets],
  ['another database, with one of the secrets made up', { ...elsewhere, ORVANE_TAVRA_2FA_KEY: 'key' }, withSecrets],
  ['another database and the secrets set', { ...elsewhere, ...SECRETS }, withSecrets.slice(0, 1)],
  ['production, where no secret is made up', { ...elsewhere, NODE_ENV: 'production' }, withSecrets.slice(0, 1)],
  ['the development token', { ...elsewhere, ORVANE_TAVRA_AUTH: 'dev-token' }, withSecrets.slice(0, 1)],
])('says what to back up: %s', (_about, env, lines) => {
  expect(whatToBackUp(env)).toEqual(lines)
})

async function isOpen(port: number) {
  const socket = connect(port, '127.0.0.1')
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
  const signals = vi.spyOn(process, 'once').mockReturnThis()
  const exit = vi.spyOn(process, 'exit').mockReturnValue(undefined as never)

  let isOpenWhileBuilding: boolean | undefined
  await startWithOwnVault(env, async (vault) => {
    isOpenWhileBuilding = await isOpen(peerPort)
    return createServer(vault)
  })
  expect([isOpenWhileBuilding, await isOpen(peerPort), await isOpen(port)]).toEqual([false, true, true])

  const [, stop] = signals.mock.calls.find(([signal]) => signal === 'SIGTERM')!
  stop()
  await expect.poll(() => exit).toHaveBeenCalledWith(0)
  vi.restoreAllMocks()
})
