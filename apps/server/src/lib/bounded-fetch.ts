import type { IncomingMessage } from 'node:http'

export interface FetchLimits {
  /** Names the other server in error messages. */
  from: string
  maxBytes: number
  /** For the whole answer, not only for its beginning. */
  deadlineMs: number
  headers?: Record<string, string>
}

/**
 * Returns the body that another server answers with, or null when its status is no success.
 *
 * Redirects fail: if they were followed, the other server could choose where this one connects to.
 */
export async function fetchBounded(
  fetcher: typeof fetch,
  url: string,
  { from, maxBytes, deadlineMs, headers }: FetchLimits,
): Promise<Uint8Array | null> {
  const signal = AbortSignal.timeout(deadlineMs)
  const response = await fetcher(url, { headers, signal, redirect: 'error', credentials: 'omit' })
  const tooLarge = () => new Error(`${from} response too large`)
  try {
    if (!response.ok) return null
    if (Number(response.headers.get('content-length')) > maxBytes) throw tooLarge()
    if (!response.body) throw new Error(`${from} response not readable`)

    // Needs no zero-filling: only the bytes that the answer has filled are returned.
    const bytes = Buffer.allocUnsafe(maxBytes)
    let size = 0
    for await (const chunk of response.body) {
      if (size + chunk.length > maxBytes) throw tooLarge()
      bytes.set(chunk, size)
      size += chunk.length
    }
    return bytes.subarray(0, size)
  } finally {
    // A body that nobody reads would keep its connection open. One that broke off can't be cancelled, and needn't be.
    await response.body?.cancel().catch(() => {})
  }
}

/** Returns the text of an answer. When it is too long, the connection is closed and `refusal` thrown. */
export async function readBoundedText(response: IncomingMessage, maxBytes: number, refusal: string): Promise<string> {
  const chunks: Buffer[] = []
  let size = 0
  for await (const chunk of response) {
    size += chunk.length
    // Leaving the loop closes the connection.
    if (size > maxBytes) throw new Error(refusal)
    chunks.push(chunk)
  }
  return Buffer.concat(chunks).toString('utf8')
}
