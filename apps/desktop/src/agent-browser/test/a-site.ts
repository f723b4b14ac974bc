/** A website of its own on this computer, as its server sees it. */
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'

export interface SiteRequest {
  method: string
  path: string
  query: URLSearchParams
  body: URLSearchParams
  isSignedIn: boolean
}

/** A page, or where the site leads on. With `signsIn` the browser gets the cookie for it. */
export type SiteAnswer = string | { to: string; signsIn?: true } | { html: string; signsIn: true }

/** `host` is "127.0.0.1" or "localhost", which are two sites to a browser. */
export async function aSite(answer: (request: SiteRequest) => SiteAnswer, host = '127.0.0.1') {
  /** What might have changed something. */
  const arrived: string[] = []
  const server = createServer(async (request, response) => {
    const { method = '', url = '', headers } = request
    const text = Buffer.concat(await request.toArray()).toString()
    const { pathname, searchParams } = new URL(url, 'http://site')
    const path = decodeURIComponent(pathname)
    if (method !== 'GET') arrived.push(`${path} ${text}`)
    const name = `in${(server.address() as AddressInfo).port}`
    const isSignedIn = headers.cookie?.includes(`${name}=1`) === true
    const given = answer({ method, path, query: searchParams, body: new URLSearchParams(text), isSignedIn })
    if (typeof given !== 'string' && given.signsIn) response.setHeader('set-cookie', `${name}=1; path=/`)
    if (typeof given === 'object' && 'to' in given) return response.writeHead(303, { location: given.to }).end()
    const html = typeof given === 'string' ? given : given.html
    response.setHeader('content-type', 'text/html; charset=utf-8').end(html)
  })
  // Chromium keeps connections open, on which nobody asks any more.
  server.keepAliveTimeout = 1
  server.listen(0, host)
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  return {
    origin: `http://${host}:${port}`,
    arrived,
    close() {
      server.closeAllConnections()
      server.close()
    },
  }
}
