/*
 * Checks that pages of another origin can't use up the sign-in and sign-up attempts of the people
 * who visit them. It runs a browser, a vault and two small sites, of which only `accounts` comes
 * to pass requests on to the vault. The vault must be told the origin of `accounts` when it
 * starts, and the proxy needs the origin of the vault, so the site starts first and gets its proxy
 * through `handOver`. `post` then sends the same kind of request from pages of different origins.
 */
import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createServer, type RequestListener } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { client, ready } from '@serenity-kit/opaque'
import type { Page } from 'playwright'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { createVaultProxy } from '../apps/web/host/vault-proxy.ts'
import { isVaultPath } from '../apps/web/host/web-host.ts'
import { startBrowser } from './support/a-browser.ts'
import { aNewPerson, signIn } from './support/person.ts'
import { type RunningVault, startVault } from './support/running-vault.ts'

/** All pages are in one network: no proxy gives them addresses of their own. */
const DEVICE = { extraHTTPHeaders: {} }
const EMAIL = 'maya@example.org'

const folder = mkdtempSync(join(tmpdir(), 'journey-sites-'))
let browser: Awaited<ReturnType<typeof startBrowser>>
let vault: RunningVault
let accounts: Awaited<ReturnType<typeof startSite>>
let elsewhere: Awaited<ReturnType<typeof startSite>>

beforeAll(async () => {
  browser = await startBrowser()
  accounts = await startSite('accounts.localhost')
  elsewhere = await startSite('127.0.0.1')
  const csrfKey = join(folder, 'csrf-key')
  writeFileSync(csrfKey, randomBytes(32))
  vault = await startVault({
    ORVANE_TAVRA_ACCOUNTS_ORIGIN: accounts.origin,
    ORVANE_TAVRA_V1_CSRF_KEY_FILE: csrfKey,
  })
  accounts.handOver(createVaultProxy(vault.origin))
})
afterAll(async () => {
  await browser.close()
  await Promise.all([accounts.stop(), elsewhere.stop(), vault.stop()])
  rmSync(folder, { recursive: true })
})

/** A site with an empty page. `handOver` gives the vault the requests for its own addresses, as a proxy does. */
async function startSite(name: string) {
  let vaultServer: RequestListener | undefined
  const server = createServer((request, response) => {
    // Looked up at each request, so a site that is already running starts to pass requests on as
    // soon as `handOver` is called.
    if (vaultServer && isVaultPath(request.url!)) vaultServer(request, response)
    else response.setHeader('content-type', 'text/html').end('<title>A site</title>')
  })
  // Port 0 lets the system choose a free port, which can be read only once the server listens.
  await once(server.listen(0, '127.0.0.1'), 'listening')
  return {
    origin: `http://${name}:${(server.address() as AddressInfo).port}`,
    handOver(listener: RequestListener) {
      vaultServer = listener
    },
    async stop() {
      // The browser may keep connections open, and `close` would wait for them.
      server.closeAllConnections()
      await once(server.close(), 'close')
    },
  }
}

/** Posts text, for which the browser asks no server first, and returns the statuses that the page can see. */
function post(page: Page, address: string, body: object, times: number) {
  // The function runs inside the page, so the browser sends the requests as that page's own. It
  // can't see variables out here, which is why they are passed in.
  return page.evaluate(
    async ([url, text, count]) => {
      const requests = Array.from({ length: count }, () => fetch(url, { method: 'POST', mode: 'no-cors', body: text }))
      return (await Promise.all(requests)).map(({ status }) => status)
    },
    [address, JSON.stringify(body), times] as const,
  )
}

it("no other site uses up the attempts of its visitors, and the accounts site's own page can sign them in", async () => {
  await aNewPerson(await browser.newDevice(DEVICE), vault, EMAIL)

  const page = await browser.newDevice(DEVICE)
  await page.goto(elsewhere.origin)
  // The library must have loaded before `client` can be used.
  await ready
  const { startLoginRequest } = client.startLogin({ password: 'a guess' })
  // The answers aren't compared: across origins a `no-cors` request shows the page the status 0,
  // whatever the server said.
  await post(page, `${vault.origin}/api/auth/login/start`, { email: EMAIL, startLoginRequest }, 52)
  await post(page, `${vault.origin}/api/auth/login/start`, { email: 'nobody@example.org', startLoginRequest }, 52)
  await post(page, `${vault.origin}/api/auth/signup/start`, { email: 'eve@example.org' }, 25)

  await page.goto(accounts.origin)
  // The same page, now on the accounts site, sees real statuses. A 200 for the same email and from
  // the same network shows that the many posts before it didn't count.
  expect(await post(page, '/api/auth/signup/start', { email: 'ben@example.org' }, 1)).toEqual([200])
  expect(await post(page, '/api/auth/login/start', { email: EMAIL, startLoginRequest }, 1)).toEqual([200])

  const laptop = await browser.newDevice(DEVICE)
  await signIn(laptop, vault, EMAIL)
  await laptop.getByRole('button', { name: 'New item' }).waitFor()
  // The address is relative, so this one goes to the origin on which the laptop has signed in.
  expect(await post(laptop, '/api/auth/signup/start', { email: 'ada@example.org' }, 1)).toEqual([200])
  expect(browser.complaints).toEqual([])
})
