/**
 * Who admits agents elsewhere to the owner's keys.
 *
 * A cloud ticket lets one agent call one AI provider with one key: a few models and routes, under a daily and a total limit.
 * Here tickets are issued, and every request is judged that comes in on a ticket's road. The key never leaves this computer
 * for anywhere but its provider.
 */
import { createTurns } from '@orvane-tavra/durable-rows'
import { createCallsUnderWay } from '../../gateway/connections/calls-under-way.ts'
import { gatewayErrors, refusal, refuse } from '../../gateway/gateway-error.ts'
import type { CloudParts } from '../../gateway/key-gateway.ts'
import { utcDay } from '../../gateway/utc-day.ts'
import { readStopEpoch } from '../stop-epoch/stop-check.ts'
import type { IssuedTicket, StopEpochReader, TicketAdmission } from '../ticket-admission.ts'
import { type CloudTicketPolicy, cloudTicketPolicy } from './cloud-ticket-policy.ts'
import { type CloudTicket, createCloudTicketRecords, type Suspension } from './cloud-ticket-records.ts'
import { createCloudRequestHandler } from './handle-cloud-request.ts'
import { checkOpenRouterKey } from './openrouter-key.ts'

const KEY_CHECK_MS = 15_000

/** The gateway hands in its own parts. */
export interface CloudAdmissionOptions extends CloudParts {
  epoch: StopEpochReader
  /** Called when a request has found that the owner has stopped all agents. Every ticket has to end then. */
  onEpochMoved: () => unknown
}

/** A ticket as its owner sees it. */
export interface CloudTicketView
  extends Pick<CloudTicketPolicy, 'label' | 'provider' | 'itemId' | 'routes' | 'models' | 'noPaidDefaultsConfirmed'> {
  id: string
  kind: 'cloud'
  dailyLimitCents: number
  lifetimeLimitCents: number
  createdAt: number
  expiresAt: number
  revoked: boolean
  revokedAt: number | null
  suspended: Suspension | null
  /** What has been spent, and what is held for calls under way. */
  spentTodayNanos: number
  spentTotalNanos: number
}

export interface CloudAdmission extends Required<TicketAdmission<CloudTicketPolicy>> {
  revoke(id: string): boolean
  /** With a provider and an item, also says whether the ticket is for them. */
  isLive(id: string, provider?: string, itemId?: string): boolean
  get(id: string): CloudTicketView | null
  /** All of an owner's tickets. Ended ones are forgotten when the next is issued. */
  tickets(ownerId: string): CloudTicketView[]
  ownedBy(id: string): string | null
  /** How many tickets can be used. */
  liveCount(): number
  /** How many calls are under way. */
  inFlight(): number
}

export function createCloudAdmission(options: CloudAdmissionOptions): CloudAdmission {
  const { vault, budgetLedger, upstream, clock, context, isCurrent, epoch } = options
  if (!epoch) throw new TypeError('A stop-epoch reader is required for cloud tickets')
  const records = createCloudTicketRecords({ clock })
  const calls = createCallsUnderWay(options.placeWaitMs)
  /** Tickets that nobody has been handed yet, with their owners. If one ends before that, its limits leave the budget too. */
  const unsettled = new Map<string, string>()

  // Issuing

  async function register(input: CloudTicketPolicy): Promise<IssuedTicket> {
    if (!budgetLedger) refuse(503, 'budget_storage_unavailable')
    const owner = context()
    if (!owner) refuse(423, 'vault_locked')
    const policy = cloudTicketPolicy(input, clock())
    for (const ticket of records.all()) if (!isCurrent(ticket)) end(ticket)
    assertRoom()
    const baseline = await readStopEpoch(epoch)
    if (!Number.isSafeInteger(baseline)) refuse(503, 'stop_epoch_unavailable')
    // Others may have been issued meanwhile.
    assertRoom()
    assertKeyIsFree(policy)
    // From here on, the vault may be asked for the key in the name of this ticket.
    const ticket = records.add(policy, owner, baseline)
    try {
      await setLimits(ticket)
      if (policy.provider === 'openrouter') ticket.usageBase = await checkKey(ticket)
      if (!isCurrent(owner)) refuse(423, 'vault_locked')
      // The owner has ended all tickets meanwhile.
      if (ticket.revokedAt !== null) refuse(403, 'cloud_ticket_refused')
    } catch (error) {
      records.remove(ticket.id)
      await dropLimits(ticket.id)
      throw error
    }
    return { id: ticket.id, bearer: records.open(ticket), epoch: baseline, expiresAt: ticket.expiresAt }
  }

  function assertRoom() {
    if (!records.makeRoom(calls.has)) refuse(429, 'ticket_limit')
  }

  /** With one key of OpenRouter, each ticket would take for strangers' what the other spends, and be suspended. */
  function assertKeyIsFree({ provider, itemId }: CloudTicketPolicy) {
    if (provider !== 'openrouter') return
    const isTaken = records.all().some((ticket) => ticket.itemId === itemId && records.isUsable(ticket))
    if (isTaken) refuse(409, 'openrouter_key_in_use')
  }

  async function setLimits({ ownerId, id: ticketId, dailyCents, lifetimeCents }: CloudTicket) {
    const limits = { ownerId, ticketId, day: utcDay(clock()), dailyCents, lifetimeCents }
    const configured = await budgetLedger.configureCloud(limits)
    if (!configured.ok) refuse(503, 'invalid_budget_storage')
    unsettled.set(ticketId, ownerId)
  }

  /** A ticket that was used keeps its limits. */
  async function dropLimits(ticketId: string) {
    const ownerId = unsettled.get(ticketId)
    if (ownerId === undefined) return
    unsettled.delete(ticketId)
    await budgetLedger.discardCloud({ ownerId, ticketId }).catch(() => {})
  }

  /** Returns what OpenRouter has charged for the ticket's key so far. */
  async function checkKey({ id, ownerId, generation, itemId, provider, lifetimeCents }: CloudTicket): Promise<number> {
    const signal = AbortSignal.timeout(KEY_CHECK_MS)
    const use = { ownerId, sessionGeneration: generation, connectionId: id, app: 'cloud', itemId, provider, signal }
    try {
      return await vault.withApiSecret(use, (key) => checkOpenRouterKey(key, { lifetimeCents, upstream, signal }))
    } catch (error) {
      throw gatewayErrors.has(error as object) ? error : refusal(403, 'cloud_ticket_refused')
    }
  }

  async function discard(id: string) {
    revoke(id)
    await dropLimits(id)
    return true
  }

  // Ending

  function end(ticket: CloudTicket) {
    records.revoke(ticket)
    calls.abort(ticket.id)
  }

  function revoke(id: string): boolean {
    const ticket = records.get(id)
    if (ticket) end(ticket)
    return ticket !== undefined
  }

  function suspend(ticket: CloudTicket, reason: Suspension) {
    records.suspend(ticket, reason)
    calls.abort(ticket.id)
  }

  function resume() {
    const owner = context()
    if (!owner) return
    for (const ticket of records.all()) {
      if (ticket.revokedAt !== null) continue
      if (ticket.ownerId === owner.ownerId) ticket.generation = owner.generation
      else end(ticket)
    }
  }

  // Showing

  function isLive(id: string, provider?: string, itemId?: string): boolean {
    const ticket = records.get(id)
    if (!ticket || !records.isUsable(ticket)) return false
    return (provider ?? ticket.provider) === ticket.provider && (itemId ?? ticket.itemId) === ticket.itemId
  }

  function view(ticket: CloudTicket): CloudTicketView {
    const { id, ownerId, label, provider, itemId, routes, models, dailyCents, lifetimeCents } = ticket
    const { noPaidDefaultsConfirmed, createdAt, expiresAt, revokedAt, suspended } = ticket
    const spent = budgetLedger.cloudView(ownerId, id, utcDay(clock()))
    return {
      id,
      kind: 'cloud',
      label,
      provider,
      itemId,
      routes: [...routes],
      models: [...models],
      dailyLimitCents: dailyCents,
      lifetimeLimitCents: lifetimeCents,
      noPaidDefaultsConfirmed,
      createdAt,
      expiresAt,
      revoked: revokedAt !== null,
      revokedAt,
      suspended,
      spentTodayNanos: spent?.spentTodayNanos ?? 0,
      spentTotalNanos: spent?.spentTotalNanos ?? 0,
    }
  }

  function get(id: string) {
    const ticket = records.get(id)
    return ticket ? view(ticket) : null
  }

  return {
    register,
    handle: createCloudRequestHandler({ ...options, records, calls, inTurn: createTurns(), suspend }),
    discard,
    settle(id) {
      unsettled.delete(id)
      return true
    },
    revoke,
    endAll: () => records.all().forEach(end),
    abortAll: () => calls.abort(),
    resume,
    isLive,
    get,
    tickets: (ownerId) => records.all().flatMap((ticket) => (ticket.ownerId === ownerId ? view(ticket) : [])),
    ownedBy: (id) => records.get(id)?.ownerId ?? null,
    liveCount: () => records.all().filter((ticket) => records.isUsable(ticket) && !ticket.isPending).length,
    inFlight: calls.count,
  }
}
