/*
 * Starts a local HTTP server and a Chromium with one page, and hands out functions that show
 * markup there, run scripts in it and wait for what it posts. `show` swaps the markup and charset
 * that the request handler reads, renews the promise for a post, and only then navigates. `call`
 * sends controller methods through `run`, which evaluates them in an isolated world.
 */
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { type Browser, chromium } from 'playwright'
import { findChromium } from '../../../../../../scripts/chromium.js'
import { callPage, type PageMethod, type PageMethods } from '../page-controller.ts'

/** A Chromium for pages under test, and a site that takes whatever they send. */
export async function openPages() {
  let html: string | Buffer = ''
  let charset = 'utf-8'
  let arrived = Promise.withResolvers<string>()
  const server = createServer(async (request, response) => {
    // Latin-1 maps each byte to one character, so a body in another charset stays comparable byte
    // by byte.
    const body = Buffer.concat(await request.toArray()).toString('latin1')
    if (request.method === 'POST') {
      arrived.resolve(body)
      // The page stays.
      return response.writeHead(204).end()
    }
    response.setHeader('content-type', `text/html; charset=${charset}`).end(html)
  }).listen(0, '127.0.0.1')
  await once(server, 'listening')
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const browser: Browser = await chromium.launch({ executablePath: findChromium() })
  const page = await browser.newPage()
  const session = await page.context().newCDPSession(page)

  /** Runs a script as the app does, in a world of its own. */
  async function run(expression: string): Promise<string> {
    // Navigation discards the contexts of the old document, so the ids are asked for anew with
    // each run.
    const { frameTree } = await session.send('Page.getFrameTree')
    const world = { frameId: frameTree.frame.id, worldName: 'controller' }
    const { executionContextId: contextId } = await session.send('Page.createIsolatedWorld', world)
    const { result, exceptionDetails } = await session.send('Runtime.evaluate', { expression, contextId })
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description)
    // An empty value makes `callPage` send the call again together with the controller.
    return result.value
  }

  return {
    origin,
    page,
    async show(text: string | Buffer, path = '/', encoding = 'utf-8') {
      html = text
      charset = encoding
      arrived = Promise.withResolvers()
      await page.goto(origin + path)
    },
    run,
    call: <Method extends PageMethod>(method: Method, args: Parameters<PageMethods[Method]>, document?: string) =>
      callPage({ call: run }, method, args, document),
    /** What a form has sent. */
    sent: () => arrived.promise,
    async close() {
      await browser.close()
      // Connections that are kept alive would otherwise hold up the end of the server.
      server.closeAllConnections()
      server.close()
    },
  }
}
