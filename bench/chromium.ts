import { chromium } from 'playwright'
import { createServer } from 'vite'
import { findChromium } from '../scripts/chromium.js'

/** Calls a function of one of this folder's modules in a real page, and returns its result. */
export async function callInChromium<Answer>(module: string, name: string, ...values: unknown[]): Promise<Answer> {
  const root = new URL('..', import.meta.url).pathname
  // Vite reads it here. Else the page would get React's version for developers, which takes twice as long.
  process.env.NODE_ENV = 'production'
  const server = await createServer({ root, configFile: false, logLevel: 'error', server: { port: 0, hmr: false } })
  await server.listen()
  const browser = await chromium.launch({ executablePath: findChromium(), args: ['--js-flags=--expose-gc'] })
  try {
    const page = await browser.newPage()
    await page.goto(`${server.resolvedUrls!.local[0]}bench/page.html`)
    const call = { module: `/bench/${module}`, name, values }
    return await page.evaluate(async ({ module, name, values }) => (await import(module))[name](...values), call)
  } finally {
    await browser.close()
    await server.close()
  }
}
