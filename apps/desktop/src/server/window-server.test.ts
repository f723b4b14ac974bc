/*
 * Runs the window's server against real vault servers in a temporary folder, and asks them over
 * HTTP as the window, the main process or another program would. startWith opens a server on the
 * shared folder, with settings held in memory and a counted lock. ownerOf gives a client with the
 * window's headers, while a plain AccountClient or statusOf goes without them, which is how the
 * tests tell the callers apart. Starting again in the same folder acts as a restart of the app,
 * because only what is on disk carries over.
 */
import { once } from 'node:events'
import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { createServer, get } from 'node:http'
import { type AddressInfo, connect } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { ServerChoice } from '@orvane-tavra/desktop-bridge'
import { AccountClient } from '@orvane-tavra/web-core/accounts'
import { TOTP } from 'otpauth'
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { createChromiumShell } from '../../chromium-shell/chromium-shell.ts'
import { startDesktop } from '../start-desktop.ts'
import { createWindowServer } from './window-server.ts'

const LOCAL = { mode: 'local', url: null } as const
const REMOTE = { mode: 'remote', url: 'https://vault.example' } as const
const SECRETS = ['opaque-server-setup.txt', 'two-step-key.txt']
const ADA = { email: 'ada@example.org', password: 'a long vault password' }

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'window-server-'))
  // Vitest runs these callbacks in reverse order, so servers that a test starts later are closed
  // before their folder is removed.
  onTestFinished(() => rmSync(folder, { recursive: true }))
})

async function startWith(serverChoice: ServerChoice | null, environment = {}) {
  const values = { serverChoice, idleSeconds: 300, bounds: null }
  // Keeps the settings in memory. A change goes into the same object that the server reads, and a
  // test can count the calls or make one throw.
  const settings = { values, change: vi.fn((changed: object) => void Object.assign(values, changed)) }
  const lock = vi.fn()
  const server = createWindowServer({ folder, environment, settings, lock })
  await server.start()
  // A test may close the server itself first. The second close then finds no local server and does
  // nothing.
  onTestFinished(server.close)
  return { server, settings, lock }
}

/** Asks as the window does. */
async function ownerOf(server: Awaited<ReturnType<typeof startWith>>['server']) {
  // Only status fills in pageAddress. After start alone, it still has an empty origin and no
  // headers.
  await server.status()
  const { origin, headers } = server.pageAddress
  const fetchImpl = (url: string, init: { headers: Record<string, string> }) =>
    fetch(url, { ...init, headers: { ...init.headers, ...headers } })
  return new AccountClient({ baseUrl: origin, fetchImpl })
}

/** Null when nobody answers. */
const statusOf = (origin: string, headers = {}) =>
  new Promise((resolve) => {
    // Without an agent each call opens its own connection, so no socket kept from an earlier
    // request is reused. The unread body is dropped by resume.
    get(`${origin}/api/auth/config`, { headers, agent: false }, (answer) => resolve(answer.resume().statusCode)).on(
      'error',
      () => resolve(null),
    )
  })

it('keeps the vault on this computer, with two-step sign-in, whatever else the environment is for', async () => {
  // Of these, only TAVRA_CLOUD_TICKETS is among the switches that startLocalServer hands on. The
  // database path comes from the folder instead, so nothing here can move the vault or change how
  // people sign in.
  const elsewhere = {
    ORVANE_TAVRA_DB: join(folder, 'elsewhere', 'vault.sqlite'),
    ORVANE_TAVRA_AUTH: 'dev-token',
    ORVANE_TAVRA_OPAQUE_SETUP: 'setup',
    ORVANE_TAVRA_2FA_KEY: 'key',
    ORVANE_TAVRA_WEB_ORIGIN: 'https://vault.example',
    ORVANE_TAVRA_MAIL_FROM: 'vault@example.org',
    NODE_ENV: 'production',
    PORT: 'none',
    RESEND_API_KEY: 'key',
    TAVRA_REMOTE_MCP: '1',
    // Another server needs settings for a relay with it.
    TAVRA_CLOUD_TICKETS: '1',
  }
  const first = await startWith(LOCAL, elsewhere)
  const accounts = await ownerOf(first.server)
  await accounts.startSignup(ADA.email)
  const code = await accounts.devCode(ADA.email)
  const { sessionToken } = await accounts.finishSignup({ ...ADA, code: code! })
  const { secret } = await accounts.twoStepSetup(sessionToken)
  const { recoveryCodes } = await accounts.twoStepConfirm(sessionToken, new TOTP({ secret }).generate())
  const secrets = SECRETS.map((name) => readFileSync(join(folder, name), 'utf8'))
  await first.server.close()
  expect(await statusOf(first.server.origin)).toBe(null)

  // With no saved choice, the database file left by the first server makes start serve the local
  // vault. The login works only if the account and both secrets have survived the restart.
  const { server } = await startWith(null)
  const again = new AccountClient({ baseUrl: server.origin })
  const challenge = await again.login(ADA)
  const session = await again.finishTwoFactor(
    (challenge as { challengeToken: string }).challengeToken,
    recoveryCodes[0]!,
  )
  expect(session).toHaveProperty('sessionToken')
  expect(SECRETS.map((name) => readFileSync(join(folder, name), 'utf8'))).toEqual(secrets)
  expect(SECRETS.map((name) => statSync(join(folder, name)).mode & 0o777)).toEqual([0o600, 0o600])
})

it('tells the owner which file is missing, instead of beginning to sign people in with another', async () => {
  const dataFolder = folder
  // The app started below gets the parent folder and looks for its vault in this subfolder, so the
  // vault has to be made there from the beginning.
  folder = join(dataFolder, 'vault')
  const { server } = await startWith(LOCAL)
  const owner = await ownerOf(server)
  await owner.startSignup(ADA.email)
  await owner.finishSignup({ ...ADA, code: (await owner.devCode(ADA.email))! })
  await server.close()

  const [setup] = SECRETS.map((name) => join(folder, name))
  const right = readFileSync(setup!)
  rmSync(setup!)
  // Beginning elsewhere leaves the local vault closed, so it is the change that fails. startChosen
  // passes a LocalVaultError on as it is, which keeps the file's name in the message.
  const elsewhere = await startWith(REMOTE)
  await expect(elsewhere.server.change(LOCAL)).rejects.toThrow(`${setup} is missing`)

  const shell = createChromiumShell({ home: dataFolder, dataFolder })
  await startDesktop({ runtime: shell.runtime, environment: {} })
  await shell.exited
  expect(shell.person.dialogs).toEqual([expect.stringContaining(`${setup} is missing`)])

  // The same bytes let the same password in again, so the failed attempts have left the account as
  // it was.
  writeFileSync(setup!, right)
  const again = await ownerOf((await startWith(LOCAL)).server)
  await expect(again.login(ADA)).resolves.toHaveProperty('sessionToken')
})

it('asks a switch of the environment that is about agents to be right', async () => {
  // Unlike a change, start doesn't reword the error, so the message still names the switch.
  const starting = startWith(LOCAL, { TAVRA_AGENT_SHIELD_REQUIRE_APPROVAL: 'yes' })
  await expect(starting).rejects.toThrow('TAVRA_AGENT_SHIELD_REQUIRE_APPROVAL must be 0 or 1')
})

it('answers programs on this computer, and no page of a website', async () => {
  const { origin } = (await startWith(LOCAL)).server
  const { host, port } = new URL(origin)
  expect(await statusOf(origin, { host })).toBe(200)
  expect(await statusOf(origin, { host: `website.example:${port}` })).toBe(403)
  // A page from another port of this computer is refused too, since an origin that begins with
  // "http" is enough.
  expect(await statusOf(origin, { origin: 'http://127.0.0.1:4173' })).toBe(403)
  // A form in a sandboxed frame sends this.
  expect(await statusOf(origin, { origin: 'null' })).toBe(403)
})

it('keeps others on this computer from signing up as the owner, and from using up their sign-ins', async () => {
  const { server } = await startWith(LOCAL)
  const owner = await ownerOf(server)
  const other = new AccountClient({ baseUrl: server.origin })
  await other.startSignup(ADA.email)
  expect(await other.devCode(ADA.email)).toBe(null)
  const code = await owner.devCode(ADA.email)
  await owner.finishSignup({ ...ADA, code: code! })

  const guess = () => other.login({ ...ADA, password: 'a guess' }).catch(({ status }) => status)
  while ((await guess()) !== 429);
  await expect(owner.login(ADA)).resolves.toHaveProperty('sessionToken')
  // The main process gets the window's headers from server.request, so it is counted with the
  // owner as well.
  const mainProcess = new AccountClient({ baseUrl: server.origin, fetchImpl: server.request })
  await expect(mainProcess.login(ADA)).resolves.toHaveProperty('sessionToken')
})

it('lets the owner know the main process in the list of their devices', async () => {
  const { server } = await startWith(LOCAL)
  const owner = await ownerOf(server)
  await owner.startSignup(ADA.email)
  await owner.finishSignup({ ...ADA, code: (await owner.devCode(ADA.email))! })
  const mainProcess = new AccountClient({ baseUrl: server.origin, fetchImpl: server.request })
  const { sessionToken } = (await mainProcess.login(ADA)) as { sessionToken: string }
  const headers = { authorization: `Bearer ${sessionToken}` }
  const devices = await server.request(`${server.origin}/api/auth/sessions`, { headers })
  expect(await devices.text()).toContain('"label":"Tavra desktop"')
})

it('shows no other server by what it knows the owner', async () => {
  const { server } = await startWith(LOCAL)
  // Without this, pageAddress would have no headers, and the loop at the end would compare
  // nothing.
  await server.status()
  const elsewhere = createServer((request, response) => response.end(JSON.stringify(request.headers)))
  onTestFinished(() => void elsewhere.close())
  await once(elsewhere.listen(0, '127.0.0.1'), 'listening')
  const { port } = elsewhere.address() as AddressInfo
  const answer = await server.request(`http://127.0.0.1:${port}/`, { headers: { authorization: 'Bearer token' } })
  const headers = await answer.json()
  expect(headers).toHaveProperty('authorization', 'Bearer token')
  for (const name of Object.keys(server.pageAddress.headers)) expect(headers).not.toHaveProperty(name)
})

it('begins a new install with the hosted server, which the person confirms once', async () => {
  const { server, settings, lock } = await startWith(null)
  const hosted = { mode: 'remote', url: 'https://vault.orvane-tavra.example' }
  expect([server.origin, await server.status()]).toEqual([
    hosted.url,
    { choice: hosted, configured: false, idleSeconds: 300 },
  ])
  expect(settings.change).toHaveBeenCalledTimes(1)

  // The choice is the current one, so switchServer returns before it locks. The change is still
  // saved, because that is what sets serverConfirmed to true.
  expect(await server.change(hosted)).toBe(true)
  expect(await server.status()).toMatchObject({ choice: hosted, configured: true })
  expect(settings.change).toHaveBeenCalledTimes(2)
  expect(lock).not.toHaveBeenCalled()
})

it('locks and changes to another server and back, one change after the other', async () => {
  const { server, settings, lock } = await startWith(LOCAL)
  const first = server.origin
  // All four are asked for at once, but each is compared with the choice that the one before it
  // has saved. So each finds a different server and locks, which makes four locks.
  const changes = [server.change(REMOTE), server.change(LOCAL), server.change(REMOTE), server.change(LOCAL)]
  expect(await Promise.all(changes)).toEqual([true, true, true, true])
  expect(lock).toHaveBeenCalledTimes(4)
  expect(settings.values.serverChoice).toEqual(LOCAL)
  expect([await statusOf(first), await statusOf(server.origin)]).toEqual([null, 200])

  const last = server.origin
  await server.change(REMOTE)
  expect([server.origin, await statusOf(last)]).toEqual([REMOTE.url, null])
})

it('waits for no program on this computer that has sent only half a request', async () => {
  const { server } = await startWith(LOCAL)
  const { host, port } = new URL(server.origin)
  const request = `GET /api/auth/config HTTP/1.1\r\nhost: ${host}\r\n\r\n`
  // The server cuts this connection off when it stops, and a socket error that nobody listens for
  // would end the test run.
  const other = connect(Number(port), '127.0.0.1').on('error', () => {})
  other.write(request)
  await once(other, 'data')
  // Twenty characters reach just to the end of the path, so the server goes on waiting for the
  // rest of the request line.
  other.write(request.slice(0, 20))
  // Before this answer, the server has taken what came earlier.
  expect(await statusOf(server.origin)).toBe(200)
  expect(await server.change(REMOTE)).toBe(true)
})

it('goes on with the running server when a vault that was already here is chosen', async () => {
  // Leaves a database behind, so the next start serves it without saving a choice.
  await (await startWith(LOCAL)).server.close()
  const { server, settings, lock } = await startWith(null)
  const { origin } = server
  expect(settings.change).not.toHaveBeenCalled()
  // Nothing was chosen before, so this counts as a change and locks once. startLocal finds the
  // server running and returns the same origin.
  await server.change({ mode: 'local' })
  expect([server.origin, settings.values.serverChoice, lock.mock.calls.length]).toEqual([origin, LOCAL, 1])
  expect(await statusOf(origin)).toBe(200)
})

it('keeps a page with its server until it is loaded again, also when that happens during the change', async () => {
  const { server } = await startWith(REMOTE)
  await server.status()
  // Neither call is awaited yet. The status waits in line behind the change, and until it runs,
  // pageAddress keeps the old server.
  const changed = server.change(LOCAL)
  const asked = server.status()
  expect(server.pageAddress.origin).toBe(REMOTE.url)
  expect(await asked).toMatchObject({ choice: LOCAL, configured: true })
  expect(server.pageAddress.origin).toMatch('http://127.0.0.1:')
  expect(await changed).toBe(true)
})

it.each([
  ['this computer', LOCAL, REMOTE],
  ['a server elsewhere', REMOTE, LOCAL],
])('stays with %s when the change cannot be saved', async (_about, choice, other) => {
  const { server, settings } = await startWith(choice)
  const { origin } = server
  const before = await server.status()
  let next = ''
  // Saving comes after the switch, so server.origin is already the new one here. For a change to
  // this computer, that is the only way to learn the address of the local server that must be gone
  // afterwards.
  settings.change.mockImplementationOnce(() => {
    next = server.origin
    throw new Error('ENOSPC')
  })
  await expect(server.change(other)).rejects.toThrow('ENOSPC')
  expect([server.origin, await server.status()]).toEqual([origin, before])
  const local = choice === LOCAL ? { origin, status: 200 } : { origin: next, status: null }
  expect(await statusOf(local.origin)).toBe(local.status)
  // The save fails only once, so the second attempt shows that the failed one hasn't blocked the
  // queue or left half a change.
  await expect(server.change(other)).resolves.toBe(true)
})

it('stays with a server elsewhere when the vault on this computer cannot be opened', async () => {
  const { server, settings } = await startWith(REMOTE)
  // SQLite takes an empty file for a new database, so the file needs some content to be refused.
  writeFileSync(join(folder, 'orvane-tavra.sqlite'), 'no database, but a text of some length'.repeat(100))
  // What the system says of it would help nobody.
  await expect(server.change(LOCAL)).rejects.toThrow(/^The vault on this computer couldn't be opened\./)
  expect([server.origin, settings.values.serverChoice]).toEqual([REMOTE.url, REMOTE])
  rmSync(join(folder, 'orvane-tavra.sqlite'))
  // A failed start leaves no local server remembered, so this attempt opens the vault anew.
  await expect(server.change(LOCAL)).resolves.toBe(true)
})

it('locks nothing for a choice that is refused', async () => {
  const { server, lock } = await startWith(REMOTE)
  // The address is checked before the lock is called, so a refused choice doesn't interrupt the
  // person's work.
  await expect(server.change({ mode: 'remote', url: 'http://vault.example' })).rejects.toThrow('Use an HTTPS origin')
  expect([server.origin, lock.mock.calls]).toEqual([REMOTE.url, []])
})
