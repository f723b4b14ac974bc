/**
 * The way by which an agent elsewhere reaches its browser session: five calls, each a POST with JSON.
 *
 * A caller proves itself with its ticket's bearer before anything else is looked at. Before each call the vault server is
 * asked whether the owner has stopped all agents since the ticket was issued.
 */
import type { IncomingMessage, ServerResponse } from 'node:http'
import { finished } from 'node:stream/promises'
import { setImmediate } from 'node:timers/promises'
import { BROWSER_OPS, BROWSER_PATH } from '@orvane-tavra/tavra-agent/ticket'
import { readStopEpoch } from '../../cloud-tickets/stop-epoch/stop-check.ts'
import {
  CloudTicketFailure,
  type IssuedTicket,
  type StopEpochReader,
  type TicketAdmission,
} from '../../cloud-tickets/ticket-admission.ts'
import { bearerOf, digestOf, newBearer } from '../../gateway/connections/bearer.ts'
import { discardRest, isJson, readBody } from '../../gateway/requests/read-body.ts'
import type { BrowserGrantInput } from '../sessions/browser-grant.ts'
import type { BrowserSessions } from '../sessions/browser-sessions.ts'
import type { EndCode } from '../sessions/end-codes.ts'
import { statusOf } from './answer-status.ts'

/** A ticket outlives its grant, so that the agent can still hear that the grant has expired. */
export const END_GRACE_MS = 120_000

const MAX_BODY = 16 * 1024
const HEADERS = {
  'content-type': 'application/json',
  'cache-control': 'no-store',
  'x-content-type-options': 'nosniff',
}
/** What an agent hears when its ticket ends. Every other reason has to do with the owner's account. */
const END_CODE_FOR: Partial<Record<string, EndCode>> = {
  stop_all: 'STOPPED_ALL',
  revoke: 'OWNER_ENDED',
  expired: 'GRANT_EXPIRED',
}

export interface BrowserAdmissionOptions {
  sessions: Pick<BrowserSessions, (typeof BROWSER_OPS)[number] | 'start' | 'end' | 'endAll' | 'isLive' | 'tombstone'>
  epoch: StopEpochReader
  /** The owner has stopped all agents. Called once the agent has been told. */
  onEpochMoved?: () => unknown
}

interface Ticket {
  sessionId: string
  epoch: number
}

interface WireAnswer {
  status: number
  body: object
}

class WireRefusal extends Error {
  readonly answer: WireAnswer

  constructor(status: number, code: string, fields: object = {}) {
    super(code)
    this.answer = { status, body: { ok: false, code, ...fields } }
  }
}

export type BrowserAdmission = ReturnType<typeof createBrowserAdmission>

export function createBrowserAdmission({ sessions, epoch, onEpochMoved = () => {} }: BrowserAdmissionOptions) {
  /** By the digest of their bearer. */
  const tickets = new Map<string, Ticket>()

  async function register(grant: BrowserGrantInput): Promise<IssuedTicket> {
    const epochNow = await readStopEpoch(epoch)
    if (!Number.isSafeInteger(epochNow)) throw new CloudTicketFailure('stop_epoch_unavailable', 503)
    const started = await sessions.start(grant)
    if (!started.ok) {
      // A lock or a sign-out came while the window was being made.
      if (started.ended) throw new CloudTicketFailure('vault_locked', 423)
      throw new CloudTicketFailure(started.code.toLowerCase(), 400)
    }
    const { sessionId: id, expiresAt } = started
    const bearer = newBearer()
    tickets.set(digestOf(bearer), { sessionId: id, epoch: epochNow })
    return { id, bearer, epoch: epochNow, expiresAt: expiresAt + END_GRACE_MS }
  }

  async function handle(request: IncomingMessage, response: ServerResponse): Promise<void> {
    try {
      const { status, body } = await answer(request)
      send(request, response, status, body)
    } catch (error) {
      const refusal = error instanceof WireRefusal ? error : new WireRefusal(500, 'INTERNAL')
      send(request, response, refusal.answer.status, refusal.answer.body)
      if (refusal.message === 'STOPPED_ALL') await endOnceHeard(response)
    }
  }

  /** In the order in which a caller is told what is wrong. */
  async function answer(request: IncomingMessage): Promise<WireAnswer> {
    const [path = ''] = (request.url ?? '').split('?')
    const operation = BROWSER_OPS.find((name) => path === BROWSER_PATH + name)
    if (!operation || request.method !== 'POST') throw new WireRefusal(404, 'NOT_FOUND')
    const ticket = tickets.get(digestOf(bearerOf(request)))
    if (!ticket) throw new WireRefusal(401, 'UNAUTHORIZED')
    if (!isJson(request)) throw new WireRefusal(415, 'BAD_REQUEST', { message: 'json required' })
    const args = await readArguments(request)
    await assertNotStopped(ticket)
    const body = await sessions[operation](ticket.sessionId, args)
    return { status: statusOf(body), body }
  }

  async function assertNotStopped(ticket: Ticket) {
    const epochNow = await readStopEpoch(epoch).catch(() => {
      throw new WireRefusal(503, 'STOP_EPOCH_UNAVAILABLE')
    })
    if (epochNow !== ticket.epoch) throw new WireRefusal(423, 'STOPPED_ALL', { ended: true })
  }

  async function endOnceHeard(response: ServerResponse) {
    await finished(response).catch(() => {})
    await setImmediate()
    try {
      await onEpochMoved()
    } catch {
      // The next call finds the same.
    }
  }

  function revoke(id: string, reason = 'OWNER_ENDED') {
    for (const [digest, { sessionId }] of tickets) if (sessionId === id) tickets.delete(digest)
    return sessions.end(id, reason)
  }

  function endAll(reason = 'stop_all') {
    tickets.clear()
    return sessions.endAll(END_CODE_FOR[reason] ?? 'SIGNED_OUT')
  }

  return {
    register,
    handle,
    revoke,
    endAll,
    /**
     * Ends the sessions too: nobody goes on with a signed-in page that the owner can't stop. The bearers stay, so the agent
     * can still learn why.
     */
    abortAll: () => sessions.endAll('LOCKED'),
    resume() {},
    /** Once nobody would learn anything any more, the ticket can go. */
    isLive: (id: string) => sessions.isLive(id) || sessions.tombstone(id) !== null,
  } satisfies TicketAdmission<BrowserGrantInput>
}

async function readArguments(request: IncomingMessage): Promise<Record<string, unknown>> {
  const tooLarge = () => new WireRefusal(413, 'BAD_REQUEST', { message: 'request too large' })
  const text = (await readBody(request, MAX_BODY, tooLarge)).toString()
  let value: unknown
  try {
    value = JSON.parse(text || '{}')
  } catch {
    throw new WireRefusal(400, 'BAD_REQUEST', { message: 'invalid json' })
  }
  if (typeof value !== 'object' || value === null || Array.isArray(value)) throw new WireRefusal(400, 'BAD_REQUEST')
  return value as Record<string, unknown>
}

/** An answer that has begun is cut off: half of it mustn't look whole. */
function send(request: IncomingMessage, response: ServerResponse, status: number, body: object) {
  if (response.headersSent) {
    response.destroy()
    return
  }
  const text = JSON.stringify(body)
  response.writeHead(status, { ...HEADERS, 'content-length': Buffer.byteLength(text) })
  response.write(text)
  // An agent that is still sending would lose the answer if the connection ended now.
  void discardRest(request).finally(() => response.end())
}
