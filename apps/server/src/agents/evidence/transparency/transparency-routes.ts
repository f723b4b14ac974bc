/** The routes by which owners get what outsiders need to check their receipts. */
import { type Answer, json } from '../../../http/answers.ts'
import type { ApiRoute, CallerRequest } from '../../../http/api-request.ts'
import { USER_ONLY } from '../../../http/callers.ts'
import { type Handler, route } from '../../../http/routes.ts'
import { ValidationError } from '../../../validate/checks.ts'
import type { ReceiptTransparency } from './receipt-transparency.ts'

interface TransparencyServices {
  /** Null where receipts aren't signed, and with the development token. */
  receiptTransparency: ReceiptTransparency | null
}

/**
 * What the three answering functions get. ifSigned has already ruled out null and put the log
 * under its own name, so none of them checks for it.
 */
interface LogRequest extends CallerRequest {
  log: ReceiptTransparency
}

/**
 * Digits alone: a sign, a point, an exponent and the empty string are refused. Fifteen nines are
 * still below 2^53, so Number represents whatever passes exactly.
 */
const NUMBER = /^[0-9]{1,15}$/

// biome-ignore format: a table reads by its columns
export const transparencyRoutes: readonly ApiRoute<TransparencyServices>[] = [
  route('GET', '/api/v1/agent-use/checkpoint',         USER_ONLY, ifSigned(readCheckpoint)),
  route('GET', '/api/v1/agent-use/receipts/:id/proof', USER_ONLY, ifSigned(readInclusionProof)),
  route('GET', '/api/v1/agent-use/consistency',        USER_ONLY, ifSigned(readConsistencyProof)),
]

/**
 * Makes a handler of an answering function. The default for receiptId serves the two paths that
 * have no :id, whose functions ignore it.
 */
function ifSigned(answer: (asked: LogRequest, receiptId: string) => Promise<Answer>) {
  const handle: Handler<CallerRequest & TransparencyServices> = async (asked, receiptId = '') => {
    const { receiptTransparency: log } = asked
    if (!log) return json(404, { version: 1, error: 'receipts_unsigned' })
    const answered = await answer({ ...asked, log }, receiptId)
    // Reading a long log takes seconds. The session may have ended meanwhile, and the account may be gone.
    asked.authenticate()
    return answered
  }
  return handle
}

async function readCheckpoint({ principal, query, log }: LogRequest): Promise<Answer> {
  const published = await log.checkpoint(principal.userId, numberIn(query, 'size'))
  // Without a format, or with one other than note, the answer is JSON with the key's id. With note
  // it is the bare text of the checkpoint.
  if (query.get('format') !== 'note') return json(200, { version: 1, keyId: log.keyId, ...published })
  const headers = { 'content-type': 'text/plain; charset=utf-8', 'cache-control': 'no-store' }
  return { status: 200, headers, cors: true, body: published.checkpoint }
}

async function readInclusionProof({ principal, query, log }: LogRequest, receiptId: string) {
  const proof = await log.inclusionProof(principal.userId, receiptId, numberIn(query, 'size'))
  return json(200, { version: 1, ...proof })
}

async function readConsistencyProof({ principal, query, log }: LogRequest) {
  const from = numberIn(query, 'from')
  // Compared with null and not for truth, so from=0 passes. A missing to is handed on as null.
  if (from === null) throw new ValidationError('from is required')
  return json(200, { version: 1, ...(await log.consistencyProof(principal.userId, from, numberIn(query, 'to'))) })
}

/**
 * Returns null for a parameter that is absent and throws for one that is there but malformed:
 * size=007 gives 7, while size= and size=-1 are refused.
 */
function numberIn(query: URLSearchParams, name: 'size' | 'from' | 'to'): number | null {
  const text = query.get(name)
  if (text !== null && !NUMBER.test(text)) throw new ValidationError(`${name} is invalid`)
  return text === null ? null : Number(text)
}
