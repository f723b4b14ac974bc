/** How requests reach the server, and how a server that can't be reached is told from one that refuses. */
import type { HttpTransport } from '@orvane-tavra/web-core'

export const UNREACHABLE = "The server can't be reached. Check your connection and try again."

/** No answer came, or only half of one. */
export class ServerUnreachable extends Error {
  override name = 'ServerUnreachable'
  constructor(cause: unknown, message = UNREACHABLE) {
    super(message, { cause })
  }
}

/** The platform's fetch. All kinds of lost connections become `ServerUnreachable`. */
export const fetchFromServer: HttpTransport = async (url, init) => {
  const response = await arrived(fetch(url, init))
  return { ok: response.ok, status: response.status, json: () => arrived(response.json()) }
}

async function arrived<T>(work: Promise<T>): Promise<T> {
  try {
    return await work
  } catch (error) {
    // An answer that isn't JSON is still an answer: the server was reached.
    throw error instanceof SyntaxError ? error : new ServerUnreachable(error)
  }
}

/** How browsers say that a piece of the app could not be fetched. */
const PIECE_MISSING = /dynamically imported module|module script failed/i

/** Whether the server, or a piece of the app, could not be reached. Every status but 4xx, a refusal, counts as that. */
export function isUnreachable(error: unknown): boolean {
  if (!(error instanceof Error)) return false
  const { status } = error as { status?: number }
  return (
    error instanceof ServerUnreachable || (status ? status < 400 || status >= 500 : PIECE_MISSING.test(error.message))
  )
}

/** The server's code for a refusal. */
export const codeOf = (error: unknown) => (error as { code?: string }).code

/** Returns what a person reads about a failure. `sentence` puts it into words if the server was reached. */
export function explain(error: unknown, sentence: (error: unknown) => string): string {
  if (error instanceof ServerUnreachable) return error.message
  return isUnreachable(error) ? UNREACHABLE : sentence(error)
}
