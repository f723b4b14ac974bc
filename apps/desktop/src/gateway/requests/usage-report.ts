/** An app may ask what it has used today, and what became of calls of its own. */
import { isUtf8 } from 'node:buffer'
import type { IncomingMessage } from 'node:http'
import { plainRecord } from '../../lib/plain-records.ts'
import { OPERATION } from '../budget/budget-rows.ts'
import { operationsOf } from '../connections/connections.ts'
import { refusal, refuse } from '../gateway-error.ts'
import { NANOS_PER_CENT } from '../prices/nano-dollars.ts'
import { utcDay } from '../utc-day.ts'
import { type AppRequest, assertUsable, type GatewayParts } from './gateway-parts.ts'
import { isJson, readBody } from './read-body.ts'

const MAX_BODY = 4096
const MAX_ASKED = 64
const MAX_ANSWERED = 256

/**
 * Checks the connection, takes a place among its calls, reads the question and answers it. A
 * refusal on the way is thrown to the caller, and the place is given back either way.
 */
export async function reportUsage({ request, response, connection }: AppRequest, gateway: GatewayParts) {
  assertUsable(connection, gateway)
  await gateway.audit.ready()
  const place = await gateway.calls.enter(connection.id, response)
  try {
    const asked = askedOperations(request, await readBody(request, MAX_BODY, invalidRequest))
    // The connection may have ended or the vault been locked while the body came in, so the first
    // check no longer holds.
    assertUsable(connection, gateway)
    const body = JSON.stringify(usageOf(connection, asked, gateway))
    response.writeHead(200, { 'content-type': 'application/json', 'cache-control': 'no-store' }).end(body)
  } finally {
    place.leave()
  }
}

const invalidRequest = () => refusal(400, 'invalid_usage_request')

/** Returns the ids that are asked for. None means all. */
function askedOperations(request: IncomingMessage, body: Buffer): string[] {
  // An empty body needs no content type. It asks for the same as `{}` or an empty list.
  if (body.length === 0) return []
  if (!isJson(request) || !isUtf8(body)) throw invalidRequest()
  // A record without `ids` gets the empty list; whatever is no such record gets null, which fails
  // the check below.
  const { ids = [] } = plainRecord(parse(body), { optional: ['ids'] }) ?? { ids: null }
  const areOperations = Array.isArray(ids) && ids.length <= MAX_ASKED && ids.every(isOperation)
  if (!areOperations) throw invalidRequest()
  return ids
}

function parse(body: Buffer): unknown {
  try {
    return JSON.parse(body.toString())
  } catch {
    throw invalidRequest()
  }
}

/**
 * The length is tested first, so the pattern never runs over a long string.
 */
const isOperation = (id: unknown): id is string => typeof id === 'string' && id.length <= 128 && OPERATION.test(id)

function usageOf(connection: AppRequest['connection'], asked: string[], { budgetLedger, clock }: GatewayParts) {
  const { ownerId, app } = connection
  const day = utcDay(clock())
  const cap = budgetLedger.cap(ownerId, app)
  if (!cap || budgetLedger.faulted) refuse(503, 'budget_storage_unavailable')
  const used = budgetLedger.used(ownerId, app, day)
  // In the unit of the cap, nano-dollars or calls, so that `used` can be taken from it.
  const most = cap.kind === 'usd' ? cap.cents * NANOS_PER_CENT : cap.limit

  // A bare string is a call without an amount, which has nothing left to settle.
  const operations = [...budgetLedger.operations(ownerId, app, day)].map((operation) =>
    typeof operation === 'string' ? { id: operation, reservedNanos: null, settled: true } : operation,
  )
  const known = new Map(operations.map((operation) => [operation.id, operation]))
  // Starts from the connection's own ids, so one that belongs to another connection is left out
  // without an error. Ids that the ledger doesn't hold drop out before the cut to 256.
  const answered = operationsOf(connection, day)
    .filter((id) => asked.length === 0 || asked.includes(id))
    .toReversed()
    .flatMap((id) => known.get(id) ?? [])
    .slice(0, MAX_ANSWERED)
    .map(({ id, reservedNanos, settled }) => ({ id, chargedNanos: reservedNanos, settled }))
  // With a limit of 100 and 120 used, 0 remains, not -20.
  return { day, cap, used, remaining: Math.max(0, most - used), operations: answered }
}
