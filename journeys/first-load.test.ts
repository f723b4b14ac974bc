import { expect, it } from 'vitest'
import { aVaultAndBrowser } from './support/a-vault-and-browser.ts'

const journey = aVaultAndBrowser()

/** What the first screen needs. Everything else comes while the person types. */
const FIRST_SCRIPTS = /\/(boot-prefs|index|accounts)-\w+\.js$/

it('lets people type before more than 110 kB of script have come', async () => {
  const { browser, vault } = journey
  const page = await browser.newDevice()
  const sizes: Promise<number>[] = []
  await page.route('**/*.js', (route) => {
    // Every other script stays on its way.
    if (FIRST_SCRIPTS.test(route.request().url())) return route.continue()
  })
  page.on('requestfinished', (request) => {
    if (request.resourceType() === 'script') sizes.push(request.sizes().then((size) => size.responseBodySize))
  })
  await page.goto(vault.origin, { waitUntil: 'commit' })
  await page.getByLabel('Email').fill('maya@example.org')
  const total = (await Promise.all(sizes)).reduce((sum, size) => sum + size, 0)
  expect(total).toBeGreaterThan(0)
  // The last journey of start.test.ts leaves a build for development behind, which is larger.
  expect(total, 'build the web app anew before this journey').toBeLessThan(110_000)
})

it('asks for no script and no style a second time', async () => {
  const { browser, vault } = journey
  const page = await browser.newDevice()
  await page.goto(vault.origin, { waitUntil: 'networkidle' })
  await page.reload({ waitUntil: 'networkidle' })
  const fetched = await page.evaluate(() => {
    const resources = performance.getEntriesByType('resource') as PerformanceResourceTiming[]
    return resources.filter(({ transferSize }) => transferSize > 0).map(({ name }) => new URL(name).pathname)
  })
  expect(fetched.filter((name) => /\.(js|css)$/.test(name))).toEqual([])
})
