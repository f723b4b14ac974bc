/** What a trusted proxy in front of the server says about a request. Without one, only the connection counts. */
import type { IncomingMessage } from 'node:http'
import type { TLSSocket } from 'node:tls'

export function requestProtocol(request: IncomingMessage, trustProxy = false): 'http' | 'https' {
  const forwarded = trustProxy ? firstEntry(request, 'x-forwarded-proto').toLowerCase() : ''
  if (forwarded === 'http' || forwarded === 'https') return forwarded
  return (request.socket as TLSSocket).encrypted ? 'https' : 'http'
}

/** The caller's address, by which attempts are counted. */
export function clientIp(request: IncomingMessage, { trustProxy = false }: { trustProxy?: boolean }): string {
  const forwarded = trustProxy ? firstEntry(request, 'x-forwarded-for') : ''
  return forwarded || request.socket.remoteAddress || 'unknown'
}

function firstEntry(request: IncomingMessage, header: string): string {
  const [first = ''] = String(request.headers[header] ?? '').split(',', 1)
  return first.trim()
}
