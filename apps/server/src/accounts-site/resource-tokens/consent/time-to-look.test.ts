/** What a person's presses do on the page, in a real browser. */
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { type Browser, type BrowserContextOptions, chromium } from 'playwright'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { findChromium } from '../../../../../../scripts/chromium.js'
import { authorizePath, type ResourceSite, startResourceSite } from '../test/resource-site.ts'

let site: ResourceSite
let browser: Browser
let stranger: Awaited<ReturnType<typeof startStranger>>
beforeAll(async () => {
  site = await startResourceSite()
  browser = await chromium.launch({ executablePath: findChromium() })
  stranger = await startStranger()
})
afterAll(async () => {
  await browser.close()
  stranger.stop()
  await site.stop()
})

/** A website whose whole page is a button that leads to the question. It is also the program that asks. */
async function startStranger() {
  const server = createServer((_request, response) => {
    const style = 'position: fixed; inset: 0; width: 100%; height: 100%'
    const page = `<title>Play</title><button style="${style}" onclick="location.href = '${question}'">Play</button>`
    response.setHeader('content-type', 'text/html').end(page)
  }).listen(0, '127.0.0.1')
  await once(server, 'listening')
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const redirect_uri = `${origin}/cb`
  const question = site.url + authorizePath(await site.client({ redirect_uris: [redirect_uri] }), { redirect_uri })
  return { origin, question, stop: () => server.close() }
}

/** Opens the question to somebody who is signed in. */
async function openQuestion(email: string, options?: BrowserContextOptions) {
  const context = await browser.newContext(options)
  const [name = '', value = ''] = (await site.person(email)).headers.cookie.split('=')
  await context.addCookies([{ name, value, domain: '127.0.0.1', path: '/', secure: true }])
  const page = await context.newPage()
  await page.goto(stranger.question)
  return { page, allow: page.getByRole('button', { name: 'Allow' }) }
}

it('takes a yes from nobody who has had no second to see the question', async () => {
  const { page, allow } = await openQuestion('ada@example.org')
  const { x, y, width, height } = (await allow.boundingBox())!
  const press = () => page.mouse.click(x + width / 2, y + height / 2)
  // On a busy machine, a second could pass between two presses.
  await page.clock.install({ time: 0 })
  await page.clock.pauseAt(1000)

  await page.goto(stranger.origin)
  await press()
  await page.waitForURL(stranger.question)
  await page.clock.runFor(999)
  await press()
  expect(await allow.isEnabled()).toBe(false)
  await page.clock.runFor(1)
  expect(await allow.isEnabled()).toBe(true)

  // By keyboard: somebody leaves the window, comes back, and finds the button where it was.
  await allow.focus()
  await page.evaluate(() => window.dispatchEvent(new Event('focus')))
  await page.keyboard.press('Enter')
  expect(await allow.isEnabled()).toBe(false)
  await page.clock.runFor(1000)
  await page.keyboard.press('Enter')
  await page.waitForURL(/\/cb\?code=/)
})

it('takes only a no where no script runs, and says so', async () => {
  const { page, allow } = await openQuestion('ben@example.org', { javaScriptEnabled: false })
  expect(await allow.isEnabled()).toBe(false)
  expect(await page.getByText('let your browser run scripts').isVisible()).toBe(true)
  await page.getByRole('button', { name: 'Deny' }).click()
  await page.waitForURL(/\/cb\?error=access_denied/)
})
