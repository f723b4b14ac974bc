/** Sends intents to applications on other servers, over mutual TLS. Each has its own rule for the other certificate. */
import { once } from 'node:events'
import type { IncomingMessage } from 'node:http'
import { type RequestOptions, request } from 'node:https'
import { checkServerIdentity, type PeerCertificate } from 'node:tls'
import { isSanEntry } from '../../../http/peer-identity.ts'
import { readBoundedText } from '../../../lib/bounded-fetch.ts'

export interface AdapterAnswer {
  status: number
  /** Undefined when the answer is no JSON. */
  body?: unknown
}

/** Hands an intent over. Fails when no answer comes, or when `signal` breaks the request off. */
export type SendIntent = (intent: string, signal?: AbortSignal) => Promise<AdapterAnswer>

export interface TransportOptions {
  /** Where the application takes its instructions. */
  url: string
  /** The certificate and key by which the application knows this server, as PEM texts. */
  cert: string | Buffer
  key: string | Buffer
  /** Vouches for the application's own certificate. */
  ca: string | Buffer
  /** How long the connection may be silent. */
  timeoutMs?: number
}

export interface KolTransportOptions extends TransportOptions {
  /** The one name in Kol's certificate, as "DNS:…" or "URI:…". */
  identity: string
}

const TIMEOUT_MS = 15_000
const MAX_ANSWER_BYTES = 16_384

export function createMirelTransport(options: TransportOptions): SendIntent {
  return (intent, signal) => send(intent, options, { signal })
}

export function createKolTransport({ identity, ...options }: KolTransportOptions): SendIntent {
  const address = URL.parse(options.url)
  if (!address) throw new TypeError('Kol deletion needs an exact HTTPS URL')
  const { protocol, username, password, href } = address
  const isExact = protocol === 'https:' && href === options.url && !username && !password && !href.includes('#')
  if (!isExact || !isSanEntry(identity)) throw new TypeError('Kol deletion needs an exact HTTPS URL and SAN identity')
  if (![options.cert, options.key, options.ca].every((part) => part?.length > 0)) {
    throw new TypeError('Kol deletion needs an mTLS certificate, key and CA')
  }

  function isKol(host: string, certificate: PeerCertificate): Error | undefined {
    const wrongHost = checkServerIdentity(host, certificate)
    if (wrongHost || certificate.subjectaltname === identity) return wrongHost
    return new Error('Kol deletion server SAN mismatch')
  }
  return (intent, signal) => send(intent, options, { signal, checkServerIdentity: isKol })
}

async function send(intent: string, transport: TransportOptions, more: RequestOptions): Promise<AdapterAnswer> {
  const { url, cert, key, ca, timeoutMs = TIMEOUT_MS } = transport
  const headers = { 'content-type': 'application/json', 'cache-control': 'no-store' }
  // Other people's deletions wait for this request, so an answer that never ends must not hold them up.
  const limit = AbortSignal.timeout(4 * timeoutMs)
  const signal = more.signal ? AbortSignal.any([limit, more.signal]) : limit
  // A new connection each time: on a reused one, the other end's certificate would not be checked again.
  const options = { method: 'POST', headers, cert, key, ca, timeout: timeoutMs, agent: false, ...more, signal }
  const asked = request(url, options)
  asked.on('timeout', () => asked.destroy(new Error('timeout')))
  let failure: Error | undefined
  asked.on('error', (error) => {
    failure = error
  })
  asked.end(JSON.stringify({ version: 1, intent }))
  // If the other end changes the protocol, neither a response nor an error comes. Only the signal ends the wait then.
  const [response] = (await once(asked, 'response', { signal })) as [IncomingMessage]
  const body = await readBoundedText(response, MAX_ANSWER_BYTES, 'response too large')
  // An answer without a length ends with its connection, so one that was broken off looks complete.
  if (failure) throw failure
  return { status: response.statusCode!, body: parsed(body) }
}

function parsed(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}
