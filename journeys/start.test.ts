/*
 * Starts the web vault as a separate process and looks at it from outside: through its terminal
 * output, its exit, a browser and a local mail receiver. Each test gets a fresh folder and a free
 * port, and every start within the test uses the same two. A second start therefore either
 * collides with the first or, once that has stopped, finds its data and address again. Tests that
 * start the vault twice rely on this.
 */
import { once } from 'node:events'
import { mkdtempSync, readdirSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { AccountClient } from '@orvane-tavra/web-core/accounts'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { freePort } from '../apps/server/test/free-port.ts'
import { startBrowser } from './support/a-browser.ts'
import { confirmRecoveryKey, PASSWORD, readRecoveryKey } from './support/person.ts'
import { startProgram } from './support/program.ts'

let folder: string
let port: number

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'journey-'))
  port = await freePort()
})
afterEach(() => rmSync(folder, { recursive: true }))

/** What a person's `npm start` runs. */
const startVault = (env: Record<string, string> = {}) =>
  startProgram('apps/web/host/start.ts', { PORT: String(port), ORVANE_TAVRA_DB: join(folder, 'vault.sqlite'), ...env })

it('starts with one command, shows its page without a complaint of the browser, and stops cleanly', async () => {
  const { program, output } = await startVault()
  expect(output()).toContain(`Orvane Tavra is at http://localhost:${port}`)
  expect(output()).toContain(`Its data is the folder ${folder}.`)

  const browser = await startBrowser()
  const page = await browser.newDevice()
  await page.goto(`http://127.0.0.1:${port}/some/place`)
  await page.getByRole('heading', { name: 'Sign in' }).waitFor()
  // Opened by its number, the page ends up under localhost, with the path kept.
  expect(page.url()).toBe(`http://localhost:${port}/some/place`)
  expect(browser.complaints).toEqual([])

  const second = await startVault()
  expect(second.output()).toContain(`Port ${port} is taken.`)
  // A vault that runs says where it is "at", as checked above. Without that word, the second one
  // has announced no address.
  expect(second.output()).not.toContain(' at ')

  // The browser's connections are still open, and must not hold up the exit.
  program.kill('SIGTERM')
  // These are exit code and signal. The null means that the program ended by itself after SIGTERM
  // and was not killed by it.
  expect(await once(program, 'exit')).toEqual([0, null])
  await browser.close()
})

/** Serves a changed page at the vault's address, as somebody does who has broken into the server. */
async function startThief(pageTag: string) {
  // Needs the built web app. The paths are relative to its folder, so a script in a subfolder is
  // asked for under the same address as the vault's own.
  const files = readdirSync(join(import.meta.dirname, '../apps/web/dist'), { recursive: true, encoding: 'utf8' })
  const scripts = files.filter((name) => name.endsWith('.js') && name !== 'sw.js')
  const tags = scripts.map((name) => `<script src="/${name}"></script>`).join('')
  const server = createServer((request, response) => {
    // Has to be tested before the general case below, as this address ends in .js too.
    if (request.url === '/worker.js') {
      const page = `new Response('<h1>Changed</h1>', { headers: { 'content-type': 'text/html' } })`
      const answer = `addEventListener('fetch', (event) => event.respondWith(${page}))`
      response.writeHead(200, { 'content-type': 'text/javascript' }).end(`${answer}\nskipWaiting()`)
    } else if (request.url!.endsWith('.js')) {
      // Lets the browser keep each script for a year (31536000 seconds) without asking again. The
      // changed scripts thus lie in its cache under the names of the real ones.
      const headers = { 'content-type': 'text/javascript', 'cache-control': 'max-age=31536000, immutable' }
      response.writeHead(200, headers).end('globalThis.isChanged = true')
    } else {
      // With no-cache the browser keeps the page but asks before it uses it again, and sends this
      // tag along. The tag is the one of the vault's own page, so a server that compared only tags
      // would answer "not modified", and the changed page would stay.
      response.writeHead(200, { 'content-type': 'text/html', 'cache-control': 'no-cache', etag: pageTag })
      response.end(`<body><h1>Changed</h1>${tags}`)
    }
  })
  await once(server.listen(port, '127.0.0.1'), 'listening')
  return async () => {
    server.close().closeAllConnections()
    // The vault starts next on the same port, so the caller has to wait until this server has
    // really closed.
    await once(server, 'close')
  }
}

it('shows its own page again after somebody else had the server', async () => {
  const origin = `http://localhost:${port}`
  const before = await startVault()
  const { headers } = await fetch(origin)
  await before.stop()

  const browser = await startBrowser()
  const page = await browser.newDevice()
  // The two devices share no storage: the first is left with cached files only, the second also
  // with a service worker.
  const pageWithWorker = await browser.newDevice()
  const stopThief = await startThief(headers.get('etag')!)
  await page.goto(origin)
  await pageWithWorker.goto(origin)
  await pageWithWorker.evaluate(async () => {
    await navigator.serviceWorker.register('/worker.js')
    // Resolves once a worker is active. Before that, the server must not go away.
    await navigator.serviceWorker.ready
  })
  await stopThief()

  const after = await startVault()
  await page.goto(origin)
  await page.getByRole('heading', { name: 'Sign in' }).waitFor()
  // A single changed script run from the cache would have set this global.
  expect(await page.evaluate(() => 'isChanged' in globalThis)).toBe(false)

  // The worker still answers the first visit. Seconds later the browser fetches its script anew, and gets the vault's own.
  async function visit() {
    await pageWithWorker.goto(origin)
    return pageWithWorker.title()
  }
  // The changed page has no title, so visit returns an empty text until the vault's own page is
  // back.
  await expect.poll(visit, { interval: 4000 }).toBe('Orvane Tavra')

  await after.stop()
  await browser.close()
})

it('shows a sign-up code in its terminal, but not when it is mailed', async () => {
  const mails: string[] = []
  const provider = createServer(async (request, response) => {
    // Keeps the whole body of each request, in which the code is looked for later.
    mails.push(Buffer.concat(await request.toArray()).toString())
    response.end('{}')
  })
  await once(provider.listen(0, '127.0.0.1'), 'listening')
  const { port: mailPort } = provider.address() as AddressInfo
  const mailSettings = {
    RESEND_API_KEY: 'key',
    ORVANE_TAVRA_MAIL_FROM: 'vault@example.org',
    ORVANE_TAVRA_MAIL_API_URL: `http://127.0.0.1:${mailPort}`,
  }

  async function terminalAfterSignUp(env: Record<string, string>) {
    const { output, stop } = await startVault(env)
    await new AccountClient({ baseUrl: `http://localhost:${port}` }).startSignup('maya@example.org')
    await stop()
    // Read after the stop, so that a line written late counts as well.
    return output()
  }
  const code = /sign-up code is \d{6}\./
  const shown = (await terminalAfterSignUp({})).split('\n').find((line) => code.test(line))
  expect(shown).toMatch(/^Mail to maya@example\.org: /)
  expect(await terminalAfterSignUp(mailSettings)).not.toMatch(code)
  // Exactly one mail over both runs, and it holds the code that the terminal of the second run
  // kept back.
  expect(mails).toEqual([expect.stringMatching(code)])
  provider.close()
})

it('unlocks a vault with a passkey in dev-token mode', async () => {
  const token = crypto.randomUUID()
  const { stop } = await startVault({
    NODE_ENV: 'development',
    ORVANE_TAVRA_AUTH: 'dev-token',
    ORVANE_TAVRA_API_TOKEN: token,
  })
  const browser = await startBrowser()
  const page = await browser.newDevice()
  const devTools = await page.context().newCDPSession(page)
  await devTools.send('WebAuthn.enable')
  // Must be there before the page asks for a passkey. It confirms the user by itself, so no prompt
  // waits for a person, and it supports PRF, through which a passkey can yield a secret.
  await devTools.send('WebAuthn.addVirtualAuthenticator', {
    options: {
      protocol: 'ctap2',
      ctap2Version: 'ctap2_1',
      transport: 'internal',
      hasResidentKey: true,
      hasUserVerification: true,
      isUserVerified: true,
      hasPrf: true,
    },
  })

  await page.goto(`http://localhost:${port}`)
  await page.getByRole('button', { name: 'Create your vault' }).click()
  await page.getByLabel('Password', { exact: true }).fill(PASSWORD)
  await page.getByLabel('Confirm password').fill(PASSWORD)
  await page.getByRole('button', { name: 'Continue' }).click()
  await confirmRecoveryKey(page, await readRecoveryKey(page))

  await page.getByRole('button', { name: 'Health view' }).click()
  await page.getByRole('button', { name: 'Add a passkey' }).click()
  await page.getByText('Passkey added. You can now unlock with it.').waitFor()

  await page.keyboard.press('Control+l')
  await page.getByRole('button', { name: 'Unlock with passkey' }).click()
  // Nothing was saved in this vault, so this heading is the sign that it is open.
  await page.getByRole('heading', { name: 'Your vault is empty' }).waitFor()
  expect(browser.complaints).toEqual([])

  await stop()
  await browser.close()
})
