/**
 * The durable record of the gateway's calls, from which the owner sees what each app did.
 *
 * It holds what happened lately. When it is full, the oldest row makes room of the app or ticket that has the most: an agent
 * that calls without end can't push out what others did. An entry whose storing failed may be there or not, so it is never
 * stored again, and the ledger stops for good.
 */
import { createLedgerWriter, LedgerError, type Transact } from '@orvane-tavra/durable-rows'
import { isWithin } from '../../lib/plain-records.ts'
import type { AuditEntry } from '../call-usage.ts'
import { type AuditRow, auditRow, isOwnerId, isSameRow, lengthOf, storedAuditRow } from './audit-rows.ts'

interface AuditLedgerOptions {
  transact: Transact
  maxRows?: number
  maxBytes?: number
  maxPending?: number
}

const MEGABYTE = 2 ** 20

export type GatewayAuditLedger = ReturnType<typeof createGatewayAuditLedger>

export function createGatewayAuditLedger({
  transact,
  maxRows = 1000,
  maxBytes = MEGABYTE,
  maxPending = 128,
}: AuditLedgerOptions) {
  if (process.type === 'renderer') throw new LedgerError('audit_main_process_only')
  if (typeof transact !== 'function') throw new TypeError('Durable audit transaction required')
  const areBoundsValid = isWithin(maxRows, 10_000) && isWithin(maxBytes, MEGABYTE, 2) && isWithin(maxPending, 4096)
  if (!areBoundsValid) throw new TypeError('Invalid audit storage bound')

  const writer = createLedgerWriter({
    transact,
    maxPending,
    read,
    write: (rows) => rows,
    failure: (reason) => new LedgerError(`audit_${reason}`),
  })
  const ready = writer.change(() => ({ ok: true }) as const)
  // Whoever waits for it gets the failure. Until then it must not end the process as one that nobody looks at.
  ready.catch(() => {})

  function read(stored: unknown[]): AuditRow[] {
    // Nearly all rows stood at the same place after the last change, and were sound then.
    const known = writer.committed ?? []
    const rows = stored.map((row, n) => (isSameRow(row, known[n]) ? known[n]! : storedAuditRow(row)))
    const sound = rows.filter((row) => row !== null)
    if (sound.length < rows.length || !hasRoomFor(sound)) throw new Error('a damaged record of calls')
    return sound
  }

  function hasRoomFor(rows: readonly AuditRow[]): boolean {
    // The brackets around them, and a comma between any two.
    let length = 1 + Math.max(1, rows.length)
    for (const row of rows) length += lengthOf(row)
    return rows.length <= maxRows && length <= maxBytes
  }

  /** Stores an entry. `dropped` says how many rows have made room for it. */
  async function append(entry: AuditEntry) {
    const row = auditRow(entry)
    if (!row || !hasRoomFor([row])) throw new LedgerError('invalid_audit_entry')

    return writer.change((rows) => {
      rows.push(row)
      let dropped = 0
      for (; !hasRoomFor(rows); dropped++) rows.splice(firstToGo(rows), 1)
      return { ok: true, retained: rows.length, dropped } as const
    })
  }

  /** Returns the owner's last rows as of this process's last change, oldest first. */
  function rowsOfOwner(ownerId: string, limit = maxRows): Omit<AuditRow, 'ownerId'>[] {
    if (writer.faulted) throw new LedgerError('audit_storage_faulted')
    if (!writer.committed) throw new LedgerError('audit_not_ready')
    if (!isOwnerId(ownerId) || !isWithin(limit, maxRows)) throw new LedgerError('invalid_audit_query')
    const own = writer.committed.filter((row) => row.ownerId === ownerId)
    return own.slice(-limit).map(({ ownerId: _, ...row }) => row)
  }

  return Object.freeze({
    kind: 'gateway-audit-v1',
    ready,
    append,
    read: rowsOfOwner,
    get faulted() {
      return writer.faulted
    },
    get initialized() {
      return writer.committed !== null
    },
    get pending() {
      return writer.pending
    },
  })
}

/** Returns the place of the oldest row of whoever has the most. */
function firstToGo(rows: readonly AuditRow[]): number {
  const counts = new Map<string, number>()
  for (const row of rows) counts.set(callerOf(row), (counts.get(callerOf(row)) ?? 0) + 1)
  const most = Math.max(...counts.values())
  return rows.findIndex((row) => counts.get(callerOf(row)) === most)
}

/** Each call with a ticket has an id of its own. */
const callerOf = ({ ticketId, id }: AuditRow) => ticketId ?? id
