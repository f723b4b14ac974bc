import type { IncomingMessage } from 'node:http'
import { finished } from 'node:stream/promises'

/** Reads a whole body, or throws `tooLarge()` as soon as it is longer. The rest is left to whoever answers. */
export async function readBody(request: IncomingMessage, maxBytes: number, tooLarge: () => Error) {
  const { 'content-length': declared = maxBytes } = request.headers
  if (Number(declared) > maxBytes) throw tooLarge()
  // A body may come byte by byte, and kept like that, each of them would take half a kilobyte.
  const body = Buffer.allocUnsafe(Number(declared))
  let length = 0
  // The end of this loop mustn't end the connection: the app still has to read why it is refused.
  for await (const chunk of request.iterator({ destroyOnReturn: false })) {
    if (length + chunk.length > maxBytes) throw tooLarge()
    length += chunk.copy(body, length)
  }
  return body.subarray(0, length)
}

/** Reads what is left of a request and forgets it. */
export async function discardRest(request: IncomingMessage): Promise<void> {
  request.resume()
  await finished(request, { writable: false }).catch(() => {})
}

export function isJson({ headers }: IncomingMessage): boolean {
  return /^application\/json\s*(?:;|$)/i.test(headers['content-type'] ?? '')
}
