/**
 * Serves the built web vault and hands the vault server its own addresses, so that both share one origin.
 *
 * A request for an address of the server is handed over unchanged. Every other address is a file of the build or, if
 * there is no such file, a place inside the app: the browser gets the app's page, which opens that place.
 */
import { createServer, type IncomingMessage, type RequestListener, type Server, type ServerResponse } from 'node:http'
import { earlierAnswers } from '@orvane-tavra/server'
import { type OwnAddresses, onlyAtOwnNames } from './own-addresses.ts'
import { readStaticFiles, sendStaticFile } from './static-files.ts'

export interface WebHostOptions extends Partial<OwnAddresses> {
  /** The folder of the built web app. */
  files: string
  /** Answers the requests for the vault server. */
  vault: RequestListener
  /**
   * The origin that people use. Browsers at 127.0.0.1 are redirected there, since passkeys need a host name. Without it,
   * this host answers under every name.
   */
  origin?: string
}

const VAULT_PATHS = ['/api', '/healthz', '/mcp', '/v1', '/oidc', '/oauth', '/.well-known']
/** The one address under /oauth that is a page of the app. */
const CONSENT_PAGE = '/oauth/consent'

export function createWebHost({ files, vault, origin, otherOrigins }: WebHostOptions): Server {
  const site = readStaticFiles(files)
  const page = site.get('/index.html')
  if (!page) throw new Error(`no built web app in ${files}`)

  function answerPage(request: IncomingMessage, response: ServerResponse, path: string) {
    for (const [name, value] of Object.entries(PAGE_HEADERS)) response.setHeader(name, value)
    if (request.method !== 'GET' && request.method !== 'HEAD') {
      return response.writeHead(405, { allow: 'GET, HEAD' }).end()
    }
    if (origin && isLoopbackAddress(request)) {
      return response.writeHead(302, { location: new URL(origin).origin + request.url }).end()
    }
    const file = site.get(path)
    if (file) return sendStaticFile(request, response, file)
    // Under /assets/ there are only files, so a missing one is an error. Any other address may be a place in the app.
    if (path.startsWith('/assets/')) return response.writeHead(404, { 'cache-control': 'no-store' }).end()
    sendStaticFile(request, response, page!)
  }

  async function answer(request: IncomingMessage, response: ServerResponse) {
    await earlierAnswers(request, response)
    if (origin?.startsWith('https:')) response.setHeader('strict-transport-security', 'max-age=31536000')
    const path = isForServiceWorker(request) ? '/sw.js' : pathOf(request)
    if (isVaultPath(path)) vault(request, response)
    else answerPage(request, response, path)
  }

  const listener: RequestListener = (request, response) => {
    answer(request, response).catch(() => response.destroy())
  }
  return createServer(origin ? onlyAtOwnNames({ origin, otherOrigins }, listener) : listener)
}

const PAGE_HEADERS = {
  'content-security-policy': "frame-ancestors 'none'",
  'cross-origin-opener-policy': 'same-origin',
  'referrer-policy': 'no-referrer',
  'x-content-type-options': 'nosniff',
}

/** The path exactly as received: a URL parser would resolve `..` first. */
export function pathOf({ url = '/' }: IncomingMessage): string {
  return url.split('?', 1)[0]!
}

export function isVaultPath(path: string): boolean {
  return path !== CONSENT_PAGE && VAULT_PATHS.some((own) => path === own || path.startsWith(`${own}/`))
}

/**
 * True when the browser asks for the script of a service worker, be it to update it.
 *
 * A changed page can leave a worker of its own in the browser, under any name, which answers in place of this host. The
 * browser still updates it from here, so it gets the site's own worker, which replaces it.
 */
function isForServiceWorker({ headers }: IncomingMessage): boolean {
  return headers['service-worker'] === 'script'
}

function isLoopbackAddress({ headers, url }: IncomingMessage): boolean {
  return /^127\.0\.0\.1(:|$)/.test(headers.host ?? '') && url!.startsWith('/')
}
