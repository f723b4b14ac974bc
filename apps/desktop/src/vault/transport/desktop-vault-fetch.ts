/**
 * The only way in which the main process's own vault reaches the vault server.
 *
 * The server is fixed when the transport is made. Whatever the server does, it costs the main process no more than a few
 * requests at a time, so many bytes and so much time, and nothing but its status and the bytes of its answer gets through.
 */
import { isWithin } from '../../lib/plain-records.ts'
import { unlessAborted } from '../../lib/unless-aborted.ts'

const MAX_BYTES = 16 * 1024 * 1024
const MAX_PENDING = 16
const MAX_TIMEOUT_MS = 120_000
/** A feed of 10,000 records has some 220,000. Millions of them would take the main process more than a second to read. */
const MAX_PARTS = 300_000

const ANSWER_HEADERS = { 'content-type': 'application/json', 'cache-control': 'no-store' }
/** By number: a name may lead elsewhere. */
const LOOPBACK = ['127.0.0.1', '[::1]']
const STATUSES_WITHOUT_BODY = [204, 205]
const [COMMA, BRACKET, BRACE] = Buffer.from(',[{')

export interface DesktopVaultFetch {
  (url: string, init?: RequestInit): Promise<Response>
  /** Ends every request under way. Each of them fails. */
  cancelAll(): void
}

interface TransportOptions {
  /** The vault server: over HTTPS, or on this computer. */
  origin: string
  fetchImpl?: (url: string, init: RequestInit) => Promise<Response>
  /** For the body of a request and for that of its answer. */
  maxBytes?: number
  /** One more request is refused, never queued. */
  maxPending?: number
  /** For the whole request, until the last byte of its answer. */
  timeoutMs?: number
}

export function createDesktopVaultFetch({
  origin,
  fetchImpl = fetch,
  maxBytes = MAX_BYTES,
  maxPending = MAX_PENDING,
  timeoutMs = 30_000,
}: TransportOptions): DesktopVaultFetch {
  const server = URL.parse(origin)
  if (!server) throw new TypeError('Trusted vault origin required')
  const areLimitsValid =
    isWithin(maxBytes, MAX_BYTES) && isWithin(maxPending, MAX_PENDING) && isWithin(timeoutMs, MAX_TIMEOUT_MS)
  if (!isServerOrigin(server) || !areLimitsValid) throw new TypeError('Trusted vault transport required')

  const pending = new Set<AbortController>()

  /** Returns the address of a request, as it is sent. */
  function requestUrl(text: string): string {
    const url = new URL(text)
    const isAllowed =
      url.origin === server!.origin && !url.username && !url.password && url.pathname.startsWith('/api/')
    if (!isAllowed || url.href.includes('#')) throw new Error('not a request to the vault server')
    return url.href
  }

  async function request(url: string, { signal, ...init }: RequestInit = {}): Promise<Response> {
    const address = requestUrl(url)
    if (pending.size >= maxPending) throw new Error('too many requests')
    assertBody(init.body, maxBytes)
    signal?.throwIfAborted()

    const controller = new AbortController()
    const cancel = () => controller.abort()
    const timer = setTimeout(cancel, timeoutMs)
    timer.unref()
    signal?.addEventListener('abort', cancel)
    pending.add(controller)
    try {
      const sent = { ...init, redirect: 'error', signal: controller.signal } as const
      return await unlessAborted(controller.signal, answerTo(fetchImpl(address, sent), maxBytes, controller.signal))
    } finally {
      // Also ends an answer that was refused. A connection whose answer has arrived stays open for the next request.
      cancel()
      clearTimeout(timer)
      signal?.removeEventListener('abort', cancel)
      pending.delete(controller)
    }
  }

  return Object.assign(
    (url: string, init?: RequestInit) =>
      request(url, init).catch(() => {
        throw new Error('Vault service unavailable.')
      }),
    {
      cancelAll() {
        for (const controller of pending) controller.abort()
      },
    },
  )
}

function isServerOrigin({ protocol, hostname, origin, href }: URL): boolean {
  const isPrivate = protocol === 'https:' || (protocol === 'http:' && LOOPBACK.includes(hostname))
  // Anything else in the address makes it longer: a password, a path, a query.
  return isPrivate && href === `${origin}/`
}

function assertBody(body: unknown, maxBytes: number) {
  if (body === undefined || body === null) return
  if (typeof body !== 'string' || Buffer.byteLength(body) > maxBytes) throw new Error('request body refused')
}

/** Returns a new answer with the status and the bytes of the server's, and with nothing else of it. */
async function answerTo(sent: Promise<Response>, maxBytes: number, signal: AbortSignal): Promise<Response> {
  const { status, headers, body } = await sent
  const reader = body?.getReader()
  const close = () => void reader?.cancel().catch(() => {})
  signal.addEventListener('abort', close)
  if (signal.aborted) close()

  if (status >= 300 && status < 400) throw new Error('redirects are never followed')
  const length = headers.get('content-length')
  if (length !== null && !(/^\d+$/.test(length) && Number(length) <= maxBytes)) throw new Error('answer too large')

  const chunks: Uint8Array[] = []
  let size = 0
  let parts = 0
  for (let chunk = await reader?.read(); chunk && !chunk.done; chunk = await reader?.read()) {
    size += chunk.value.length
    parts += partsIn(chunk.value)
    if (size > maxBytes || parts > MAX_PARTS) throw new Error('answer too large')
    chunks.push(chunk.value)
  }
  const bytes = Buffer.concat(chunks, size)
  const hasBody = !STATUSES_WITHOUT_BODY.includes(status)
  const answer = new Response(hasBody ? bytes : null, { status, headers: ANSWER_HEADERS })
  // The platform copies the bytes again and again for this, and the main process would stand still for twice as long.
  const text = async () => bytes.toString()
  return Object.assign(answer, { text, json: async () => JSON.parse(await text()) })
}

/** Counts what begins a further part of a JSON text. In the texts of an honest server these characters are rare. */
function partsIn(bytes: Uint8Array): number {
  let parts = 0
  // Three times as fast as an iteration over the bytes.
  for (let index = 0; index < bytes.length; index++) {
    const byte = bytes[index]
    if (byte === COMMA || byte === BRACKET || byte === BRACE) parts++
  }
  return parts
}
