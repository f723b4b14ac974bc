export interface FetchLimits {
  /** Whose answer it is, for the messages of failures. */
  from: string
  maxBytes: number
  /** For the whole answer, not only for its beginning. */
  deadlineMs: number
  headers?: Record<string, string>
}

/**
 * Gets what stands at an address outside, or null when the answer is no success.
 *
 * Redirects fail: followed, they would let the other side choose where this server connects to.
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

    // Not cleared first: only what the answer fills is handed on.
    const bytes = Buffer.allocUnsafe(maxBytes)
    let size = 0
    for await (const chunk of response.body) {
      if (size + chunk.length > maxBytes) throw tooLarge()
      bytes.set(chunk, size)
      size += chunk.length
    }
    return bytes.subarray(0, size)
  } finally {
    // What nobody reads would keep its connection. A body that broke off can't be cancelled, and needn't be.
    await response.body?.cancel().catch(() => {})
  }
}
