/** What of a local request goes to the owner's PC, and what of the PC's answer comes back. */
import type { IncomingHttpHeaders, IncomingMessage, OutgoingHttpHeaders } from 'node:http'

/** These speak of one connection, and there is another behind this program. */
const HOP_BY_HOP = new Set([
  'connection',
  'keep-alive',
  'proxy-authenticate',
  'proxy-authorization',
  'proxy-connection',
  'te',
  'trailer',
  'transfer-encoding',
  'upgrade',
])

/** The ticket takes the place of these, or they mean nothing to the PC. */
const OWN = new Set(['host', 'authorization', 'x-api-key', 'api-key', 'cookie'])

/** Anthropic's libraries add their API's version to the base address, and like OpenCode a mark. The PC knows one path. */
const ANTHROPIC_MESSAGES = /^(\/anthropic|\/v1|\/anthropic\/v1)\/messages(\?beta=true)?$/

/** Returns the method, path and headers for the PC. */
export function forwardedRequest({ method, url = '/', headers }: IncomingMessage, bearer: string) {
  const path = ANTHROPIC_MESSAGES.test(url) ? '/anthropic/messages' : url
  const forwarded: OutgoingHttpHeaders = {
    ...endToEndHeaders(headers, OWN),
    authorization: `Bearer ${bearer}`,
    connection: 'close',
    host: 'tavra-pc.invalid',
  }
  // Without its length, a body has to go in chunks. Node does that by itself only for some methods.
  if (headers['transfer-encoding']) forwarded['transfer-encoding'] = 'chunked'
  return { method, path, headers: forwarded }
}

export function endToEndHeaders(headers: IncomingHttpHeaders, without: Set<string> = new Set()): OutgoingHttpHeaders {
  return Object.fromEntries(Object.entries(headers).filter(([name]) => !HOP_BY_HOP.has(name) && !without.has(name)))
}
