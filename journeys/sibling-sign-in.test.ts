/*
 * Signs a person in to another application through the accounts site, in two ways. In the first
 * test the application's page keeps the session itself, in sessionStorage; in the second its
 * server handles the callback and the browser gets a cookie. Both start an accounts site, which
 * also brings the other application's origin, and then decide how that origin answers. The browser
 * is shared by the whole file, while whatever else a test starts is put on a list that is worked
 * off after it.
 */
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import {
  createBffTransaction,
  handleCallback,
  introspect,
  type SignInTransaction,
} from '@orvane-tavra/account-signin-kit/server'
import { build } from 'vite'
import { afterAll, afterEach, beforeAll, expect, it, vi } from 'vitest'
import { createVaultProxy } from '../apps/web/host/vault-proxy.ts'
import { createWebHost } from '../apps/web/host/web-host.ts'
import { createExampleBackend } from '../packages/account-signin-kit/example/backend.node.ts'
import { startBrowser } from './support/a-browser.ts'
import { redirect, signInThere, signOutThere, startAccountsSite } from './support/an-accounts-site.ts'

/** Sends no headers of a proxy: browsers let no page send them to another site. */
const DEVICE = { ignoreHTTPSErrors: true, extraHTTPHeaders: {} }

/**
 * Its complaints pile up over the whole file, so a test that checks them also sees those of
 * earlier tests.
 */
let browser: Awaited<ReturnType<typeof startBrowser>>
const cleanUps: (() => unknown)[] = []

beforeAll(async () => {
  browser = await startBrowser()
})
afterAll(() => browser.close())
afterEach(async () => {
  // splice(0) empties the list as it hands it over, so nothing is cleaned up a second time after
  // the next test. The entries run one by one, from the front.
  for (const cleanUp of cleanUps.splice(0)) await cleanUp()
})

async function accountsSiteWith(kind: 'public' | 'web') {
  const accounts = await startAccountsSite(kind)
  cleanUps.push(accounts.stop)
  return accounts
}

/** The example page, built for these two addresses. */
async function buildExamplePage(accountsOrigin: string, kolOrigin: string) {
  const outDir = mkdtempSync(join(tmpdir(), 'journey-kol-'))
  cleanUps.push(() => rmSync(outDir, { recursive: true }))
  // Vite writes these variables into the bundle while it builds. They must be set before the
  // build, and can go right after it.
  vi.stubEnv('VITE_ACCOUNTS_ORIGIN', accountsOrigin)
  vi.stubEnv('VITE_KOL_ORIGIN', kolOrigin)
  const root = join(import.meta.dirname, '../packages/account-signin-kit/example/page')
  // The output folder lies outside the root, where Vite empties a folder only when told to.
  await build({ root, build: { outDir, emptyOutDir: true }, logLevel: 'warn' })
  vi.unstubAllEnvs()
  return outDir
}

it('signs a person in on the page of another application, and out again', async () => {
  const accounts = await accountsSiteWith('public')
  const { kol } = accounts
  const files = await buildExamplePage(accounts.origin, kol.origin)
  const host = createWebHost({ files, vault: (_request, response) => response.writeHead(404).end() })
  // The host is not given a port of its own here. It gets the requests that reach the other
  // application's origin, which had to be known before the page could be built.
  kol.answer((request, response) => host.emit('request', request, response))

  const { accountId, sessionToken } = await accounts.signUp('maya@example.org')
  const page = await browser.newDevice(DEVICE)
  await page.goto(kol.origin)
  await page.getByText('Signed out').waitFor()
  await page.getByRole('button', { name: 'Sign in with Orvane' }).click()
  await signInThere(page, sessionToken)
  await page.getByText(accountId).waitFor()
  // The exact match also rules out a query, such as a code or state left in the address.
  expect(page.url()).toBe(`${kol.origin}/auth/callback`)

  const { handle } = JSON.parse(
    (await page.evaluate(() => sessionStorage.getItem('orvane.account.session.v1:kol-web')))!,
  )
  // Asks about the same handle before and after the sign-out, so the second answer shows that the
  // session ended at the accounts site and not just in the page.
  const ask = () => introspect(handle, { ...accounts.backChannel, aud: 'kol-web' })
  expect(await ask()).toMatchObject({ active: true, accountId, email: 'maya@example.org', iss: accounts.origin })

  await page.getByRole('button', { name: 'Sign out' }).click()
  await page.waitForURL(`${kol.origin}/`)
  await page.getByText('Signed out').waitFor()
  expect(await ask()).toEqual({ version: 1, active: false, reason: 'revoked' })
  expect(browser.complaints).toEqual([])
})

it("signs a person in at another application's backend, until they sign out of their account", async () => {
  const accounts = await accountsSiteWith('web')
  const { kol } = accounts
  const backend = createExampleBackend({ TRUST_HTTPS_PROXY: '1', ...accounts.backendSettings })
  await once(backend.listen(0, '127.0.0.1'), 'listening')
  // Put at the front, so that the backend closes before the accounts site it was set up with. Open
  // connections are ended too, as close alone would wait for them.
  cleanUps.unshift(() => backend.close().closeAllConnections())
  const toBackend = createVaultProxy(`http://127.0.0.1:${(backend.address() as AddressInfo).port}`)

  const client = { clientId: 'kol-web', redirectUri: `${kol.origin}/auth/callback` }
  // Carries the transaction from the sign-in request to the callback. There is one variable for
  // all requests, so this server can follow one sign-in at a time.
  let transaction: SignInTransaction
  kol.answer(async (request, response) => {
    const { pathname, searchParams } = new URL(request.url!, kol.origin)
    if (pathname === '/auth/sign-in') {
      const started = createBffTransaction({ ...client, issuer: accounts.origin, scopes: ['kol:read'] })
      transaction = started.transaction
      redirect(response, started.authorizationUrl)
    } else if (pathname === '/auth/callback') {
      const callback = { code: searchParams.get('code')!, state: searchParams.get('state')!, transaction }
      const options = { ...client, ...accounts.backChannel, expectedIssuer: accounts.origin }
      const { setCookie } = await handleCallback(callback, options)
      // The cookie travels with the redirect, so the browser already sends it when it asks for the
      // start page, which the backend answers.
      redirect(response, '/', { 'set-cookie': setCookie })
    } else toBackend(request, response)
  })

  const { accountId, sessionToken } = await accounts.signUp('maya@example.org')
  const page = await browser.newDevice(DEVICE)
  await page.goto(`${kol.origin}/auth/sign-in`)
  await signInThere(page, sessionToken)
  await page.getByText(JSON.stringify({ accountId })).waitFor()
  expect(page.url()).toBe(`${kol.origin}/`)
  // document.cookie leaves out HttpOnly cookies, so scripts in the page cannot read the session.
  expect(await page.evaluate(() => document.cookie)).toBe('')

  // A second page in the same context shares its cookies and is signed in as well. A new device
  // would have nothing to sign out of.
  await signOutThere(await page.context().newPage(), accounts.origin)
  expect(await page.evaluate(() => fetch('/').then(({ status }) => status))).toBe(401)
})
