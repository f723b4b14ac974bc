/**
 * The rows of the budget file: what each AI app and each cloud ticket may spend, and its calls on the last day it was used.
 *
 * An app has one row, which counts either calls or money. A ticket has two, one for the day and one for its whole life. They
 * are made, charged and removed together. A row is never changed in place: another takes its place, or none does.
 */

import { isRevision, isWithin, plainRecord } from '../../lib/plain-records.ts'
import { type GatewayApp, isGatewayApp } from '../apps-and-providers.ts'
import { NANOS_PER_CENT } from '../prices/nano-dollars.ts'

/** The id of a call, which begins with its day. */
export const OPERATION = /^\d{4}-\d{2}-\d{2}:[\w-]{1,160}$/

interface Row {
  ownerId: string
  /** The last day on which it was used. */
  day: string
  /** Grows with each change of the cap. */
  policyRevision: number
}

/** An app with a cap of calls. */
export interface RequestRow extends Row {
  app: GatewayApp
  count: number
  limit: number
  operations: readonly string[]
}

/** An app with a cap of money. */
export interface UsdRow extends Row {
  app: GatewayApp
  kind: 'usd'
  limitCents: number
  spentNanos: number
  operations: readonly SpendOperation[]
}

/** One of the two limits of a cloud ticket. */
export interface CloudRow extends Row {
  app: 'cloud'
  ticketId: string
  kind: 'cloud'
  scope: 'daily' | 'lifetime'
  limitNanos: number
  spentNanos: number
  operations: readonly SpendOperation[]
}

/** What is held for a call. Once the call is settled, it is what the call has cost, and never changes again. */
export interface SpendOperation {
  id: string
  reservedNanos: number
  settled: boolean
}

export type AppRow = RequestRow | UsdRow
export type SpendRow = UsdRow | CloudRow
export type BudgetRow = AppRow | CloudRow
export type BudgetRows = Map<string, BudgetRow>

const MAX_CAP = 100_000
const ID = /^[\w-]{1,160}$/
const DAY = /^(?!0000)\d{4}-\d{2}-\d{2}$/

const ROW = ['ownerId', 'app', 'day', 'policyRevision', 'operations']
const REQUEST_ROW = [...ROW, 'count', 'limit']
const USD_ROW = [...ROW, 'kind', 'limitCents', 'spentNanos']
const CLOUD_ROW = [...ROW, 'kind', 'ticketId', 'scope', 'limitNanos', 'spentNanos']

/** Whether a value is the id of an owner or of a ticket. */
export function isBudgetId(value: unknown): value is string {
  return typeof value === 'string' && ID.test(value)
}

export function isDay(value: unknown): value is string {
  if (typeof value !== 'string' || !DAY.test(value)) return false
  // Some dates, such as the 30th of February, would become another one.
  const date = new Date(`${value}T00:00:00Z`)
  return !Number.isNaN(date.valueOf()) && date.toISOString().startsWith(value)
}

export function isOperationOf(day: string, value: unknown): value is string {
  return typeof value === 'string' && value.startsWith(day) && OPERATION.test(value)
}

/** Whether a value can be a cap, in calls or in cents. */
export function isCap(value: unknown): value is number {
  return isWithin(value, MAX_CAP)
}

export function isNanos(value: unknown, min = 0): value is number {
  return isWithin(value, Number.MAX_SAFE_INTEGER, min)
}

export function appRow(rows: BudgetRows, ownerId: string, app: string): AppRow | undefined {
  const row = rows.get(JSON.stringify([ownerId, app]))
  return row?.app === 'cloud' ? undefined : row
}

/** Returns the two rows of a ticket. One alone is what a damaged file has left. */
export function ticketRows(rows: BudgetRows, ownerId: string, ticketId: string) {
  const find = (scope: CloudRow['scope']) => {
    const row = rows.get(JSON.stringify([ownerId, 'cloud', ticketId, scope]))
    return row?.app === 'cloud' ? row : undefined
  }
  return { daily: find('daily'), lifetime: find('lifetime') }
}

export function keyOf(row: BudgetRow): string {
  return JSON.stringify(row.app === 'cloud' ? [row.ownerId, row.app, row.ticketId, row.scope] : [row.ownerId, row.app])
}

/** The JSON of every row that was found sound. Rows never change, so none is checked twice. */
const jsonOfSound = new WeakMap<object, string>()

/** Returns how long a row is in the file. All its texts are ASCII. */
export function lengthOf(row: BudgetRow): number {
  return (jsonOfSound.get(row) ?? JSON.stringify(row)).length
}

/**
 * Returns the rows in order and built afresh. Throws when one breaks a rule: a damaged budget must not pass for an empty one.
 * `known` are the rows of the last time, in their order. A full file has thousands of calls, and most of them were there then.
 */
export function readBudget(stored: Iterable<unknown>, known: readonly BudgetRow[] = []): BudgetRows {
  const rows = Array.from(stored, (value, n) => {
    const row = soundRow(value, known[n])
    if (!row) throw new Error('a damaged budget')
    return [keyOf(row), row] as const
  })
  const budget = new Map(rows.sort(([one], [other]) => (one < other ? -1 : 1)))
  if (budget.size < rows.length) throw new Error('a damaged budget')
  return budget
}

function soundRow(value: unknown, known: BudgetRow | undefined): BudgetRow | null {
  if (jsonOfSound.has(value as object)) return value as BudgetRow
  if (known && jsonOfSound.get(known) === JSON.stringify(value)) return known
  const row = cloudRow(value) ?? usdRow(value) ?? requestRow(value)
  if (row) jsonOfSound.set(row, JSON.stringify(row))
  return row
}

function requestRow(value: unknown): RequestRow | null {
  const row = fieldsOf(value, REQUEST_ROW)
  if (!row || !isGatewayApp(row.app) || !isCap(row.limit) || !Array.isArray(row.operations)) return null
  const { ownerId, app, day, count, limit, policyRevision } = row
  const operations = row.operations.toSorted()
  const areValid = operations.every((id, n) => isOperationOf(day, id) && id !== operations[n - 1])
  if (!areValid || count !== operations.length || count > MAX_CAP) return null
  return { ownerId, app, day, count, limit, policyRevision, operations }
}

function usdRow(value: unknown): UsdRow | null {
  const row = fieldsOf(value, USD_ROW)
  if (row?.kind !== 'usd' || !isGatewayApp(row.app) || !isCap(row.limitCents)) return null
  const { ownerId, app, day, kind, limitCents, spentNanos, policyRevision } = row
  const operations = spendOperations(row.operations, day)
  if (!operations || spentNanos !== sumOf(operations)) return null
  return { ownerId, app, day, kind, limitCents, spentNanos, policyRevision, operations }
}

function cloudRow(value: unknown): CloudRow | null {
  const row = fieldsOf(value, CLOUD_ROW)
  if (row?.kind !== 'cloud' || row.app !== 'cloud' || !isBudgetId(row.ticketId)) return null
  const { ownerId, app, ticketId, day, kind, scope, limitNanos, spentNanos, policyRevision } = row
  if (!isNanos(limitNanos) || !isCap(limitNanos / NANOS_PER_CENT)) return null
  const operations = spendOperations(row.operations, day)
  if (!operations || !isNanos(spentNanos, sumOf(operations))) return null
  const isValid = scope === 'lifetime' || (scope === 'daily' && spentNanos === sumOf(operations))
  if (!isValid) return null
  return { ownerId, app, ticketId, day, kind, scope, limitNanos, spentNanos, policyRevision, operations }
}

/** Returns a row's fields, of which those that every row has are checked, or null. */
function fieldsOf(value: unknown, required: readonly string[]): (Row & Record<string, unknown>) | null {
  const row = plainRecord(value, { required })
  if (!row || !isBudgetId(row.ownerId) || !isDay(row.day) || !isRevision(row.policyRevision)) return null
  const { ownerId, day, policyRevision } = row
  return Object.assign(row, { ownerId, day, policyRevision })
}

function spendOperations(value: unknown, day: string): SpendOperation[] | null {
  if (!Array.isArray(value) || !value.every((operation) => isSpendOperation(operation, day))) return null
  const operations = value.map(({ id, reservedNanos, settled }) => ({ id, reservedNanos, settled })).sort(byId)
  const areDistinct = operations.every(({ id }, n) => id !== operations[n - 1]?.id)
  return areDistinct && isNanos(sumOf(operations)) ? operations : null
}

function isSpendOperation(value: SpendOperation | null, day: string): boolean {
  if (!isOperationOf(day, value?.id) || !isNanos(value?.reservedNanos)) return false
  return typeof value?.settled === 'boolean' && Object.keys(value).length === 3
}

export function byId(one: SpendOperation, other: SpendOperation): number {
  return one.id < other.id ? -1 : 1
}

export function sumOf(operations: readonly SpendOperation[]): number {
  return operations.reduce((sum, { reservedNanos }) => sum + reservedNanos, 0)
}
