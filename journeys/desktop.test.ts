/*
 * Starts the desktop app with a simulated person around it and checks what is left behind when the
 * owner locks, quits, follows a link or changes the server: the page, the clipboard, the open port
 * and the requests that were sent. `aComputer` holds what lasts between starts, so two starts with
 * the same one share a vault. The host records or delays the steps of a shutdown, which lets the
 * tests check their order.
 */
import { once } from 'node:events'
import { createServer } from 'node:http'
import { type AddressInfo, connect } from 'node:net'
import { setTimeout as pause } from 'node:timers/promises'
import type { Page } from 'playwright'
import { expect, it, onTestFinished, vi } from 'vitest'
import {
  aComputer,
  aShieldHost,
  chooseThisComputer,
  EMAIL,
  startApp,
  startHere,
  unlockForAiApps,
} from './support/a-desktop.ts'
import { addLogin, openSettings, PASSWORD } from './support/person.ts'
import { startVault } from './support/running-vault.ts'

const LOGIN = 'Harbour Credit Union'

const seesSignIn = (page: Page) => page.getByRole('heading', { name: 'Sign in' }).waitFor()

/**
 * Needs the sign-in form on the page and a vault that already holds `LOGIN`, because it ends only
 * when that login is in the list.
 */
async function signIn(page: Page) {
  await page.getByLabel('Email').fill(EMAIL)
  await page.getByLabel('Vault password').fill(PASSWORD)
  await page.getByRole('button', { name: 'Sign in' }).click()
  await page.getByRole('option', { name: LOGIN }).waitFor()
}

/**
 * Opens a TCP connection and sends nothing over it. `destroy()` returns the socket, so a
 * connection gives true; a refused one emits 'error', on which `once` rejects, and gives false.
 * The origin has to name its port: for a default port, `URL` gives an empty string, which would
 * become 0.
 */
async function isOpen(origin: string) {
  const { hostname, port } = new URL(origin)
  const socket = connect(Number(port), hostname)
  return once(socket, 'connect').then(
    () => Boolean(socket.destroy()),
    () => false,
  )
}

it('keeps a vault on this computer, locks it whenever the owner leaves, and has it all at the next start', async () => {
  const computer = aComputer()
  const host = aShieldHost()
  const app = await startApp(computer, host)
  const { person } = app
  const page = await app.page()
  await startHere(page)
  await addLogin(page, LOGIN)
  await page.getByRole('button', { name: 'Copy password' }).click()
  await page.getByText('Clipboard clears in').waitFor()
  // Without this check, a copy that never reached the clipboard would pass as one that a lock has
  // cleared.
  expect(await person.clipboard.readText()).not.toBe('')

  const ways: [string, () => unknown][] = [
    ['the tray', () => person.trayMenu('Lock now')],
    ['the menu', () => person.appMenu('Lock now')],
    ['the shortcut', () => person.shortcut('CommandOrControl+Shift+L')],
    ['the screen', person.lockScreen],
    ['sleep', person.suspend],
    ['five minutes without a key or mouse', () => person.idle(300)],
    ['the page', () => page.keyboard.press('Control+l')],
    ['a reload', () => page.reload()],
  ]
  for (const [way, lock] of ways) {
    // Emptied for each way, so that the 'lock' expected below can't be left over from the round
    // before.
    host.happened.length = 0
    await lock()
    await seesSignIn(page)
    expect(await page.textContent('body'), way).not.toContain(LOGIN)
    expect(host.happened, way).toContain('lock')
    // One of the ways sets the idle time to 300 seconds. It goes back to 0 before the owner signs
    // in again.
    person.idle(0)
    await expect.poll(person.clipboard.readText, { message: way }).toBe('')
    await signIn(page)
  }

  const vault = await startVault()
  // Read before the change, because `host.origin()` gives the address of whichever server is in
  // use when it is called.
  const here = host.origin()
  await openSettings(page, 'Advanced')
  await page.getByLabel('My Orvane Tavra server').click()
  await page.getByLabel('HTTPS server URL').fill(vault.origin)
  // The old page shows a sign-in too, until the change is made.
  await Promise.all([page.waitForEvent('load'), page.getByRole('button', { name: 'Use this server' }).click()])
  await seesSignIn(page)
  expect([host.origin(), await isOpen(here)]).toEqual([vault.origin, false])
  await page.getByText('Choose another server').click()
  await chooseThisComputer(page)
  await signIn(page)
  await vault.stop()

  // The server on this computer was closed in between, so its address is read anew instead of
  // taken from `here`.
  const origin = host.origin()
  await page.getByRole('option', { name: LOGIN }).click()
  await page.getByRole('button', { name: 'Copy password' }).click()
  await page.getByText('Clipboard clears in').waitFor()
  host.happened.length = 0
  await app.quit()
  // A Set drops repeats and keeps the order of first appearance: 'end quit', 'lock', 'lock',
  // 'close' would pass, while a 'close' before the first 'lock' would fail.
  expect([...new Set(host.happened)]).toEqual(['end quit', 'lock', 'close'])
  expect(await person.clipboard.readText()).toBe('')
  expect(await isOpen(origin)).toBe(false)

  // The login can appear here only if the first run left it on the computer, since nothing is
  // added again.
  const again = await startApp(computer)
  await signIn(await again.page())
  await again.quit()
})

it('opens what a link names, and after its page hung shows a locked vault, with nothing left in the clipboard', async () => {
  const computer = aComputer()
  const app = await startApp(computer, { pageAnswerMs: 5000 })
  const page = await app.page()
  await startHere(page)
  // The wait begins together with the saving, or the request could pass before anyone listens. The
  // id is the last part of its path: '/api/items/abc' gives 'abc'.
  const [saved] = await Promise.all([page.waitForRequest(/\/api\/items\//), addLogin(page, LOGIN)])
  const itemId = saved.url().split('/').at(-1)

  const reported = vi.spyOn(console, 'error')
  // The link goes to a second start on the same computer, yet the item has to open in the page of
  // the first.
  const second = await startApp(computer, { args: [`orvanetavra://open/item/${itemId}`] })
  await page.getByRole('heading', { name: LOGIN }).waitFor()
  await second.quit()
  expect(reported).not.toHaveBeenCalled()
  reported.mockRestore()

  await page.getByRole('button', { name: 'Copy password' }).click()
  await page.getByText('Clipboard clears in').waitFor()
  expect(await app.person.clipboard.readText()).not.toBe('')
  await page.evaluate(() => {
    // It begins to leave, and stays.
    location.assign('/elsewhere')
    stop()
    // The timer lets this function return first. An endless loop run directly would keep
    // `evaluate` from ever getting an answer.
    setTimeout(() => {
      for (;;);
    })
  })
  app.person.lockScreen()
  await expect.poll(app.person.clipboard.readText).toBe('')
  // A hung page can't show a sign-in, so `app.page()` has to give another page before the owner
  // goes on.
  await expect.poll(async () => (await app.page()) === page).toBe(false)
  await signIn(await app.page())
  await app.quit()
})

it('lets the owner sign in for AI apps in a window of its own, which a lock closes', async () => {
  const host = aShieldHost()
  const app = await startApp(aComputer(), host)
  await app.page()
  const titles = () => app.person.windows().map(({ title }) => title)

  const signedIn = host.promptUnlock()
  await unlockForAiApps(app)
  await signedIn
  expect(titles()).toEqual(['Orvane Tavra'])

  // Nobody signs in this time. The lock alone has to close the window and settle this promise.
  const locked = host.promptUnlock()
  await app.page('Unlock Orvane Tavra')
  app.person.lockScreen()
  await locked
  expect(titles()).toEqual(['Orvane Tavra'])
  await app.quit()
})

it('ends cloud tickets and closes the vault server before it is gone, although Shield is still closing', async () => {
  const ended: string[] = []
  const host = aShieldHost({
    async endCloud() {
      // The delay makes a quit that doesn't wait for this step end before 'the tickets' is noted.
      await pause(200)
      ended.push('the tickets')
    },
    async close() {
      // Ends only when the vault server refuses connections. If the app closed that server after
      // Shield instead of beside it, each would wait for the other. `here` is declared further
      // down, so it must have its value before this first runs.
      while (await isOpen(here)) await pause(20)
      ended.push('the server')
    },
  })
  const app = await startApp(aComputer(), host)
  const page = await app.page()
  await chooseThisComputer(page)
  await seesSignIn(page)
  const here = host.origin()
  await app.quit()
  // Either step may end first. Sorting makes the comparison independent of that.
  expect(ended.sort()).toEqual(['the server', 'the tickets'])
})

it('gives no server what belongs to the one before it', async () => {
  const asked: (string | undefined)[] = []
  const next = createServer(({ headers }, response) => {
    // Notes one entry for each request, undefined when it carries no authorization header.
    asked.push(headers.authorization)
    response.end('{"mode":"accounts"}')
  })
  await once(next.listen(0, '127.0.0.1'), 'listening')
  // Kept-alive connections would otherwise hold the server open after `close()`.
  onTestFinished(() => void next.close().closeAllConnections())
  const app = await startApp(aComputer())
  const page = await app.page()
  await chooseThisComputer(page)
  await seesSignIn(page)

  // A sign-in that was under way ends its session as soon as it has one, and the page still stands for a moment.
  await page.evaluate(
    async (url) => {
      await globalThis.orvaneTavraDesktop!.setServerChoice({ mode: 'remote', url })
      await fetch('/api/auth/logout', { method: 'POST', headers: { authorization: 'Bearer token' } }).catch(() => {})
    },
    `http://127.0.0.1:${(next.address() as AddressInfo).port}`,
  )
  expect(asked).toEqual([])
  await page.reload()
  await seesSignIn(page)
  // Exactly one request has come, and without a header: the new server was asked only after the
  // reload.
  expect(asked).toEqual([undefined])
  await app.quit()
})
