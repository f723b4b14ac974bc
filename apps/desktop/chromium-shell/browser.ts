/**
 * The Chromium that shows the windows. It starts with the first of them, and its profile lies in the app's folder, so that
 * what a page has stored is there at the next start.
 */
import { execFile } from 'node:child_process'
import { mkdir, readFile, readlink, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout } from 'node:timers/promises'
import { type BrowserContext, chromium, type Page } from 'playwright'
import { findChromium } from '../../../scripts/chromium.js'

/** Opens a window without tabs and address bar. */
const AS_APP = '--app=data:text/html,'

/** For a browser that needs a window of which people should see as little as can be. */
export const SMALLEST_WINDOW = [AS_APP, '--window-position=0,0', '--window-size=1,1']

export interface Size {
  width: number
  height: number
}

export type Browser = ReturnType<typeof createBrowser>

export function createBrowser({ dataFolder, headless }: { dataFolder: string; headless: boolean }) {
  const executablePath = findChromium()
  if (!executablePath) throw new Error('Chromium is missing: install it, or name its program in the variable CHROMIUM.')
  const profile = join(dataFolder, 'chromium')
  const isSandboxed = process.getuid?.() !== 0
  const own = new WeakSet<Page>()
  let running: Promise<BrowserContext> | undefined
  let opening: Promise<Page> | undefined
  let isClosed = false

  async function start({ width, height }: Size): Promise<BrowserContext> {
    await freeProfile(profile)
    await keepNothingTyped(profile)
    // An app that was ended while it still started must leave nothing behind.
    if (isClosed) throw new Error('The app has ended.')
    const context = await chromium.launchPersistentContext(profile, {
      executablePath,
      headless,
      args: headless ? [] : [AS_APP, `--window-size=${width},${height}`],
      // It would tell people that a test drives their browser.
      ignoreDefaultArgs: headless ? [] : ['--enable-automation'],
      viewport: headless ? { width, height } : null,
      chromiumSandbox: isSandboxed,
      // The app decides what a signal does. The browser ends with this process in any case.
      handleSIGINT: false,
      handleSIGTERM: false,
      handleSIGHUP: false,
    })
    // Closing its last window ends a browser that people see.
    context.on('close', () => {
      running = undefined
    })
    context.on('page', closeUnasked)
    // Nothing is allowed until the app has been asked.
    await context.grantPermissions([])
    if (!headless) await leaveToPerson(context)
    return context
  }

  /** Closes what a page has opened past the app: a link with the Ctrl key held, for example. */
  async function closeUnasked(page: Page) {
    await opening?.catch(() => {})
    if (!own.has(page)) await page.close()
  }

  async function open(size: Size): Promise<Page> {
    const isFirst = !running
    running ??= start(size).catch((error) => {
      running = undefined
      throw error
    })
    const context = await running
    const [first] = context.pages()
    const page = isFirst && first ? first : await openAnother(context)
    own.add(page)
    if (!isFirst) await resize(page, size)
    return page
  }

  /** A page that Playwright opens gets tabs and an address bar, and people may type their vault password into that. */
  async function openAnother(context: BrowserContext): Promise<Page> {
    if (headless) return context.newPage()
    const opened = context.waitForEvent('page')
    // Started once more, the program only tells the browser that runs already.
    execFile(
      executablePath!,
      [`--user-data-dir=${profile}`, AS_APP, ...(isSandboxed ? [] : ['--no-sandbox'])],
      () => {},
    )
    return opened
  }

  async function resize(page: Page, { width, height }: Size) {
    if (headless) return page.setViewportSize({ width, height })
    const session = await page.context().newCDPSession(page)
    const { windowId } = await session.send('Browser.getWindowForTarget')
    await session.send('Browser.setWindowBounds', { windowId, bounds: { width, height } })
    await session.detach()
  }

  /** Opens a page that shows nothing yet. */
  function openPage(size: Size): Promise<Page> {
    opening = open(size)
    return opening
  }

  async function close() {
    isClosed = true
    const context = await running?.catch(() => undefined)
    await context?.close()
  }

  return { openPage, resize, close }
}

/** Downloads and questions of a page are otherwise for the test that drives it. */
async function leaveToPerson(context: BrowserContext) {
  context.on('dialog', () => {})
  const session = await context.newCDPSession(context.pages()[0]!)
  await session.send('Browser.setDownloadBehavior', { behavior: 'default' })
  await session.detach()
}

/** Otherwise the browser offers to save the vault password, and keeps other text that people type, readable on disk. */
async function keepNothingTyped(profile: string) {
  const file = join(profile, 'Default/Preferences')
  const saved = await readFile(file, 'utf8')
    .then(JSON.parse)
    .catch(() => ({}))
  const autofill = { ...saved.autofill, profile_enabled: false, credit_card_enabled: false }
  await mkdir(join(profile, 'Default'), { recursive: true, mode: 0o700 })
  await writeFile(file, JSON.stringify({ ...saved, credentials_enable_service: false, autofill }))
}

const PATIENCE_MS = 5000

/** Makes way for the next browser when the app has crashed: the last one ends by itself, a moment later. */
async function freeProfile(profile: string) {
  // Chromium notes there which process uses the profile.
  const lock = join(profile, 'SingletonLock')
  const holder = await readlink(lock).catch(() => null)
  if (!holder) return
  const id = Number(holder.split('-').at(-1))
  for (let waited = 0; isRunning(id); waited += 20) {
    if (waited > PATIENCE_MS) return
    await setTimeout(20)
  }
  // It may be from a computer of another name, and Chromium would respect that for ever.
  await rm(lock, { force: true })
}

function isRunning(id: number) {
  try {
    return process.kill(id, 0)
  } catch {
    return false
  }
}
