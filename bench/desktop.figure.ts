/*
 * Times a whole start of the desktop app up to its sign-in heading against a launch of Chromium
 * that opens the same page, and takes the median of the ratios. A vault server and a web host run
 * in this process, and the app's settings name that host, so both ways lead to one origin. The
 * starts run one after the other, because they reuse the same home and profile folders.
 */
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium, type Page } from 'playwright'
import { createChromiumShell } from '../apps/desktop/chromium-shell/chromium-shell.ts'
import { startDesktop } from '../apps/desktop/src/start-desktop.ts'
import { openVaultServer } from '../apps/server/src/index.ts'
import { BUILT_SITE, buildSite } from '../apps/web/host/built-site.ts'
import { createWebHost } from '../apps/web/host/web-host.ts'
import { findChromium } from '../scripts/chromium.js'
import { type Figure, median } from './compare.ts'

/**
 * Odd, so the median is a ratio that was really measured. The warm-up isn't among them.
 */
const TURNS = 11

const seesSignIn = (page: Page) => page.getByRole('heading', { name: 'Sign in' }).waitFor()

async function measure(): Promise<number> {
  await buildSite()
  const folder = mkdtempSync(join(tmpdir(), 'bench-desktop-'))
  const vault = await openVaultServer({ env: { ORVANE_TAVRA_DB: join(folder, 'vault.sqlite') }, folder })
  const host = createWebHost({ files: BUILT_SITE, vault: (...request) => vault.server.emit('request', ...request) })
  // Port 0 lets the system pick a free one, which is known only once the host listens.
  await once(host.listen(0, '127.0.0.1'), 'listening')
  const origin = `http://127.0.0.1:${(host.address() as AddressInfo).port}`

  const home = join(folder, 'home')
  mkdirSync(join(home, 'vault'), { recursive: true })
  const serverChoice = { mode: 'remote', url: origin }
  writeFileSync(join(home, 'vault/desktop-settings.json'), JSON.stringify({ serverChoice }))

  async function startApp() {
    const startedAt = performance.now()
    const shell = await createChromiumShell({ home, dataFolder: home })
    const desktop = await startDesktop({ runtime: shell.runtime, environment: {}, args: [] })
    await seesSignIn(await shell.page('Orvane Tavra'))
    // Taken before quitting, so closing the app isn't part of its start.
    const ms = performance.now() - startedAt
    await desktop.quit()
    await shell.close()
    return ms
  }

  async function openInBrowser() {
    const startedAt = performance.now()
    // Chromium refuses to run sandboxed as root. Where `getuid` doesn't exist, as on Windows, the
    // comparison is true and the sandbox stays on.
    const options = { executablePath: findChromium(), chromiumSandbox: process.getuid?.() !== 0 }
    const context = await chromium.launchPersistentContext(join(folder, 'profile'), options)
    const [page] = context.pages()
    await page!.goto(origin)
    await seesSignIn(page!)
    const ms = performance.now() - startedAt
    await context.close()
    return ms
  }

  // The first start loads code that a second one in this process finds loaded.
  await startApp()
  await openInBrowser()
  const ratios: number[] = []
  // The app's start is divided by the browser's: 1,200 ms against 1,000 ms gives 1.2, which is
  // within the limit of 1.5.
  for (let turn = 0; turn < TURNS; turn++) ratios.push((await startApp()) / (await openInBrowser()))

  host.closeAllConnections()
  host.close()
  await vault.close()
  rmSync(folder, { recursive: true })
  return median(ratios)
}

export const figures: Figure[] = [
  { name: 'desktop app from its start to the sign-in, to the same page in the same Chromium', limit: 1.5, measure },
]
