import { randomUUID } from 'node:crypto'
import { readdirSync, readFileSync } from 'node:fs'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { extname, join, sep } from 'node:path'
import { brotliCompressSync, constants } from 'node:zlib'

const TYPES: Record<string, string> = {
  '.css': 'text/css; charset=utf-8',
  '.html': 'text/html; charset=utf-8',
  '.ico': 'image/x-icon',
  '.js': 'text/javascript; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.png': 'image/png',
  '.svg': 'image/svg+xml',
  '.txt': 'text/plain; charset=utf-8',
  '.wasm': 'application/wasm',
  '.webmanifest': 'application/manifest+json',
  '.woff2': 'font/woff2',
}
const ALREADY_COMPRESSED = ['.png', '.woff2']

interface StaticFile {
  headers: Record<string, string>
  body: Buffer
  brotli: Buffer | null
}

/** Reads every file under `folder`, by its address. They stay in memory, so that a new build can't take them away. */
export function readStaticFiles(folder: string): Map<string, StaticFile> {
  const names = readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name).slice(folder.length + 1))
  return new Map(names.map((name) => [`/${name.split(sep).join('/')}`, staticFile(folder, name)]))
}

function staticFile(folder: string, name: string): StaticFile {
  const body = readFileSync(join(folder, name))
  const type = extname(name)
  // The build gives the files under assets/ names that no earlier build had, so new content gets a new address.
  const isNamedAnew = name.startsWith(`assets${sep}`)
  return {
    headers: {
      'content-type': TYPES[type] ?? 'application/octet-stream',
      'cache-control': isNamedAnew ? 'public, max-age=31536000, immutable' : 'no-cache',
      // New at each start. A tag that follows from the content could be given to a changed file too, by somebody who has
      // the server for a while. This host would then confirm that file to every browser that kept it.
      etag: `"${randomUUID()}"`,
    },
    body,
    brotli: ALREADY_COMPRESSED.includes(type) ? null : compress(body),
  }
}

function compress(body: Buffer): Buffer {
  return brotliCompressSync(body, { params: { [constants.BROTLI_PARAM_QUALITY]: 8 } })
}

export function sendStaticFile(request: IncomingMessage, response: ServerResponse, file: StaticFile, status = 200) {
  const isKnown = status === 200 && request.headers['if-none-match'] === file.headers.etag
  const takesBrotli = /\bbr\b/.test(String(request.headers['accept-encoding'] ?? ''))
  const body = takesBrotli && file.brotli ? file.brotli : file.body
  if (file.brotli) response.setHeader('vary', 'accept-encoding')
  if (body === file.brotli) response.setHeader('content-encoding', 'br')
  response.writeHead(
    isKnown ? 304 : status,
    isKnown ? file.headers : { ...file.headers, 'content-length': body.length },
  )
  response.end(isKnown || request.method === 'HEAD' ? undefined : body)
}
