/** What days and calls make of a row. Each function returns the row that takes its place. */
import {
  type AppRow,
  type BudgetRow,
  byId,
  type RequestRow,
  type SpendOperation,
  type SpendRow,
  sumOf,
} from './budget-rows.ts'

/** Moves a row on to a later day, on which it has no calls yet. */
export function rolledOver<Row extends BudgetRow>(row: Row, day: string): Row {
  return day > row.day ? { ...withoutCalls(row), day } : row
}

/** What a ticket has spent in its life stays, with the calls or without. */
export function withoutCalls<Row extends BudgetRow>(row: Row): Row {
  if (!('kind' in row)) return { ...row, count: 0, operations: [] }
  const isLifetime = row.kind === 'cloud' && row.scope === 'lifetime'
  return { ...row, spentNanos: isLifetime ? row.spentNanos : 0, operations: [] }
}

export function hasCall(row: BudgetRow, id: string): boolean {
  return row.operations.some((operation) => (typeof operation === 'string' ? operation : operation.id) === id)
}

export function withRequest(row: RequestRow, id: string): RequestRow {
  return { ...row, count: row.count + 1, operations: [...row.operations, id].sort() }
}

/** Holds for a call the most that it can cost. */
export function withHold<Row extends SpendRow>(row: Row, id: string, reservedNanos: number): Row {
  const operations = [...row.operations, { id, reservedNanos, settled: false }].sort(byId)
  return { ...row, spentNanos: row.spentNanos + reservedNanos, operations }
}

/** Forgets a call that hasn't been settled, or returns null. */
export function withoutCall(row: AppRow, id: string): AppRow | null {
  if (!('kind' in row)) {
    const operations = row.operations.filter((other) => other !== id)
    return operations.length < row.count ? { ...row, count: operations.length, operations } : null
  }
  const held = row.operations.find((operation) => operation.id === id && !operation.settled)
  if (!held) return null
  const operations = row.operations.filter((other) => other !== held)
  return { ...row, spentNanos: row.spentNanos - held.reservedNanos, operations }
}

/** Settles a call with what counts for it. */
export function withCharge<Row extends SpendRow>(row: Row, held: SpendOperation, chargedNanos: number): Row {
  const charged = { ...held, reservedNanos: chargedNanos, settled: true }
  const operations = row.operations.map((operation) => (operation.id === held.id ? charged : operation))
  return { ...row, spentNanos: row.spentNanos - (held.reservedNanos - chargedNanos), operations }
}

/**
 * Returns how much of a call's whole cost counts: all of it, or what is left of the limit. What is held for other calls isn't
 * spent yet, and most of it is handed back. So it leaves no room for this one, or that would be open again a moment later.
 */
export function countedOf(row: SpendRow, held: SpendOperation, costNanos: number, limitNanos: number): number {
  const heldNanos = sumOf(row.operations.filter(({ settled }) => !settled))
  const leftNanos = limitNanos - (row.spentNanos - heldNanos)
  return Math.min(costNanos, Math.max(held.reservedNanos, leftNanos))
}

/** Lets one settled call stand for all of them, with what they have cost together. */
export function withSettledCallsAsOne<Row extends BudgetRow>(row: Row): Row {
  if (!('kind' in row)) return row
  const [first, ...others] = row.operations.filter(({ settled }) => settled)
  if (!first || others.length === 0) return row
  const all = { ...first, reservedNanos: sumOf([first, ...others]) }
  return { ...row, operations: [all, ...row.operations.filter(({ settled }) => !settled)].sort(byId) }
}
