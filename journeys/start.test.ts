import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { startBrowser } from './support/a-browser.ts'
import { freePort, startProgram } from './support/program.ts'

let folder: string
let port: number

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'journey-'))
  port = await freePort()
})
afterAll(() => rmSync(folder, { recursive: true }))

/** What a person's `npm start` runs. */
const startVault = () =>
  startProgram('apps/web/host/start.ts', { PORT: String(port), ORVANE_TAVRA_DB: join(folder, 'vault.sqlite') })

it('starts with one command, shows its page without a complaint of the browser, and stops cleanly', async () => {
  const { program, output } = await startVault()
  expect(output()).toContain(`Orvane Tavra is at http://localhost:${port}`)

  const browser = await startBrowser()
  const page = await browser.newDevice()
  await page.goto(`http://127.0.0.1:${port}/some/place`)
  await page.getByRole('heading', { name: 'Sign in' }).waitFor()
  expect(page.url()).toBe(`http://localhost:${port}/some/place`)
  expect(browser.complaints).toEqual([])

  const second = await startVault()
  expect(second.output()).toContain(`Port ${port} is taken.`)
  expect(second.output()).not.toContain(' at ')

  // With the browser's connections still open.
  program.kill('SIGTERM')
  expect(await once(program, 'exit')).toEqual([0, null])
  await browser.close()
})
