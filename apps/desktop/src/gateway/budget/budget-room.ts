/**
 * The room in the budget file, and what goes when there is none left.
 *
 * A row keeps its last day's calls until it is used again, and a ticket's rows outlive the ticket. Before anything is refused
 * for lack of room, this goes, until there is enough:
 *
 * 1. The settled calls of other days become one for each row, with what they have cost together.
 * 2. Rows of earlier days lose their calls, those of the last day before this one at the end.
 * 3. Tickets that were last used over 31 days ago go, always with both their rows. None lives that long.
 *
 * Only the operation says which day it is, and its clock may be far ahead. So the first step takes nothing from anybody: what
 * was spent still counts on its day. A call from before midnight can still be settled too.
 */
import { type BudgetRow, type BudgetRows, keyOf, lengthOf, ticketRows } from './budget-rows.ts'
import { withoutCalls, withSettledCallsAsOne } from './row-changes.ts'

export interface BudgetBounds {
  maxRows: number
  /** In one row. */
  maxOperations: number
  maxTotalOperations: number
  maxBytes: number
}

export type BudgetRoom = ReturnType<typeof createBudgetRoom>

const TICKET_DAYS = 31
const DAY_MS = 86_400_000

export function createBudgetRoom({ maxRows, maxOperations, maxTotalOperations, maxBytes }: BudgetBounds) {
  /** Whether all rows together are within the bounds. */
  function fits(rows: BudgetRows): boolean {
    let operations = 0
    // The brackets around them, and a comma between any two.
    let length = 1 + Math.max(1, rows.size)
    for (const row of rows.values()) {
      operations += row.operations.length
      length += lengthOf(row)
    }
    return rows.size <= maxRows && operations <= maxTotalOperations && length <= maxBytes
  }

  function isWithinBounds(rows: BudgetRows): boolean {
    return fits(rows) && rows.values().every(hasRoomForItsCalls)
  }

  /** Puts rows into the budget. Returns false, and changes nothing, when there is no room for them on that day. */
  function put(rows: BudgetRows, added: readonly BudgetRow[], day: string): boolean {
    // Nothing that could go would help then.
    if (!added.every(hasRoomForItsCalls)) return false
    const next = new Map(rows)
    for (const row of added) next.set(keyOf(row), row)
    if (!fits(next) && !makeRoom(next, day)) return false

    rows.clear()
    for (const [key, row] of next) rows.set(key, row)
    return true
  }

  function hasRoomForItsCalls(row: BudgetRow): boolean {
    return row.operations.length <= maxOperations
  }

  function makeRoom(rows: BudgetRows, day: string): boolean {
    const earlierDays = Array.from(rows.values(), (row) => row.day).filter((other) => other < day)
    const lastDay = earlierDays.sort().at(-1) ?? day
    const steps: ((row: BudgetRow) => BudgetRow | null)[] = [
      (row) => (row.day === day ? row : withSettledCallsAsOne(row)),
      (row) => (row.day < lastDay ? withoutCalls(row) : row),
      (row) => (row.day < day ? withoutCalls(row) : row),
      (row) => (isOfEndedTicket(rows, row, day) ? null : row),
    ]
    return steps.some((step) => {
      for (const [key, row] of rows) {
        const next = step(row)
        if (next) rows.set(key, next)
        else rows.delete(key)
      }
      return fits(rows)
    })
  }

  return { isWithinBounds, put }
}

function isOfEndedTicket(rows: BudgetRows, row: BudgetRow, day: string): boolean {
  if (row.app !== 'cloud') return false
  // One row may be missing: the file was damaged, or it has just gone.
  const { daily = row, lifetime = row } = ticketRows(rows, row.ownerId, row.ticketId)
  const firstDay = new Date(Date.parse(day) - TICKET_DAYS * DAY_MS).toISOString().slice(0, 10)
  return daily.day < firstDay && lifetime.day < firstDay
}
