import { expect, it } from 'vitest'
import { ADA, aBudget, MONDAY, TUESDAY, WEDNESDAY } from './test/a-budget.ts'

const TICKET = { ownerId: 'ada', ticketId: 'ticket' }
const NO_CALLS = { spentNanos: 0, policyRevision: 1, operations: [] }

const idsOf = (day: string, calls: number) => Array.from({ length: calls }, (_, n) => `${day}:${String(n).padStart(3, '0')}`)

/** Rows as the file holds them. Each call has cost a nano-dollar, but for the last one, which isn't settled. */
function spent(day: string, calls: number) {
  const operations = idsOf(day, calls).map((id, n) => ({ id, reservedNanos: 1, settled: n < calls - 1 }))
  return { spentNanos: calls, policyRevision: 1, operations }
}
function usdRow(ownerId: string, day: string, calls: number) {
  return { ownerId, app: 'opencode', day, kind: 'usd', limitCents: 1, ...spent(day, calls) }
}
function requestRow(ownerId: string, day: string, calls: number) {
  const operations = idsOf(day, calls)
  return { ownerId, app: 'codex', day, count: calls, limit: 9, policyRevision: 1, operations }
}
function ticketRows(ticketId: string, day: string, calls: number) {
  const row = { ownerId: 'ada', app: 'cloud', ticketId, day, kind: 'cloud' }
  const use = { limitNanos: 10_000_000, ...spent(day, calls) }
  return [
    { ...row, scope: 'daily', ...use },
    { ...row, scope: 'lifetime', ...use },
  ]
}

const call = { ...ADA, day: TUESDAY, operationId: `${TUESDAY}:a`, expectedRevision: 1 }
type Ledger = Awaited<ReturnType<typeof aBudget>>['ledger']
