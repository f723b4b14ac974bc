import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium } from 'playwright'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { findChromium } from '../scripts/chromium.js'

let folder: string
let port: number

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'journey-'))
  const probe = createServer().listen(0, '127.0.0.1')
  await once(probe, 'listening')
  port = (probe.address() as AddressInfo).port
  await once(probe.close(), 'close')
})
afterAll(() => rmSync(folder, { recursive: true }))

/** What a person's `npm start` runs, until its address answers. */
async function startVault() {
  const env = { ...process.env, PORT: String(port), ORVANE_TAVRA_DB: join(folder, 'vault.sqlite'), NODE_ENV: '' }
  const vault = spawn(process.execPath, ['apps/web/host/start.ts'], { env, stdio: ['ignore', 'pipe', 'pipe'] })
  let output = ''
  for (const stream of [vault.stdout, vault.stderr]) {
    stream.setEncoding('utf8').on('data', (text) => {
      output += text
    })
  }
  const ended = once(vault, 'close')
  while (!output.includes('Ctrl+C stops it') && vault.exitCode === null) {
    await Promise.race([ended, once(vault.stdout, 'data')])
  }
  return { vault, output: () => output }
}

it('starts with one command, shows its page without a complaint of the browser, and stops cleanly', async () => {
  const { vault, output } = await startVault()
  expect(output()).toContain(`Orvane Tavra is at http://localhost:${port}`)

  const browser = await chromium.launch({ executablePath: findChromium() })
  const page = await browser.newPage()
  const complaints: string[] = []
  page.on('console', (message) => message.type() === 'error' && complaints.push(message.text()))
  page.on('pageerror', (error) => complaints.push(error.message))
  await page.goto(`http://127.0.0.1:${port}/some/place`)
  await page.getByText('The vault server is running.').waitFor()
  expect(page.url()).toBe(`http://localhost:${port}/some/place`)
  expect(complaints).toEqual([])

  const second = await startVault()
  expect(second.output()).toContain(`Port ${port} is taken.`)
  expect(second.output()).not.toContain(' at ')

  // With the browser's connections still open.
  vault.kill('SIGTERM')
  expect(await once(vault, 'exit')).toEqual([0, null])
  await browser.close()
})
