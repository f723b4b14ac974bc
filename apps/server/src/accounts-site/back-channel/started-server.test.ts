/*
 * Starts the whole program as a child process with a back channel configured, and watches it from
 * outside. The lines it prints must come in a fixed order, the back channel's before the sync
 * server's. Then three connections are left in different states, and SIGTERM must still end the
 * process with code 0.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { connect } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { connect as connectTls } from 'node:tls'
import { fileURLToPath } from 'node:url'
import { afterAll, expect, it, onTestFinished } from 'vitest'
import { backChannelSettings } from '../../../test/back-channel-settings.ts'
import { aCertificateAuthority } from '../../../test/certificates.ts'
import { freePort } from '../../../test/free-port.ts'
import { AccountService } from '../../accounts/account-service.ts'

const folder = mkdtempSync(join(tmpdir(), 'back-channel-'))
afterAll(() => rmSync(folder, { recursive: true }))

it('the server opens the back channel first, and ends cleanly with its connections open', async () => {
  await AccountService.ready()
  const authority = await aCertificateAuthority()
  const own = await authority.issue({ type: 'ip', value: '127.0.0.1' })
  const mirel = await authority.issue({ type: 'dns', value: 'mirel.example' })
  // Chosen beforehand, because the settings, the expected line and the connections all need it.
  // `PORT` can stay 0, as nothing here connects to the sync server.
  const port = await freePort()
  const env = {
    PORT: '0',
    ORVANE_TAVRA_DB: join(folder, 'vault.sqlite'),
    ORVANE_TAVRA_OPAQUE_SETUP: AccountService.createServerSetup(),
    ...backChannelSettings(folder, port, own),
  }
  const main = fileURLToPath(new URL('../../main.ts', import.meta.url))
  // Both of its outputs come in one, so that the lines keep their order.
  const program = spawn('sh', ['-c', 'exec "$0" "$1" 2>&1', process.execPath, main], { env })
  // Leaves no process behind when an expectation fails. Signals reach the server itself, since
  // `exec` puts it in the shell's place.
  onTestFinished(() => void program.kill('SIGKILL'))
  const lines = createInterface(program.stdout)[Symbol.asyncIterator]()
  expect((await lines.next()).value).toMatch(/^There was no vault yet/)
  expect((await lines.next()).value).toMatch(/^Orvane Tavra accounts: no mail provider set/)
  expect((await lines.next()).value).toBe(`Orvane Tavra back channel (mTLS) listening on https://127.0.0.1:${port}`)
  expect((await lines.next()).value).toMatch(/^Orvane Tavra sync server listening on http:/)

  // One connection never begins its handshake, one finishes it but sends nothing, and one stays
  // open after an answer. The empty error handlers are needed because a reset during the shutdown
  // would otherwise be thrown.
  const silent = connect(port, '127.0.0.1').on('error', () => {})
  const unused = connectTls({ host: '127.0.0.1', port, ...mirel }).on('error', () => {})
  const kept = connectTls({ host: '127.0.0.1', port, ...mirel }).on('error', () => {})
  await Promise.all([once(silent, 'connect'), once(unused, 'secureConnect'), once(kept, 'secureConnect')])
  // Without a JSON content type this earns a 400, which is enough to leave a connection that has
  // served a request.
  kept.write('POST /v1/introspect HTTP/1.1\r\nhost: a\r\ncontent-length: 0\r\n\r\n')
  expect(String(await once(kept, 'data'))).toMatch(/^HTTP\/1.1 400 /)

  program.kill('SIGTERM')
  // Exit code and signal: a process that the signal had killed outright would give [null,
  // 'SIGTERM'].
  expect(await once(program, 'exit')).toEqual([0, null])
})
