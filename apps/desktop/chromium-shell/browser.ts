/**
 * The Chromium that shows the windows. It starts with the first of them, and its profile lies in the app's folder, so that
 * what a page has stored is there at the next start.
 */
import { join } from 'node:path'
import { type BrowserContext, chromium, type Page } from 'playwright'
import { findChromium } from '../../../scripts/chromium.js'

export interface Size {
  width: number
  height: number
}

export type Browser = ReturnType<typeof createBrowser>

export function createBrowser({ dataFolder, headless }: { dataFolder: string; headless: boolean }) {
  const own = new Set<Page>()
  let running: Promise<BrowserContext> | undefined
  let opening: Promise<Page> | undefined

  async function start({ width, height }: Size): Promise<BrowserContext> {
    const context = await chromium.launchPersistentContext(join(dataFolder, 'chromium'), {
      executablePath: findChromium(),
      headless,
      // A window without tabs and address bar.
      args: headless ? [] : ['--app=about:blank', `--window-size=${width},${height}`],
      viewport: headless ? { width, height } : null,
      chromiumSandbox: process.getuid?.() !== 0,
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
    return context
  }

  /** Closes what a page has opened past the app: a link with the Ctrl key held, for example. */
  async function closeUnasked(page: Page) {
    await opening?.catch(() => {})
    if (!own.has(page)) await page.close()
  }

  async function open(size: Size): Promise<Page> {
    const isFirst = !running
    running ??= start(size)
    const context = await running
    const [first] = context.pages()
    const page = isFirst && first ? first : await context.newPage()
    own.add(page)
    if (!isFirst) await resize(page, size)
    return page
  }

  async function resize(page: Page, size: Size) {
    if (headless) await page.setViewportSize(size)
  }

  /** Opens a page that shows nothing yet. */
  function openPage(size: Size): Promise<Page> {
    opening = open(size)
    return opening
  }

  async function close() {
    const context = await running?.catch(() => undefined)
    await context?.close()
  }

  return { openPage, resize, close }
}
