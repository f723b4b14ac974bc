/** The Chromium that shows the windows. It starts with the first of them, and its profile lies in the app's folder. */
import { join } from 'node:path'
import { type BrowserContext, chromium, type Page } from 'playwright'
import { findChromium } from '../../../scripts/chromium.js'

export interface Size {
  width: number
  height: number
}

export type Browser = ReturnType<typeof createBrowser>

export function createBrowser({ dataFolder, headless }: { dataFolder: string; headless: boolean }) {
  let starting: Promise<BrowserContext> | undefined

  async function start(viewport: Size) {
    const context = await chromium.launchPersistentContext(join(dataFolder, 'chromium'), {
      executablePath: findChromium(),
      headless,
      viewport: headless ? viewport : null,
      chromiumSandbox: process.getuid?.() !== 0,
    })
    // What a page may do is asked of the app.
    await context.grantPermissions([])
    return context
  }

  /** Returns a page that shows nothing yet. */
  async function openPage(size: Size): Promise<Page> {
    const isFirst = !starting
    starting ??= start(size)
    const context = await starting
    const [first] = context.pages()
    if (isFirst && first) return first
    const page = await context.newPage()
    if (headless) await page.setViewportSize(size)
    return page
  }

  async function close() {
    await (await starting?.catch(() => undefined))?.close()
  }

  return { openPage, close }
}
