/** How requests reach the server, and how a server that can't be reached is told from one that refuses. */
import type { HttpTransport } from '@orvane-tavra/web-core'
import { isPieceMissing, isWithoutWebAssembly, NO_WEB_ASSEMBLY, PIECE_MISSING } from '../lib/missing-piece.ts'
import { sentenceOf, UNREACHABLE } from '../lib/sentence-of.ts'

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
  const { ok, status } = response
  return { ok, status, json: () => arrived(response.json()), text: () => arrived(response.text()) }
}

async function arrived<T>(work: Promise<T>): Promise<T> {
  try {
    return await work
  } catch (error) {
    // An answer that isn't JSON is still an answer: the server was reached.
    throw error instanceof SyntaxError ? error : new ServerUnreachable(error)
  }
}

/** Whether the server could not be reached. Every status but 4xx, a refusal, counts as that. */
export function isUnreachable(error: unknown): boolean {
  const { status }: { status?: number } = Object(error)
  return error instanceof ServerUnreachable || (status ? status < 400 || status >= 500 : false)
}

/** A full disk is the one failure that a server tells of. Somebody has to make room there. */
const whyUnreachable = (error: unknown) => (codeOf(error) === 'disk_full' ? sentenceOf(error) : UNREACHABLE)

/** Whether the server has refused a request. Other failures happened in the page, or on the way. */
export const isRefusal = (error: unknown) => Boolean(Object(error).status) && !isUnreachable(error)

/** Waits for an answer. A server that can't be reached fails as `ServerUnreachable`, whose message is for the person. */
export async function answered<T>(work: Promise<T>): Promise<T> {
  try {
    return await work
  } catch (error) {
    throw isUnreachable(error) ? new ServerUnreachable(error, whyUnreachable(error)) : error
  }
}

/** The server's code for a refusal. */
export const codeOf = (error: unknown) => (error as { code?: string }).code

/** Returns what a person reads about a failure. `sentence` puts it into words if the server was reached. */
export function explain(error: unknown, sentence: (error: unknown) => string): string {
  if (error instanceof ServerUnreachable) return error.message
  if (isPieceMissing(error)) return PIECE_MISSING
  if (isWithoutWebAssembly(error)) return NO_WEB_ASSEMBLY
  return isUnreachable(error) ? whyUnreachable(error) : sentence(error)
}

/** Returns the end of a sentence that begins with what succeeded, such as "Saved 2 of 3 items, then …". */
export function whatHappened(error: unknown): string {
  if (['storage_limit', 'disk_full'].includes(codeOf(error) ?? ''))
    return `there was no room left. ${sentenceOf(error)}`
  if (isUnreachable(error)) return 'the server could not be reached.'
  return `something went wrong (${sentenceOf(error, 'no reason given')}).`
}
