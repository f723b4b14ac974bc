/**
 * The computer's clipboard, which Node can't reach: a page of a browser does it.
 *
 * That is the page of the window that people see. While none is open, or its page hangs, a browser starts for the clipboard
 * alone. Its window is as small as can be, and gone again at once.
 */
import { setTimeout } from 'node:timers/promises'
import { chromium, type Page } from 'playwright'
import { findChromium } from '../../../scripts/chromium.js'
import type { DesktopRuntime } from '../src/runtime/desktop-runtime.ts'
import { SMALLEST_WINDOW } from './browser.ts'

const PATIENCE_MS = 1000
const RIGHTS = ['clipboard-read', 'clipboard-write']
/** Only a page with a secure address may use the clipboard. This one is never looked up. */
const OWN_PAGE = 'https://clipboard.invalid/'

export function createClipboard(shownPage: () => Page | undefined): DesktopRuntime['clipboard'] {
  async function run(expression: string): Promise<string> {
    const shown = shownPage()
    const done = shown && runBeside(shown, expression).catch(() => undefined)
    const value = await Promise.race([done, setTimeout(PATIENCE_MS, undefined, { ref: false })])
    return typeof value === 'string' ? value : runAlone(expression)
  }

  return {
    readText: () => run('navigator.clipboard.readText()'),
    async writeText(text) {
      await run(`navigator.clipboard.writeText(${JSON.stringify(text)}).then(() => '')`)
    },
  }
}

/** Runs it in a world of its own, since the page itself may not read the clipboard. */
async function runBeside(page: Page, expression: string): Promise<unknown> {
  const session = await page.context().newCDPSession(page)
  const allow = (name: string, setting: 'granted' | 'denied') =>
    session.send('Browser.setPermission', { permission: { name }, setting })
  try {
    const { frameTree } = await session.send('Page.getFrameTree')
    const world = { frameId: frameTree.frame.id, worldName: 'tavraClipboard' }
    const { executionContextId } = await session.send('Page.createIsolatedWorld', world)
    for (const right of RIGHTS) await allow(right, 'granted')
    const call = { expression, contextId: executionContextId, awaitPromise: true, returnByValue: true }
    return (await session.send('Runtime.evaluate', call)).result.value
  } finally {
    await allow('clipboard-read', 'denied')
    await session.detach()
  }
}

async function runAlone(expression: string): Promise<string> {
  const context = await chromium.launchPersistentContext('', {
    executablePath: findChromium()!,
    headless: false,
    args: SMALLEST_WINDOW,
    viewport: null,
    permissions: RIGHTS,
    chromiumSandbox: process.getuid?.() !== 0,
  })
  try {
    const [page] = context.pages()
    await page!.route(OWN_PAGE, (route) => route.fulfill({ contentType: 'text/html', body: '' }))
    await page!.goto(OWN_PAGE)
    return await page!.evaluate(expression)
  } finally {
    await context.close()
  }
}
