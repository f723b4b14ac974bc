/** The files of the built web vault, as the window gets them. */
import { realpath, stat } from 'node:fs/promises'
import { extname, isAbsolute, join, relative, sep } from 'node:path'
import { pathToFileURL } from 'node:url'
import { HIBP_ORIGIN, serialiseCsp } from '@orvane-tavra/web-core/egress'
import type { DesktopRuntime } from '../runtime/desktop-runtime.ts'

export const CSP = serialiseCsp({
  'default-src': ["'self'"],
  'script-src': ["'self'", "'wasm-unsafe-eval'"],
  'style-src': ["'self'"],
  'img-src': ["'self'", 'data:', 'blob:'],
  'font-src': ["'self'", 'data:'],
  'connect-src': ["'self'", HIBP_ORIGIN],
  'object-src': ["'none'"],
  'base-uri': ["'none'"],
  'form-action': ["'none'"],
  'frame-src': ["'none'"],
  'frame-ancestors': ["'none'"],
})

const TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.ico': 'image/x-icon',
  '.woff': 'font/woff',
  '.woff2': 'font/woff2',
  '.wasm': 'application/wasm',
}

/** Fails when the path names no file of the site. `fetch` is the runtime's: it can read files inside a packed app too. */
export async function readSiteFile(
  site: string,
  pathname: string,
  fetch: DesktopRuntime['net']['fetch'],
): Promise<Response> {
  const file = await findFile(site, pathname)
  const { ok, status, headers: own, body } = await fetch(pathToFileURL(file).href)
  if (!ok) throw new Error('the file could not be read')
  const headers = new Headers(own)
  const type = TYPES[extname(file)]
  if (type) headers.set('content-type', type)
  headers.set('content-security-policy', CSP)
  headers.set('x-content-type-options', 'nosniff')
  return new Response(body, { status, headers })
}

async function findFile(site: string, pathname: string): Promise<string> {
  const path = assetPath(site, pathname)
  if (!path) throw new Error('no path of the site')
  // A link inside the folder may lead out of it.
  const [folder, file] = await Promise.all([realpath(site), realpath(path)])
  if (!within(folder, file) || !(await stat(file)).isFile()) throw new Error('no file of the site')
  return file
}

/** Returns the file that a request's path names, whether or not it exists. Null when the path can't name one. */
export function assetPath(root: string, pathname: string): string | null {
  let path: string
  try {
    path = decodeURIComponent(pathname)
  } catch {
    return null
  }
  const parts = path.split('/').filter(Boolean)
  if (/[\\\0]/.test(path) || parts.includes('.') || parts.includes('..')) return null
  const file = join(root, ...(parts.length > 0 ? parts : ['index.html']))
  return within(root, file) ? file : null
}

/** Whether the path lies inside the folder. The folder itself doesn't. */
export function within(folder: string, path: string): boolean {
  const way = relative(folder, path)
  return way !== '' && way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way)
}
