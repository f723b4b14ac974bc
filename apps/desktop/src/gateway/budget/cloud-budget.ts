/**
 * What a cloud ticket may spend, on a day and in its whole life.
 *
 * Both limits change together or not at all. They never change after the ticket was made.
 */

import { LedgerError, type LedgerWriter } from '@orvane-tavra/durable-rows'
import { NANOS_PER_CENT } from '../prices/nano-dollars.ts'
import type { BudgetRoom } from './budget-room.ts'
import {
  type BudgetRows,
  type CloudRow,
  isBudgetId,
  isCap,
  isDay,
  isNanos,
  isOperationOf,
  keyOf,
  type SpendOperation,
  ticketRows,
} from './budget-rows.ts'
import { countedOf, hasCall, rolledOver, withCharge, withHold, withSettledCallsAsOne } from './row-changes.ts'

export interface Ticket {
  ownerId: string
  ticketId: string
}

export interface TicketPolicy extends Ticket {
  day: string
  dailyCents: number
  lifetimeCents: number
}

export interface TicketReservation extends Ticket {
  day: string
  operationId: string
  /** The most that the call can cost. */
  amountNanos: number
}

export interface TicketSettlement extends Ticket {
  day: string
  operationId: string
  /** Zero hands back all that was held. */
  actualNanos: number
  /** What was held. The ledger forgets it once there was a call on a later day. */
  heldNanos?: number
}

export type ConfigureCloudResult = { ok: true; created: boolean } | { ok: false; reason: 'budget_state_full' }

export type DiscardCloudResult =
  { ok: true; discarded: true } | { ok: false; reason: 'budget_policy_missing' | 'cloud_budget_in_use' }

export type ReserveCloudRefusal =
  | 'budget_policy_missing'
  | 'backward_budget_day'
  | 'operation_replayed'
  | 'spend_cap_reached'
  | 'lifetime_limit_reached'
  | 'operation_capacity'
export type ReserveCloudResult =
  | { ok: true; operationId: string; spentTodayNanos: number; spentTotalNanos: number }
  | { ok: false; operationId: string; reason: ReserveCloudRefusal }

export type SettleCloudResult =
  | {
      ok: true
      operationId: string
      /** What counts for the ticket's whole life. */
      chargedNanos: number
      spentTodayNanos: number
      spentTotalNanos: number
      /** The call has cost more than was left of this limit, so nothing is left now. */
      reached?: 'spend_cap_reached' | 'lifetime_limit_reached'
    }
  | { ok: false; operationId: string; reason: 'operation_unknown' | 'operation_settled' | 'operation_capacity' }

export function createCloudBudget(writer: Pick<LedgerWriter<BudgetRows>, 'change'>, room: BudgetRoom) {
  /** Gives a new ticket its limits. Those of a ticket that has some stay. */
  async function configureCloud(policy: TicketPolicy): Promise<ConfigureCloudResult> {
    const { ownerId, ticketId, day, dailyCents, lifetimeCents } = policy
    if (!isTicket(policy) || !isDay(day) || !isCap(dailyCents) || !isCap(lifetimeCents)) {
      throw new LedgerError('invalid_budget_policy')
    }
    const unused = { ownerId, app: 'cloud', ticketId, day, kind: 'cloud', spentNanos: 0, policyRevision: 1 } as const
    const pair: CloudRow[] = [
      { ...unused, scope: 'daily', limitNanos: dailyCents * NANOS_PER_CENT, operations: [] },
      { ...unused, scope: 'lifetime', limitNanos: lifetimeCents * NANOS_PER_CENT, operations: [] },
    ]
    return writer.change((rows) => {
      const { daily, lifetime } = ticketRows(rows, ownerId, ticketId)
      if (daily && lifetime) return { ok: true, created: false }
      // One row alone has lost the other, and with it what the ticket has spent.
      if (daily || lifetime || !room.put(rows, pair, day)) return { ok: false, reason: 'budget_state_full' }
      return { ok: true, created: true }
    })
  }

  /** Removes the limits of a ticket that was never used. */
  async function discardCloud(ticket: Ticket): Promise<DiscardCloudResult> {
    const { ownerId, ticketId } = ticket
    if (!isTicket(ticket)) throw new LedgerError('invalid_budget_policy')
    return writer.change((rows) => {
      const { daily, lifetime } = ticketRows(rows, ownerId, ticketId)
      if (!daily || !lifetime) return { ok: false, reason: 'budget_policy_missing' }
      const pair = [daily, lifetime]
      if (pair.some((row) => row.spentNanos > 0 || row.operations.length > 0)) {
        return { ok: false, reason: 'cloud_budget_in_use' }
      }
      for (const row of pair) rows.delete(keyOf(row))
      return { ok: true, discarded: true }
    })
  }

  /** Holds an amount for a call under both limits, or refuses the call. */
  async function reserveCloud(reservation: TicketReservation): Promise<ReserveCloudResult> {
    const { ownerId, ticketId, day, operationId, amountNanos } = reservation
    const isValid = isTicket(reservation) && isDay(day) && isOperationOf(day, operationId) && isNanos(amountNanos, 1)
    if (!isValid) throw new LedgerError('invalid_budget_reservation')

    return writer.change((rows) => {
      const refused = (reason: ReserveCloudRefusal) => ({ ok: false, operationId, reason }) as const
      const stored = ticketRows(rows, ownerId, ticketId)
      if (!stored.daily || !stored.lifetime) return refused('budget_policy_missing')
      if (day < stored.daily.day || day < stored.lifetime.day) return refused('backward_budget_day')

      const pair = [rolledOver(stored.daily, day), rolledOver(stored.lifetime, day)] as const
      if (pair.some((row) => hasCall(row, operationId))) return refused('operation_replayed')
      const [daily, lifetime] = [
        withHold(pair[0], operationId, amountNanos),
        withHold(pair[1], operationId, amountNanos),
      ]
      if (daily.spentNanos > daily.limitNanos) return refused('spend_cap_reached')
      if (lifetime.spentNanos > lifetime.limitNanos) return refused('lifetime_limit_reached')
      if (!room.put(rows, [daily, lifetime], day)) return refused('operation_capacity')
      return { ok: true, operationId, spentTodayNanos: daily.spentNanos, spentTotalNanos: lifetime.spentNanos }
    })
  }

  /**
   * Lowers what is held for a call to what it has cost, under both limits. With `inFull`, what it has cost beyond that counts,
   * too. For a call of an earlier day, it counts in the total alone.
   */
  async function settleCloud(settlement: TicketSettlement, { inFull = false } = {}): Promise<SettleCloudResult> {
    const { ownerId, ticketId, day, operationId, actualNanos, heldNanos = actualNanos } = settlement
    const isValid = isTicket(settlement) && isDay(day) && isOperationOf(day, operationId) && isNanos(actualNanos)
    if (!isValid) throw new LedgerError('invalid_budget_settlement')

    return writer.change((rows) => {
      const { daily, lifetime } = ticketRows(rows, ownerId, ticketId)
      const heldToday = daily?.operations.find(({ id }) => id === operationId)
      const heldInTotal = lifetime?.operations.find(({ id }) => id === operationId)
      if (!heldToday && !heldInTotal) {
        const isOfEarlierDay = inFull && lifetime && day < lifetime.day
        if (isOfEarlierDay) room.put(rows, [withMoreSpent(lifetime, actualNanos - heldNanos)], lifetime.day)
        return { ok: false, operationId, reason: 'operation_unknown' }
      }
      if (!heldToday || heldToday.settled || !heldInTotal || heldInTotal.settled) {
        return { ok: false, operationId, reason: 'operation_settled' }
      }
      // Both hold the same, but for a damaged file.
      const atMost = Math.min(heldToday.reservedNanos, heldInTotal.reservedNanos, actualNanos)
      const countedIn = (row: CloudRow, held: SpendOperation) =>
        inFull ? countedOf(row, held, actualNanos, row.limitNanos) : atMost
      const [todayNanos, chargedNanos] = [countedIn(daily!, heldToday), countedIn(lifetime!, heldInTotal)]
      // Nobody asks for a ticket's single calls later. Thousands of them would take the room of all apps and tickets.
      const today = withSettledCallsAsOne(withCharge(daily!, heldToday, todayNanos))
      const total = withSettledCallsAsOne(withCharge(lifetime!, heldInTotal, chargedNanos))
      // All that was held stays spent then.
      if (!room.put(rows, [today, total], day)) return { ok: false, operationId, reason: 'operation_capacity' }

      const spent = { spentTodayNanos: today.spentNanos, spentTotalNanos: total.spentNanos }
      const settled = { ok: true, operationId, chargedNanos, ...spent } as const
      if (inFull && chargedNanos < actualNanos) return { ...settled, reached: 'lifetime_limit_reached' }
      return inFull && todayNanos < actualNanos ? { ...settled, reached: 'spend_cap_reached' } : settled
    })
  }

  return { configureCloud, discardCloud, reserveCloud, settleCloud }
}

/** Counts what a call has cost beyond its hold, until nothing is left of the total. */
function withMoreSpent(lifetime: CloudRow, nanos: number): CloudRow {
  const leftNanos = lifetime.limitNanos - lifetime.spentNanos
  return { ...lifetime, spentNanos: lifetime.spentNanos + Math.max(0, Math.min(nanos, leftNanos)) }
}

function isTicket({ ownerId, ticketId }: Ticket): boolean {
  return isBudgetId(ownerId) && isBudgetId(ticketId)
}
