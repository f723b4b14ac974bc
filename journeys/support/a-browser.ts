import { type BrowserContextOptions, chromium, type Page } from 'playwright'
import { findChromium } from '../../scripts/chromium.js'

/** The browser's complaint about a refused request. The page may expect the refusal, so it is no fault. */
const REFUSED_REQUEST = /^Failed to load resource: the server responded with a status of 4\d\d/

let addresses = 0

/** A real Chromium. Whatever goes wrong in any of its pages is kept for the test to look at. */
export async function startBrowser() {
  const browser = await chromium.launch({ executablePath: findChromium() })
  const complaints: string[] = []
  /** What left the pages: addresses and bodies. */
  const sent: string[] = []

  function watch(page: Page) {
    page.on('console', (message) => {
      if (message.type() === 'error' && !REFUSED_REQUEST.test(message.text())) complaints.push(message.text())
    })
    page.on('pageerror', (error) => complaints.push(String(error)))
    page.on('request', (request) => sent.push(`${request.url()} ${request.postData() ?? ''}`))
  }

  /** Opens a page on a new device, which has nothing that another device stored. */
  async function newDevice(options: BrowserContextOptions = {}) {
    const context = await browser.newContext({
      permissions: ['clipboard-read', 'clipboard-write'],
      extraHTTPHeaders: { 'x-forwarded-for': `192.0.2.${++addresses}` },
      ...options,
    })
    context.setDefaultTimeout(30_000)
    context.on('page', watch)
    return context.newPage()
  }

  return { newDevice, complaints, sent, close: () => browser.close() }
}
