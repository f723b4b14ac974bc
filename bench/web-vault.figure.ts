/** What somebody with 10,000 logins waits for in the browser, as the whole page does it. */
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { chromium, type Page } from 'playwright'
import { openVaultServer } from '../apps/server/src/index.ts'
import { CiphertextStore } from '../apps/server/src/store/ciphertext-store.ts'
import { BUILT_SITE, buildSite } from '../apps/web/host/built-site.ts'
import { createWebHost } from '../apps/web/host/web-host.ts'
import { anOwner } from '../journeys/support/an-owner.ts'
import { mailedCode } from '../journeys/support/mailed-code.ts'
import { PASSWORD } from '../journeys/support/person.ts'
import { findChromium } from '../scripts/chromium.js'
import type { Figure } from './compare.ts'

const EMAIL = 'maya@example.org'
const ITEMS = 10_000

/**
 * Starts the vault's server behind the web host, signs up an owner over HTTP, and then fills the
 * vault through the store. The folder has to outlive `close`, as the database lies in it.
 */
async function aLargeVault(folder: string) {
  const store = new CiphertextStore(join(folder, 'vault.sqlite'))
  const vault = await openVaultServer({ env: {}, store, folder })
  // The vault's server doesn't listen on a port here. The host hands it requests as events, so the
  // page and its API share one origin.
  const host = createWebHost({ files: BUILT_SITE, vault: (...request) => vault.server.emit('request', ...request) })
  await once(host.listen(0, '127.0.0.1'), 'listening')
  const origin = `http://127.0.0.1:${(host.address() as AddressInfo).port}`
  const { accountId, session } = await anOwner({ origin, mailedCode: (email) => mailedCode(origin, email) }, EMAIL)

  // Filled without waiting for the disk.
  store.db.exec('PRAGMA synchronous = OFF; PRAGMA journal_mode = MEMORY')
  for (let n = 0; n < ITEMS; n++) {
    const login = {
      type: 'login',
      title: `Login ${n}`,
      username: 'maya',
      password: `tidal-${n}`,
      notes: 'n'.repeat(200),
    }
    // Sealed by the owner's real session, so the page can open the items after signing in. Only
    // the way over HTTP is skipped.
    store.putItem(accountId, `item-${n}`, await session.createItem(session.vaultIds()[0]!, `item-${n}`, login))
  }
  async function close() {
    // The browser's kept connections would otherwise hold the host open.
    host.closeAllConnections()
    host.close()
    await vault.close()
  }
  return { origin, close }
}

/** Returns after how many milliseconds at most the page had drawn what came of a key or click. */
async function slowestReaction(page: Page, act: () => Promise<unknown>): Promise<number> {
  // A handle keeps `found` alive in the page, where the observer goes on updating it during `act`.
  // A plain `evaluate` would return a copy taken before anything happened.
  const slowest = await page.evaluateHandle(() => {
    const found = { ms: 0 }
    const observer = new PerformanceObserver((events) => {
      for (const { duration } of events.getEntries()) found.ms = Math.max(found.ms, duration)
    })
    // 16 ms is the lowest threshold that browsers accept. Without it they leave out events under
    // 104 ms, and a limit of 50 couldn't be checked. When no event reaches 16 ms, the result is 0.
    const keysAndClicks = { type: 'event', durationThreshold: 16 }
    observer.observe(keysAndClicks)
    return found
  })
  await act()
  // The browser reports events a moment after it has drawn.
  await wait(500)
  // Reads the value as it is now, after the last events have come in.
  return (await slowest.jsonValue()).ms
}

/**
 * One visit gives all three figures. The steps build on each other: the search needs the open
 * vault, and the health view is opened while the search is still filled in.
 */
async function measureWaits() {
  await buildSite()
  const folder = mkdtempSync(join(tmpdir(), 'bench-web-vault-'))
  const { origin, close } = await aLargeVault(folder)
  const browser = await chromium.launch({ executablePath: findChromium() })
  const page = await browser.newPage()
  await page.goto(origin)
  await page.getByLabel('Email').fill(EMAIL)
  await page.getByLabel('Vault password').fill(PASSWORD)
  // People type for longer, and the page fetches the rest meanwhile.
  await page.waitForLoadState('networkidle')

  // Covers the click, the sign-in, and loading and opening the vault, until the first entry is
  // visible.
  const startedAt = performance.now()
  await page.getByRole('button', { name: 'Sign in' }).click()
  await page.getByRole('option').first().waitFor()
  const signInMs = performance.now() - startedAt
  // Lets the page finish loading, so that this doesn't slow down the keys typed next.
  await page.waitForLoadState('networkidle')

  const search = page.getByLabel('Search vault')
  // Ten keys, 80 ms apart. The slowest of them counts, not their sum.
  const searchMs = await slowestReaction(page, () => search.pressSequentially('Login 9876', { delay: 80 }))
  // Makes sure that the search worked. Titles run from 0 to 9999, so just one contains "Login
  // 9876". This wait isn't measured.
  await page.getByRole('option', { name: 'Login 9876' }).waitFor()
  const healthMs = await slowestReaction(page, () => page.getByRole('button', { name: 'Health view' }).click())

  // From the outside in: the browser, the servers, then the folder with their database.
  await browser.close()
  await close()
  rmSync(folder, { recursive: true })
  return { signInMs, searchMs, healthMs }
}

let measured: ReturnType<typeof measureWaits> | undefined
/** Measured once for all figures. */
function waits() {
  // Keeps the promise rather than its result, so any figure can come first or run alone, and a
  // failure reaches all that ask.
  measured ??= measureWaits()
  return measured
}

export const figures: Figure[] = [
  {
    name: 'web vault: milliseconds from "Sign in" to the list of 10,000 logins',
    limit: 2000,
    measure: async () => (await waits()).signInMs,
  },
  {
    name: 'web vault: milliseconds until a key typed into the search among them is drawn with what it found',
    limit: 50,
    measure: async () => (await waits()).searchMs,
  },
  {
    name: 'web vault: milliseconds until the health of their passwords is drawn',
    limit: 100,
    measure: async () => (await waits()).healthMs,
  },
]
