/**
 * The durable ledger of what AI apps and cloud tickets may still spend.
 *
 * It answers one question before a provider's key is fetched: may this call go ahead? Each operation is decided on the stored
 * rows and is on the disk before it answers. The views answer from memory, as of the last operation, for display. Any doubt
 * about what is stored stops the ledger for good, and its file is never begun anew.
 *
 * It holds ids, days and amounts, and nothing of a key, a request or a model.
 */
import { createLedgerWriter, LedgerError, type Transact } from '@orvane-tavra/durable-rows'
import { isWithin } from '../../lib/plain-records.ts'
import { capOf, createAppBudget } from './app-budget.ts'
import { createBudgetRoom } from './budget-room.ts'
import { appRow, type BudgetRows, readBudget, ticketRows } from './budget-rows.ts'
import { createCloudBudget } from './cloud-budget.ts'

export interface BudgetLedgerOptions {
  transact: Transact
  maxRows?: number
  maxPending?: number
  /** In one row, so on one day. */
  maxOperations?: number
  maxTotalOperations?: number
  maxBytes?: number
}

export type GatewayBudgetLedger = ReturnType<typeof createAsyncGatewayBudgetLedger>

const MEGABYTE = 2 ** 20

export function createAsyncGatewayBudgetLedger({
  transact,
  maxRows = 10_000,
  maxPending = 128,
  maxOperations = 1024,
  maxTotalOperations = 100_000,
  maxBytes = MEGABYTE,
}: BudgetLedgerOptions) {
  if (typeof transact !== 'function') throw new TypeError('Durable async transaction required')
  const areBoundsValid =
    isWithin(maxRows, 10_000) &&
    isWithin(maxPending, 4096) &&
    isWithin(maxOperations, 100_000) &&
    isWithin(maxTotalOperations, 100_000) &&
    isWithin(maxBytes, MEGABYTE)
  if (!areBoundsValid) throw new TypeError('Invalid budget storage bound')

  const room = createBudgetRoom({ maxRows, maxOperations, maxTotalOperations, maxBytes })
  const writer = createLedgerWriter({
    transact,
    maxPending,
    read,
    // What an operation has made is held to the same rules.
    write: (rows) => [...read(rows.values()).values()],
    failure: (reason) => new LedgerError(`budget_${reason}`),
  })
  const ready = writer.change(() => true as const)
  // Whoever waits for it gets the failure. Until then it must not end the process as one that nobody looks at.
  ready.catch(() => {})

  function read(stored: Iterable<unknown>): BudgetRows {
    const rows = readBudget(stored, [...(writer.committed?.values() ?? [])])
    if (!room.isWithinBounds(rows)) throw new Error('a damaged budget')
    return rows
  }

  function find(ownerId: string, app: string) {
    return writer.committed ? appRow(writer.committed, ownerId, app) : undefined
  }

  return Object.freeze({
    kind: 'gateway-budget-v2',
    ready,
    ...createAppBudget(writer, room),
    ...createCloudBudget(writer, room),

    /** The app's cap of calls. */
    limit(ownerId: string, app: string): number | undefined {
      const row = find(ownerId, app)
      return row && 'limit' in row ? row.limit : undefined
    },

    cap(ownerId: string, app: string) {
      const row = find(ownerId, app)
      return row && capOf(row)
    },

    /** The revision of the app's cap, for `reserve`. */
    revision(ownerId: string, app: string): number | undefined {
      return find(ownerId, app)?.policyRevision
    },

    /** What counts on that day, in calls or in nano-dollars. */
    used(ownerId: string, app: string, day: string): number {
      const row = find(ownerId, app)
      if (!row || row.day < day) return 0
      return 'kind' in row ? row.spentNanos : row.count
    },

    /** The app's calls of that day: their ids, and under a cap of money also what each one holds or has cost. */
    operations(ownerId: string, app: string, day: string) {
      const row = find(ownerId, app)
      return row?.day === day ? structuredClone(row.operations) : []
    },

    /** What a ticket may spend and has spent. */
    cloudView(ownerId: string, ticketId: string, day: string) {
      const { daily, lifetime } = ticketRows(writer.committed ?? new Map(), ownerId, ticketId)
      if (!daily || !lifetime) return undefined
      return {
        dailyLimitNanos: daily.limitNanos,
        lifetimeLimitNanos: lifetime.limitNanos,
        spentTodayNanos: daily.day < day ? 0 : daily.spentNanos,
        spentTotalNanos: lifetime.spentNanos,
      }
    },

    get pending() {
      return writer.pending
    },
    get initialized() {
      return writer.committed !== null
    },
    get faulted() {
      return writer.faulted
    },
  })
}
