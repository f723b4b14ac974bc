/**
 * What an AI app may spend on a day: so many calls, or so much money.
 *
 * A call is reserved before it is made. Under a cap of money it holds the most that it can cost, until it is settled.
 * Nothing is ever handed back by itself, since nobody knows what a call has cost that broke off. Only a call that was never
 * sent counts no more.
 */

import { isDeepStrictEqual } from 'node:util'
import { LedgerError, type LedgerWriter } from '@orvane-tavra/durable-rows'
import { isRevision } from '../../lib/plain-records.ts'
import { type GatewayApp, isGatewayApp } from '../apps-and-providers.ts'
import { NANOS_PER_CENT } from '../prices/nano-dollars.ts'
import type { BudgetRoom } from './budget-room.ts'
import {
  type AppRow,
  appRow,
  type BudgetRows,
  isBudgetId,
  isCap,
  isDay,
  isNanos,
  isOperationOf,
  keyOf,
} from './budget-rows.ts'
import { countedOf, hasCall, rolledOver, withCharge, withHold, withoutCall, withRequest } from './row-changes.ts'

export type AppCap = { kind: 'usd'; cents: number } | { kind: 'requests'; limit: number }

/** What is counted for an app, and for which day. */
export interface AppDay {
  ownerId: string
  app: GatewayApp
  day: string
}

export type AppPolicy = AppDay & ({ kind: 'usd'; cents: number } | { kind?: 'requests'; limit: number })

export interface AppReservation extends AppDay {
  operationId: string
  /** The revision of the cap that the caller knows. */
  expectedRevision: number
  /** The most that the call can cost. Only under a cap of money. */
  amountNanos?: number
}

export interface AppSettlement extends AppDay {
  operationId: string
  actualNanos: number
}

/** Where an app stands on its day. */
export type AppUse =
  | { kind: 'usd'; policyRevision: number; spentNanos: number; limitCents: number }
  | { policyRevision: number; count: number; limit: number }

export type ConfigureRefusal = 'budget_state_full' | 'budget_revision_exhausted' | 'budget_kind_change_today'
export type ConfigureResult = ({ ok: true } & AppUse) | { ok: false; reason: ConfigureRefusal }

export type ReserveRefusal =
  | 'budget_policy_missing'
  | 'stale_policy_revision'
  | 'backward_budget_day'
  | 'budget_kind_mismatch'
  | 'operation_replayed'
  | 'spend_cap_reached'
  | 'budget_exhausted'
  | 'operation_capacity'
export type ReserveResult =
  | ({ ok: true; operationId: string } & AppUse)
  | ({ ok: false; operationId: string; reason: ReserveRefusal } & (AppUse | typeof NO_USE))

export type SettleResult =
  | {
      ok: true
      operationId: string
      chargedNanos: number
      spentNanos: number
      limitCents: number
      /** The call has cost more than was left of the cap, so nothing is left now. */
      reached?: 'spend_cap_reached'
    }
  | { ok: false; operationId: string; reason: 'operation_unknown' | 'operation_settled' | 'operation_capacity' }

const NO_USE = { policyRevision: null, count: 0, limit: 0 }

export function createAppBudget(writer: Pick<LedgerWriter<BudgetRows>, 'change'>, room: BudgetRoom) {
  /** Gives an app its cap. A cap that it has already stays, unless it is to be replaced. */
  async function configure(policy: AppPolicy, { replace = false } = {}): Promise<ConfigureResult> {
    const cap = capIn(policy)
    if (!isAppDay(policy) || !cap || typeof replace !== 'boolean') throw new LedgerError('invalid_budget_policy')
    const { ownerId, app, day } = policy

    return writer.change((rows) => {
      const store = (row: AppRow): ConfigureResult =>
        room.put(rows, [row], day) ? { ok: true, ...useOf(row) } : { ok: false, reason: 'budget_state_full' }

      const stored = appRow(rows, ownerId, app)
      if (!stored) return store(rowUnder(cap, { ownerId, app, day, policyRevision: 1 }))
      const row = rolledOver(stored, day)
      if (!replace || isDeepStrictEqual(capOf(row), cap)) return store(row)
      const next = withCap(row, cap)
      return typeof next === 'string' ? { ok: false, reason: next } : store(next)
    })
  }

  /** Counts a call, or refuses it. That alone permits nothing: the caller's connection may have ended in the meantime. */
  async function reserve(reservation: AppReservation): Promise<ReserveResult> {
    const { ownerId, app, day, operationId, expectedRevision, amountNanos } = reservation
    const isAmount = amountNanos === undefined || isNanos(amountNanos, 1)
    if (!isAppDay(reservation) || !isOperationOf(day, operationId) || !isRevision(expectedRevision) || !isAmount) {
      throw new LedgerError('invalid_budget_reservation')
    }
    return writer.change((rows) => {
      const stored = appRow(rows, ownerId, app)
      const refused = (reason: ReserveRefusal) => {
        const row = appRow(rows, ownerId, app)
        return { ok: false, operationId, ...(row ? useOf(row) : NO_USE), reason } as const
      }
      if (!stored) return refused('budget_policy_missing')
      if (stored.policyRevision !== expectedRevision) return refused('stale_policy_revision')
      if (day < stored.day) return refused('backward_budget_day')
      const isCapInMoney = 'kind' in stored
      if (isCapInMoney !== (amountNanos !== undefined)) return refused('budget_kind_mismatch')

      const row = rolledOver(stored, day)
      // Under a cap of money, a refusal leaves the row as it was.
      if (!('kind' in row)) rows.set(keyOf(row), row)
      if (hasCall(row, operationId)) return refused('operation_replayed')
      const next = 'kind' in row ? withHold(row, operationId, amountNanos!) : withRequest(row, operationId)
      if ('kind' in next && next.spentNanos > next.limitCents * NANOS_PER_CENT) return refused('spend_cap_reached')
      if ('count' in next && next.count > next.limit) return refused('budget_exhausted')
      if (!room.put(rows, [next], day)) return refused('operation_capacity')
      return { ok: true, operationId, ...useOf(next) }
    })
  }

  /** Lowers what is held for a call to what it has cost. With `inFull`, what it has cost beyond that counts, too. */
  async function settle(settlement: AppSettlement, { inFull = false } = {}): Promise<SettleResult> {
    const { ownerId, app, day, operationId, actualNanos } = settlement
    if (!isAppDay(settlement) || !isOperationOf(day, operationId) || !isNanos(actualNanos)) {
      throw new LedgerError('invalid_budget_settlement')
    }
    return writer.change((rows) => {
      const row = appRow(rows, ownerId, app)
      const held = row && 'kind' in row && row.operations.find(({ id }) => id === operationId)
      if (!held) return { ok: false, operationId, reason: 'operation_unknown' }
      if (held.settled) return { ok: false, operationId, reason: 'operation_settled' }
      const chargedNanos = inFull
        ? countedOf(row, held, actualNanos, row.limitCents * NANOS_PER_CENT)
        : Math.min(held.reservedNanos, actualNanos)
      const next = withCharge(row, held, chargedNanos)
      // All that was held stays spent then.
      if (!room.put(rows, [next], day)) return { ok: false, operationId, reason: 'operation_capacity' }
      const { spentNanos, limitCents } = next
      const settled = { ok: true, operationId, chargedNanos, spentNanos, limitCents } as const
      return inFull && chargedNanos < actualNanos ? { ...settled, reached: 'spend_cap_reached' } : settled
    })
  }

  /** Forgets a call that was never sent. Returns false when it isn't there, or was settled. */
  async function handBack(call: AppDay & Pick<AppSettlement, 'operationId'>): Promise<boolean> {
    const { ownerId, app, day, operationId } = call
    if (!isAppDay(call) || !isOperationOf(day, operationId)) throw new LedgerError('invalid_budget_settlement')
    return writer.change((rows) => {
      const row = appRow(rows, ownerId, app)
      const next = row && withoutCall(row, operationId)
      if (next) rows.set(keyOf(next), next)
      return next !== null && next !== undefined
    })
  }

  return { configure, reserve, settle, handBack }
}

function isAppDay({ ownerId, app, day }: AppDay): boolean {
  return isBudgetId(ownerId) && isGatewayApp(app) && isDay(day)
}

function capIn({ kind = 'requests', cents, limit }: { kind?: string; cents?: number; limit?: number }): AppCap | null {
  if (kind === 'usd' && isCap(cents) && limit === undefined) return { kind, cents }
  if (kind === 'requests' && isCap(limit) && cents === undefined) return { kind, limit }
  return null
}

export function capOf(row: AppRow): AppCap {
  return 'kind' in row ? { kind: 'usd', cents: row.limitCents } : { kind: 'requests', limit: row.limit }
}

function useOf(row: AppRow): AppUse {
  const { policyRevision } = row
  if ('kind' in row) return { kind: 'usd', policyRevision, spentNanos: row.spentNanos, limitCents: row.limitCents }
  return { policyRevision, count: row.count, limit: row.limit }
}

/** Makes the row of a cap. `isUsed` says that there were calls on that day under a cap of the other kind. */
function rowUnder(
  cap: AppCap,
  { ownerId, app, day, policyRevision }: AppDay & { policyRevision: number },
  isUsed = false,
): AppRow {
  if (cap.kind === 'requests') return { ownerId, app, day, count: 0, limit: cap.limit, policyRevision, operations: [] }
  // Nobody knows what those calls have cost, so all that the new cap allows counts as spent.
  const spentNanos = isUsed ? cap.cents * NANOS_PER_CENT : 0
  const carried = { id: `${day}:carried_request_cap`, reservedNanos: spentNanos, settled: true }
  const operations = isUsed ? [carried] : []
  return { ownerId, app, day, kind: 'usd', limitCents: cap.cents, spentNanos, policyRevision, operations }
}

/** Gives a row another cap, under which the day's use goes on counting, or returns why it can't have it. */
function withCap(row: AppRow, cap: AppCap): AppRow | ConfigureRefusal {
  if (row.policyRevision === Number.MAX_SAFE_INTEGER) return 'budget_revision_exhausted'
  const next = { ...row, policyRevision: row.policyRevision + 1 }
  if ('kind' in next && cap.kind === 'usd') return { ...next, limitCents: cap.cents }
  if (!('kind' in next) && cap.kind === 'requests') return { ...next, limit: cap.limit }
  const isUsed = row.operations.length > 0
  return isUsed && 'kind' in row ? 'budget_kind_change_today' : rowUnder(cap, next, isUsed)
}
