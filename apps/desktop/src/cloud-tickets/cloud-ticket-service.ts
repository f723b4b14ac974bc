/**
 * The owner's end of cloud tickets. Through one, an agent elsewhere reaches this computer.
 *
 * A ticket has a key of its own, a place at the relay, and lines that wait there. Whoever comes in on them is judged by the
 * admission that has issued the ticket. The ticket itself goes onto the clipboard, and never into a file, a log or the page.
 *
 * A lock only suspends tickets: their lines close, and after the unlock the same tickets work again. Everything else ends
 * them for good.
 */
import { SOCKET_OPTIONS } from '@orvane-tavra/tavra-agent/relay-stream'
import { buildTicketString, isRelayAuthority, TicketError } from '@orvane-tavra/tavra-agent/ticket'
import type { CloudServerClient } from '@orvane-tavra/web-core/api'
import { WebSocket } from 'ws'
import type { CloudEndReason } from '../lock/desktop-lock.ts'
import type { CloudTicketPolicy } from './admission/cloud-ticket-policy.ts'
import { createAgentServer } from './agent-server.ts'
import { atTime } from './at-time.ts'
import { createRelayRoutes } from './relay/relay-routes.ts'
import { createTicketLines, type RelayState, type TicketLines } from './relay/ticket-lines.ts'
import type { PacedStopEpoch } from './stop-epoch/stop-epoch-reader.ts'
import { createStopWatch } from './stop-epoch/stop-watch.ts'
import { CloudTicketFailure, type IssuedTicket, type TicketAdmission } from './ticket-admission.ts'
import { createTicketTls, type TicketTls } from './tls/ticket-tls.ts'

export interface CloudTicketServiceOptions<Grant> {
  /** The relay's address. Without one, no ticket can be made. */
  relayHost: string | undefined
  server: CloudServerClient
  stopEpoch: PacedStopEpoch
  /** For tickets that let an agent use a key. */
  admission: TicketAdmission<CloudTicketPolicy>
  /** For tickets that let an agent use the browser. */
  browser?: TicketAdmission<Grant>
  /** Puts a ticket on the clipboard. */
  copyProtected: (text: string) => Promise<void>
  /** Returns a random id of this installation, by which the vault server knows what it has left there. */
  installId: () => Promise<string>
  isUnlocked: () => boolean
  WebSocketImpl?: typeof WebSocket
  clock?: () => number
}

export interface CopiedTicket {
  id: string
  /** The ticket itself is on the clipboard, and nowhere else. */
  copied: true
  /** In milliseconds. */
  expiresAt: number
}

interface LiveTicket extends Pick<IssuedTicket, 'id' | 'epoch'> {
  /** Who has issued it, and answers what comes in on its lines. */
  admission: TicketAdmission<never>
  routeId: string
  tls: TicketTls
  lines: TicketLines
  forgetExpiry: () => void
}

const MIN_VALIDITY_MS = 1000

export function createCloudTicketService<Grant>(options: CloudTicketServiceOptions<Grant>) {
  const { relayHost, server, stopEpoch, admission: cloud, browser, copyProtected, installId } = options
  const { isUnlocked, WebSocketImpl = WebSocket, clock = Date.now } = options
  const admissions = browser ? [cloud, browser] : [cloud]

  const tickets = new Map<string, LiveTicket>()
  const routes = createRelayRoutes({ server, installId })
  const agents = createAgentServer({ onCall: () => watch.followCalls() })
  const watch = createStopWatch({
    stopEpoch,
    oldestEpoch: () => (tickets.size > 0 ? Math.min(...tickets.values().map(({ epoch }) => epoch)) : null),
    hasCalls: () => agents.inFlight() > 0,
    onEpoch: (now) => endStopped((epoch) => epoch < now),
    onCheck: tendLines,
    onBlindCalls: abortCalls,
  })
  /** Aborted by whatever ends or suspends every ticket, with what the owner is told whose ticket is just being made. */
  let interruption = new AbortController()
  let isSuspended = false
  let isClosed = false

  // Making tickets

  async function createBrowserTicket(grant: Grant): Promise<CopiedTicket> {
    if (!browser) throw new CloudTicketFailure('browser_off', 404)
    return make(browser, grant)
  }

  /** If anything fails on the way, nothing of the ticket stays. */
  async function make<Input>(admission: TicketAdmission<Input>, input: Input): Promise<CopiedTicket> {
    if (isClosed) throw new CloudTicketFailure('gateway_closed', 503)
    if (!isRelayAuthority(relayHost)) throw new CloudTicketFailure('relay_not_configured', 503)
    // The admission would take tickets from before the last lock for somebody else's, and end them.
    resume()
    const { signal } = interruption
    const { id, bearer, epoch, expiresAt } = await admission.register(input)
    // A suspended ticket serves nobody any more, and its owner can't revoke it. Its place at the relay is for the new one.
    for (const ticket of tickets.values()) if (!isAdmitted(ticket)) closeRoad(ticket)
    try {
      const tls = await createTicketTls({ now: clock(), validityMs: Math.max(MIN_VALIDITY_MS, expiresAt - clock()) })
      signal.throwIfAborted()
      const { routeId, token } = await routes.create(expiresAt)
      const ticket: LiveTicket = {
        id,
        epoch,
        admission,
        routeId,
        tls,
        lines: createTicketLines({
          openSocket: () => openSocket(routeId, token),
          secureContext: tls.secureContext!,
          onSession: (session) => agents.serve(session, admission),
          onRefused: () => end(ticket),
        }),
        forgetExpiry: atTime(expiresAt, clock, () => end(ticket, 'GRANT_EXPIRED')),
      }
      tickets.set(id, ticket)
      signal.throwIfAborted()
      await ticket.lines.start()
      await copy(buildTicketString({ authority: relayHost, routeId, spki: tls.spkiSha256, bearer }))
      signal.throwIfAborted()
      // All agents may have been stopped in the meantime.
      if (!tickets.has(id)) throw new CloudTicketFailure('stopped', 423)
      watch.start()
      return { id, copied: true, expiresAt }
    } catch (error) {
      await undo(admission, id)
      throw signal.aborted ? signal.reason : failureOf(error)
    }
  }

  function openSocket(routeId: string, token: string): WebSocket {
    return new WebSocketImpl(`wss://${relayHost}/v1/pc/${routeId}`, {
      headers: { authorization: `Bearer ${token}` },
      ...SOCKET_OPTIONS,
    })
  }

  async function copy(ticket: string) {
    try {
      await copyProtected(ticket)
    } catch {
      throw new CloudTicketFailure('copy_unavailable', 503)
    }
  }

  async function undo(admission: TicketAdmission<never>, id: string) {
    closeRoad(tickets.get(id))
    await quietly(() => (admission.discard ? admission.discard(id) : admission.revoke(id)))
  }

  // Ending tickets

  /** Cuts the lines and forgets the key. Whatever comes in later finds nothing. */
  function closeRoad(ticket: LiveTicket | undefined) {
    if (!ticket || !tickets.delete(ticket.id)) return
    ticket.forgetExpiry()
    ticket.lines.stop()
    ticket.tls.destroy()
    void routes.release(ticket.routeId)
    if (tickets.size === 0) watch.stop()
  }

  /** `why` is for the agent. */
  function end(ticket: LiveTicket, why?: string) {
    void quietly(() => ticket.admission.revoke(ticket.id, why))
    closeRoad(ticket)
  }

  /** Each ticket counts by itself: one that was made after the owner had stopped all agents goes on. */
  function endStopped(isStopped: (epoch: number) => boolean) {
    for (const ticket of tickets.values()) if (isStopped(ticket.epoch)) end(ticket, 'STOPPED_ALL')
  }

  function revoke(id: string): true {
    const ticket = tickets.get(id)
    if (ticket) end(ticket)
    else void quietly(() => cloud.revoke(id))
    return true
  }

  function endAll(reason: CloudEndReason): CloudEndReason {
    interrupt(isClosed ? new CloudTicketFailure('gateway_closed', 503) : new CloudTicketFailure('vault_locked', 423))
    for (const admission of admissions) void quietly(() => admission.endAll(reason))
    for (const ticket of tickets.values()) closeRoad(ticket)
    return reason
  }

  // Locks and lines

  function interrupt(reason: CloudTicketFailure) {
    interruption.abort(reason)
    interruption = new AbortController()
    watch.stop()
  }

  function abortCalls() {
    for (const admission of admissions) void quietly(() => admission.abortAll())
  }

  function suspend() {
    isSuspended = true
    interrupt(new CloudTicketFailure('vault_locked', 423))
    abortCalls()
    for (const { lines } of tickets.values()) lines.stop()
  }

  function resume() {
    // A lock may have overtaken whoever calls this after an unlock.
    if (!isSuspended || isClosed || !isUnlocked()) return
    isSuspended = false
    for (const admission of admissions) void quietly(() => admission.resume())
    for (const ticket of tickets.values()) {
      // It has been suspended, has expired, or belongs to somebody else.
      if (isAdmitted(ticket)) void ticket.lines.start()
      else closeRoad(ticket)
    }
    if (tickets.size > 0) watch.start()
  }

  /** Without a readable stop epoch every call is refused, so no agent has to come for now. */
  function tendLines(isEpochReadable: boolean) {
    for (const ticket of tickets.values()) {
      if (!isEpochReadable) ticket.lines.closeFree()
      // A browser session that has ended needs its ticket only as long as its agent can still ask why.
      else if (ticket.admission === browser && !isAdmitted(ticket)) end(ticket)
      else ticket.lines.keepOneFree()
    }
  }

  return Object.freeze({
    /** Fails with a `code`. Then there is no ticket. */
    create: (policy: CloudTicketPolicy) => make(cloud, policy),
    /** Fails with `browser_off` while there is no agent browser. */
    createBrowserTicket,
    /** For a ticket that its owner couldn't be shown. It ends as if it had never been. */
    async discard(id: string): Promise<true> {
      await undo(tickets.get(id)?.admission ?? cloud, id)
      return true
    },
    /** The ticket is in the owner's list, so it won't be discarded any more. */
    settle(id: string): true {
      const { admission } = tickets.get(id) ?? { admission: cloud }
      void quietly(() => admission.settle?.(id))
      return true
    },
    revoke,
    /** Ends every ticket. */
    end: endAll,
    /** A request has found another stop epoch than its ticket's. */
    async endStopped(): Promise<void> {
      await quietly(async () => {
        const now = await stopEpoch.fresh()
        endStopped((epoch) => epoch !== now)
      })
    },
    /** Deletes on the vault server what nobody here uses any more. */
    reclaim: routes.reclaim,
    /** A lock. The tickets stay, and serve nobody until `resume`. */
    suspend,
    /** After an unlock. */
    resume,
    /** Returns `ended` for every ticket that isn't live, also for an unknown one. */
    relayState: (id: string): RelayState | 'ended' => tickets.get(id)?.lines.state ?? 'ended',
    liveCount: () => tickets.size,
    /** How many calls are under way. */
    inFlight: agents.inFlight,
    close() {
      isClosed = true
      endAll('quit')
      agents.close()
    },
  })
}

/** Whether its admission still knows a ticket as live. */
function isAdmitted({ admission, id }: LiveTicket): boolean {
  return admission.isLive(id)
}

function failureOf(error: unknown): CloudTicketFailure {
  if (error instanceof CloudTicketFailure) return error
  if (error instanceof TicketError) return new CloudTicketFailure('ticket_encoding', 500)
  return new CloudTicketFailure('relay_unreachable', 502)
}

/** An admission that fails can't keep a ticket alive. */
async function quietly(step: () => unknown): Promise<void> {
  try {
    await step()
  } catch {
    // Its own requests find that the ticket has ended.
  }
}
