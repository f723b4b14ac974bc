/**
 * The rows of the record of calls: who called which provider, when, and how it ended.
 *
 * Nothing in a row was written by an app or a provider. Even a model's name can be any text, so it is never kept.
 */
import { isWithin, plainRecord } from '../../lib/plain-records.ts'
import { isGatewayApp, isKeyProvider } from '../apps-and-providers.ts'
import { AUDIT_REASONS, type AuditEntry, type AuditReason } from '../call-usage.ts'

export interface AuditRow extends AuditEntry {
  model: null
}

const OWNER_ID = /^[\w-]{1,160}$/
const UUID = /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/
const ROW = ['ownerId', 'app', 'id', 'provider', 'status', 'time', 'model', 'tokens', 'cost']

/** Returns an entry as it is stored, or null when it doesn't say whose call it was and how it ended. */
export function auditRow(entry: unknown): AuditRow | null {
  if (typeof entry !== 'object' || entry === null || Array.isArray(entry)) return null
  const { ownerId, app, id, ticketId, provider, status, time, tokens, cost, reason } = entry as Record<string, unknown>

  const isOfTicket = app === 'cloud' && isUuid(ticketId)
  if (!isOfTicket && (!isGatewayApp(app) || ticketId !== undefined)) return null
  if (!isOwnerId(ownerId) || !isUuid(id) || !isKeyProvider(provider)) return null
  if (!isWithin(status, 599, 100) || !isTime(time)) return null
  return {
    ownerId,
    app,
    id,
    ...(isOfTicket && { ticketId }),
    provider,
    status,
    time,
    model: null,
    tokens: isWithin(tokens, Number.MAX_SAFE_INTEGER, 0) ? tokens : null,
    cost: isCost(cost) ? cost : null,
    ...(isReason(reason) && { reason }),
  }
}

/** Returns a row of the file built afresh, or null when it isn't what `auditRow` makes. */
export function storedAuditRow(stored: unknown): AuditRow | null {
  const fields = plainRecord(stored, { required: ROW, optional: ['ticketId', 'reason'] })
  const row = auditRow(fields)
  if (!fields || !row || fields.model !== null) return null
  const isSame = row.tokens === fields.tokens && row.cost === fields.cost && row.reason === (fields.reason ?? undefined)
  return isSame ? row : null
}

/** Whether a row of the file says exactly what a sound one does. */
export function isSameRow(stored: unknown, row: AuditRow | undefined): boolean {
  if (!row || typeof stored !== 'object' || stored === null) return false
  const fields = Object.entries(row)
  return (
    Object.keys(stored).length === fields.length &&
    fields.every(([name, value]) => (stored as Record<string, unknown>)[name] === value)
  )
}

const lengths = new WeakMap<AuditRow, number>()

/** Returns how long a row is in the file. All its texts are ASCII, and rows are never changed in place. */
export function lengthOf(row: AuditRow): number {
  const length = lengths.get(row) ?? JSON.stringify(row).length
  lengths.set(row, length)
  return length
}

export function isOwnerId(value: unknown): value is string {
  return typeof value === 'string' && OWNER_ID.test(value)
}

function isUuid(value: unknown): value is string {
  return typeof value === 'string' && UUID.test(value)
}

/** Whether a text is the way in which a date of our era is written. */
function isTime(value: unknown): value is string {
  return typeof value === 'string' && value.length === 24 && new Date(value).toJSON() === value
}

function isCost(value: unknown): value is number {
  return Number.isFinite(value) && Number(value) >= 0
}

function isReason(value: unknown): value is AuditReason {
  return AUDIT_REASONS.includes(value as AuditReason)
}
