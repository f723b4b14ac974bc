/*
 * Runs the server as a child process and checks it from outside: what it stores outlasts a
 * restart, a signal lets it finish an open request, a second signal ends it at once, and a bad
 * setting is named. `startServer` waits for the first output and reads the port from it, and the
 * tests then connect to that port. The servers share one database in a temporary folder.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { connect } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { fileURLToPath } from 'node:url'
import { afterAll, expect, it } from 'vitest'
import { aKeyBundle } from './store/test/records.ts'

const folder = mkdtempSync(join(tmpdir(), 'vault-'))
afterAll(() => rmSync(folder, { recursive: true }))

const settings = {
  NODE_ENV: 'development',
  ORVANE_TAVRA_AUTH: 'dev-token',
  ORVANE_TAVRA_API_TOKEN: 'secret',
  ORVANE_TAVRA_DB: join(folder, 'vault.sqlite'),
  PORT: '0',
}

const main = fileURLToPath(new URL('./main.ts', import.meta.url))
const starter = fileURLToPath(new URL('../../../scripts/run.js', import.meta.url))

function startMain(env: Record<string, string>) {
  return spawn(process.execPath, [main], { env, stdio: ['ignore', 'pipe', 'pipe'] })
}

async function startServer(child = startMain(settings)) {
  const [line] = await once(child.stdout, 'data')
  const port = Number(
    /^Orvane Tavra sync server listening on http:\/\/127.0.0.1:(\d+) \(auth: dev-token\)$/m.exec(line)?.[1],
  )
  return { child, port }
}

it('keeps what was written from one start to the next, and ends cleanly with connections open', async () => {
  const headers = { authorization: 'Bearer secret', 'x-orvane-tavra-user': 'ada' }
  const record = aKeyBundle()

  const first = await startServer()
  const address = `http://127.0.0.1:${first.port}/api/key-bundle`
  const written = await fetch(address, { method: 'PUT', headers, body: JSON.stringify({ record }) })
  expect(written.status).toBe(200)
  // This connection sends nothing and stays open, so the server has to end in spite of it. The
  // handler keeps a reset of the connection from failing the test as an unhandled error.
  await once(
    connect(first.port, '127.0.0.1').on('error', () => {}),
    'connect',
  )
  first.child.kill('SIGTERM')
  expect(await once(first.child, 'exit')).toEqual([0, null])

  const second = await startServer()
  const read = await fetch(`http://127.0.0.1:${second.port}/api/key-bundle`, { headers })
  expect(await read.json()).toEqual({ record })
  second.child.kill('SIGINT')
  expect(await once(second.child, 'exit')).toEqual([0, null])
})

/** Sends a request without its body of nine bytes, so that the server waits for them. */
async function beginRequest(port: number) {
  const client = connect(port, '127.0.0.1').on('error', () => {})
  client.write('PUT /api/key-bundle HTTP/1.1\r\nhost: a\r\ncontent-length: 9\r\n')
  client.write('authorization: Bearer secret\r\nx-orvane-tavra-user: ada\r\nexpect: 100-continue\r\n\r\n')
  // The server's interim answer to `expect: 100-continue` shows that it has taken up the request.
  // A signal sent earlier could arrive before the request did.
  await once(client, 'data')
  return client
}

/** Waits until a server has heard that it is to end: from then on it takes no connection. */
async function closes(port: number) {
  async function isRefused() {
    const client = connect(port, '127.0.0.1')
    const isOpen = once(client, 'connect').then(
      () => true,
      () => false,
    )
    // Each probe is closed again, so that none stays behind as an open connection.
    return !(await isOpen.finally(() => client.destroy()))
  }
  await expect.poll(isRefused).toBe(true)
}

it('answers the open request when a service manager stops it together with the program that started it', async () => {
  const { child, port } = await startServer(
    spawn(process.execPath, [starter, main], { env: settings, stdio: ['ignore', 'pipe', 'pipe'], detached: true }),
  )
  const client = await beginRequest(port)
  const ended = once(child, 'exit')
  // `detached` makes the starter lead a process group of its own. The negative id signals that
  // whole group, the server included, but not the test runner.
  process.kill(-child.pid!, 'SIGTERM')
  await closes(port)
  // These are the nine bytes announced. The JSON holds no record, so status 400 shows that the
  // body was still read and answered.
  client.write('{"a": 10}')
  expect(await text(client)).toMatch(/^HTTP\/1.1 400 /)
  expect(await ended).toEqual([0, null])
})

it('ends at once when it is interrupted again', async () => {
  const { child, port } = await startServer()
  await beginRequest(port)
  child.kill('SIGINT')
  await closes(port)
  // It still runs because of the unfinished request, so the second signal is what ends it. The
  // exit below then names the signal instead of a status.
  expect(child.exitCode).toBe(null)
  child.kill('SIGINT')
  expect(await once(child, 'exit')).toEqual([null, 'SIGINT'])
})

it('names the setting that keeps it from starting', async () => {
  const child = startMain({ ...settings, ORVANE_TAVRA_BIND: 'localhost' })
  // Both are awaited together, since the exit could otherwise pass unheard while stderr is being
  // read.
  const [message, [status]] = await Promise.all([text(child.stderr), once(child, 'exit')])
  expect(message).toBe('ORVANE_TAVRA_BIND must be 127.0.0.1 or 0.0.0.0\n')
  expect(status).toBe(1)
})
