/**
 * What the window gets under the app's private address.
 *
 * Addresses under `/api` are those of the vault server that the app works with now, and every other one is a file of the
 * built web vault. So the page asks its own origin alone, and a change of the server needs no change of the page.
 *
 * Whatever page stands at this origin gets what the window offers the vault, whoever wrote it. So what comes from the
 * server is only ever data: the browser neither shows nor runs it.
 */
import type { DesktopRuntime } from '../runtime/desktop-runtime.ts'
import { APP_SCHEME, isApiPath, isAppUrl } from './app-url.ts'
import { readSiteFile } from './site-files.ts'

/** The runtime takes this only before it is ready. */
export const APP_SCHEME_PRIVILEGES = {
  scheme: APP_SCHEME,
  privileges: { standard: true, secure: true, supportFetchAPI: true, corsEnabled: true, stream: true },
}

/** Answers with these must have no body. */
const STATUSES_WITHOUT_BODY = [204, 205, 304]

/**
 * The page reads the status and the body of an answer, and none of the server's headers. Some would do more than describe
 * it: one deletes what the browser keeps for the vault, another has it ask for a password.
 */
const DATA_HEADERS = {
  'cache-control': 'no-store',
  'content-type': 'application/octet-stream',
  'x-content-type-options': 'nosniff',
}

export interface ServerAddress {
  origin: string
  /** Sent with each request. */
  headers: Record<string, string>
}

interface AppSchemeOptions {
  /** The folder of the built web vault. */
  site: string
  /** Returns the vault server that the page works with, asked for anew at each request. */
  getServer: () => ServerAddress
  fetch: DesktopRuntime['net']['fetch']
}

export function createAppSchemeHandler({ site, getServer, fetch }: AppSchemeOptions) {
  async function answerFile(request: Request, pathname: string): Promise<Response> {
    if (!isReading(request)) return plainText(405, 'Method not allowed')
    try {
      const file = await readSiteFile(site, pathname, fetch).catch((error) => {
        // The page changes its own address without a load. When it is loaded again there, it opens the same place.
        if (!wantsPage(request)) throw error
        return readSiteFile(site, '/', fetch)
      })
      if (request.method !== 'HEAD') return file
      await file.body?.cancel()
      return new Response(null, file)
    } catch {
      return plainText(404, 'Not found')
    }
  }

  async function askServer(request: Request, path: string): Promise<Response> {
    // A window or frame that gets this answer keeps the page that it shows.
    if (wantsPage(request)) return new Response(null, { status: 204 })
    const { method, signal } = request
    // Read before any wait: the server may change meanwhile, and another one mustn't get this request's token.
    const server = getServer()
    const headers = new Headers({ ...Object.fromEntries(request.headers), ...server.headers })
    headers.delete('origin')
    headers.delete('referer')
    try {
      const body = isReading(request) ? undefined : await request.arrayBuffer()
      const answer = await fetch(server.origin + path, {
        method,
        headers,
        body,
        signal,
        // The app's own cache would keep on disk what the page is told to forget.
        cache: 'no-store',
        // So would its cookies stay there, and go to every server on the same host.
        credentials: 'omit',
        // A server could lead the app to other programs on this computer, which let no website in.
        redirect: 'error',
      })
      const hasBody = method !== 'HEAD' && !STATUSES_WITHOUT_BODY.includes(answer.status)
      return new Response(hasBody ? answer.body : null, { status: answer.status, headers: DATA_HEADERS })
    } catch {
      // For the page, the network has failed.
      return Response.error()
    }
  }

  return async (request: Request): Promise<Response> => {
    const url = URL.parse(request.url)
    if (!url || !isAppUrl(url)) return plainText(404, 'Not found')
    const { pathname, search } = url
    return isApiPath(pathname) ? askServer(request, pathname + search) : answerFile(request, pathname)
  }
}

const isReading = ({ method }: Request) => method === 'GET' || method === 'HEAD'

/** Whether the browser is looking for a page to show. Only it asks for one: what the page itself fetches is data. */
const wantsPage = ({ headers }: Request) => headers.get('accept')?.includes('text/html') ?? false

const plainText = (status: number, text: string) =>
  new Response(text, { status, headers: { 'content-type': 'text/plain; charset=utf-8' } })
