/*
 * Starts the server program as a child process and talks to it only over the network. The test
 * plays an owner, through the web-core clients over plain HTTP, and a relay, over HTTPS with a
 * client certificate. It reads the program's first two lines of output in order, since the second
 * holds the address that the owner's clients need. A route that the owner creates must be known to
 * the relay's endpoint, and a long wait begun before SIGTERM must be answered before the process
 * exits.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { request } from 'node:https'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { text } from 'node:stream/consumers'
import { fileURLToPath } from 'node:url'
import { AccountClient } from '@orvane-tavra/web-core/accounts'
import { OrvaneTavraApi } from '@orvane-tavra/web-core/api'
import { afterAll, expect, it, onTestFinished } from 'vitest'
import { aCertificateAuthority } from '../../test/certificates.ts'
import { freePort } from '../../test/free-port.ts'
import { AccountService } from '../accounts/account-service.ts'
import { sha256Hex } from '../lib/tokens.ts'

const folder = mkdtempSync(join(tmpdir(), 'relay-'))
afterAll(() => rmSync(folder, { recursive: true }))

function file(name: string, content: string) {
  writeFileSync(join(folder, name), content)
  return join(folder, name)
}

it('the server tells the relay of a new route, and answers who waits for a stop before it ends', async () => {
  // Loads the OPAQUE library in this process too, because createServerSetup is called here and its
  // result is handed to the child.
  await AccountService.ready()
  const authority = await aCertificateAuthority()
  const own = await authority.issue({ type: 'ip', value: '127.0.0.1' })
  const relay = await authority.issue({ type: 'dns', value: 'relay.example' })
  const port = await freePort()
  // This is the child's whole environment: spawn doesn't merge in the variables of the test
  // runner, so its NODE_ENV doesn't reach the server.
  const env = {
    PORT: '0',
    ORVANE_TAVRA_DB: join(folder, 'vault.sqlite'),
    ORVANE_TAVRA_OPAQUE_SETUP: AccountService.createServerSetup(),
    TAVRA_CLOUD_TICKETS: '1',
    ORVANE_TAVRA_RELAY_VERIFY_LISTEN: `127.0.0.1:${port}`,
    ORVANE_TAVRA_RELAY_VERIFY_TLS_CERT_FILE: file('cert', own.cert),
    ORVANE_TAVRA_RELAY_VERIFY_TLS_KEY_FILE: file('key', own.key),
    ORVANE_TAVRA_RELAY_VERIFY_CA_FILE: file('ca', own.ca),
    ORVANE_TAVRA_RELAY_VERIFY_IDENTITY: 'DNS:relay.example',
  }
  const main = fileURLToPath(new URL('../main.ts', import.meta.url))
  const program = spawn(process.execPath, [main], { env, stdio: ['ignore', 'pipe', 'ignore'] })
  // Also runs when an expectation fails halfway, so that no server outlives the test.
  onTestFinished(() => void program.kill('SIGKILL'))
  const lines = createInterface(program.stdout)[Symbol.asyncIterator]()
  expect((await lines.next()).value).toBe(`Orvane Tavra relay verify (mTLS) listening on https://127.0.0.1:${port}`)
  const baseUrl = String((await lines.next()).value).replace(/^.*(http:\S+).*$/, '$1')

  const accounts = new AccountClient({ baseUrl })
  const ada = { email: 'ada@example.org', password: 'a long vault password' }
  await accounts.startSignup(ada.email)
  const code = await accounts.devCode(ada.email)
  const { accountId: userId, sessionToken: token } = await accounts.finishSignup({ ...ada, code: code! })
  const api = new OrvaneTavraApi({ baseUrl, token, userId })
  // The token is split off because the relay's answer is expected to hold the rest of the route
  // without it.
  const { token: routeToken, ...route } = await api.createRelayRoute({ expiresAt: Date.now() + 60_000 })

  const asked = request({ host: '127.0.0.1', port, path: '/internal/relay/verify', method: 'POST', ...relay })
  asked.setHeader('content-type', 'application/json')
  asked.end(JSON.stringify({ version: 1, tokenHash: sha256Hex(routeToken) }))
  const [response] = await once(asked, 'response')
  expect(JSON.parse(await text(response))).toEqual({ ...route, valid: true })

  const waiting = api.getStopEpoch({ wait: 25 })
  // Sent later and answered, so the first has arrived too.
  expect(await api.getStopEpoch()).toEqual({ version: 1, epoch: 0 })
  const stoppedAt = Date.now()
  program.kill('SIGTERM')
  expect(await waiting).toEqual({ version: 1, epoch: 0 })
  // Code 0 without a signal means that the program ended by itself and wasn't cut off by SIGTERM.
  expect(await once(program, 'exit')).toEqual([0, null])
  // The bound lies below the 25 seconds of the wait, so the answer must have come from the
  // shutdown and not from the wait running out.
  expect(Date.now() - stoppedAt).toBeLessThan(20_000)
})
