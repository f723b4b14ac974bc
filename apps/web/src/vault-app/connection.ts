/** How requests reach the server, and what tells a server that is away from one that refuses. */
import type { HttpTransport } from '@orvane-tavra/web-core'

export const UNREACHABLE = "The server can't be reached. Check your connection and try again."

/** No answer came, or only half of one. */
export class ServerUnreachable extends Error {
  override name = 'ServerUnreachable'
  constructor(cause: unknown, message = UNREACHABLE) {
    super(message, { cause })
  }
}

/** The platform's fetch. Its own failures have many names, which are one to whoever waits for an answer. */
export const fetchFromServer: HttpTransport = async (url, init) => {
  const response = await arrived(fetch(url, init))
  return { ok: response.ok, status: response.status, json: () => arrived(readJson(response)) }
}

/** As the platform's own, which holds up the page while it takes in the records of a large vault. */
async function readJson({ body }: Response): Promise<unknown> {
  const reader = (body ?? new Blob().stream()).getReader()
  const decoder = new TextDecoder()
  let text = ''
  for (let piece = await reader.read(); !piece.done; piece = await reader.read()) {
    text += decoder.decode(piece.value, { stream: true })
  }
  return JSON.parse(text + decoder.decode())
}

async function arrived<T>(work: Promise<T>): Promise<T> {
  try {
    return await work
  } catch (error) {
    // An answer that is no JSON did arrive.
    throw error instanceof SyntaxError ? error : new ServerUnreachable(error)
  }
}

/** How browsers say that a piece of the app could not be fetched. */
const PIECE_MISSING = /dynamically imported module|module script failed/i

/** Whether a failure says nothing about what was typed or asked for. Only a refusal, whose status is 4xx, does. */
export function isUnreachable(error: unknown): boolean {
  if (!(error instanceof Error)) return false
  const { status } = error as { status?: number }
  return (
    error instanceof ServerUnreachable || (status ? status < 400 || status >= 500 : PIECE_MISSING.test(error.message))
  )
}

/** The server's code for a refusal. */
export const codeOf = (error: unknown) => (error as { code?: string }).code

/** What a person reads about a failure. `sentence` words it where the server was there. */
export function explain(error: unknown, sentence: (error: unknown) => string): string {
  if (error instanceof ServerUnreachable) return error.message
  return isUnreachable(error) ? UNREACHABLE : sentence(error)
}
