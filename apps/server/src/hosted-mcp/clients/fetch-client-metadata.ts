/**
 * Fetches the document of a client from an address that a stranger chose.
 *
 * The stranger must not reach the computers around this server through it. So the host's name is resolved once, all its
 * addresses have to be public, and the connection goes to one of exactly these. Redirects aren't followed.
 */
import { Resolver } from 'node:dns/promises'
import { once } from 'node:events'
import type { IncomingMessage } from 'node:http'
import { type Agent, get } from 'node:https'
import { isIPv6, type LookupFunction } from 'node:net'
import { readBoundedText } from '../../lib/bounded-fetch.ts'
import { isPublicAddress } from './public-address.ts'

export interface FetchedDocument {
  /** The HTTP status. Only 200 brings a document: an error page, or the page that tells of a redirect, may look like one. */
  status: number
  /** Empty when the answer had none. */
  contentType: string
  text: string
}

interface FetchOptions {
  /** For everything together: resolving, connecting and reading. */
  timeoutMs?: number
  maxBytes?: number
  /** Returns all addresses of a host. */
  resolve?: (host: string) => Promise<string[]>
  /** Makes the connection. By default it is a new one that nothing else uses. */
  agent?: Agent | false
}

export type FetchClientMetadata = (url: URL) => Promise<FetchedDocument>

const HEADERS = { accept: 'application/json', 'user-agent': 'OrvaneTavra-OAuth/1' }

export async function fetchClientMetadataDocument(
  url: URL,
  { timeoutMs = 5000, maxBytes = 16_384, resolve = addressesOf, agent = false }: FetchOptions = {},
): Promise<FetchedDocument> {
  const ended = new AbortController()
  const { promise: timedOut, reject } = Promise.withResolvers<never>()
  const timer = setTimeout(reject, timeoutMs, new Error('client metadata fetch timed out'))

  async function fetchDocument() {
    const addresses = await resolve(url.hostname)
    if (addresses.length === 0 || !addresses.every(isPublicAddress)) {
      throw new Error('client metadata host is not a public address')
    }
    ended.signal.throwIfAborted()
    const request = get(url, { agent, headers: HEADERS, lookup: always(addresses), signal: ended.signal })
    // The connection may fail again while it is cut below, when nobody waits for it any more.
    request.on('error', () => {})
    const [response] = (await once(request, 'response')) as [IncomingMessage]
    if (response.statusCode !== 200) throw new Error(`client metadata fetch returned ${response.statusCode}`)
    const text = await readBoundedText(response, maxBytes, 'client metadata document is too large')
    return { status: 200, contentType: response.headers['content-type'] ?? '', text }
  }

  try {
    return await Promise.race([fetchDocument(), timedOut])
  } finally {
    clearTimeout(timer)
    ended.abort()
  }
}

/**
 * Asks the name servers directly. The system's own function would keep one of the few threads that also read files busy
 * for as long as a stranger's name server lets it wait.
 */
async function addressesOf(host: string): Promise<string[]> {
  const resolver = new Resolver({ timeout: 2000, tries: 2 })
  const found = await Promise.allSettled([resolver.resolve4(host), resolver.resolve6(host)])
  return found.flatMap((answer) => (answer.status === 'fulfilled' ? answer.value : []))
}

/** Lets the connection go nowhere but to these addresses. */
function always(addresses: readonly string[]): LookupFunction {
  const found = addresses.map((address) => ({ address, family: isIPv6(address) ? 6 : 4 }))
  return (_host, { all }, answer) => {
    if (all) answer(null, found)
    else answer(null, found[0]!.address, found[0]!.family)
  }
}
