/**
 * The record of calls, as the gateway keeps it.
 *
 * Without a ledger it is a list in memory. With one, each call becomes a durable row, and the gateway serves nobody any more
 * once a row may be missing. Nothing is written twice.
 */

import type { AuditEntry } from '../call-usage.ts'
import { refuse } from '../gateway-error.ts'
import type { GatewayAuditLedger } from './audit-ledger.ts'

export interface AuditStatus {
  mode: 'durable' | 'memory'
  state: 'faulted' | 'initializing' | 'pending' | 'ready' | 'volatile'
  /** The rows that are being written. */
  pending: number
}

export interface AuditTrail {
  /** Waits until the record can take a call. Refuses when it never will. */
  ready(): Promise<void>
  /** Completes once the entry is kept, or can't be. */
  add(entry: AuditEntry): Promise<void>
  read(ownerId: string): Omit<AuditEntry, 'ownerId'>[]
  readonly status: AuditStatus
}

const MAX_IN_MEMORY = 1000
/** The rows that are written at a time. Others wait. */
const MAX_PENDING = 16

export function createMemoryTrail(): AuditTrail {
  let entries: AuditEntry[] = []
  return {
    ready: async () => {},
    async add(entry) {
      entries = [...entries, entry].slice(-MAX_IN_MEMORY)
    },
    read: (owner) => entries.flatMap(({ ownerId, ...entry }) => (ownerId === owner ? entry : [])),
    status: { mode: 'memory', state: 'volatile', pending: 0 },
  }
}

export function createDurableTrail(ledger: GatewayAuditLedger, onFault: () => void): AuditTrail {
  let isReady = false
  let isFaulted = false
  let pending = 0
  let rowWritten = Promise.withResolvers<void>()
  const checked = ledger.ready.then(() => {
    isReady = true
  }, fault)

  function fault() {
    if (isFaulted) return
    isFaulted = true
    onFault()
  }

  async function ready() {
    await checked
    while (pending >= MAX_PENDING && !isFaulted) await rowWritten.promise
    if (ledger.faulted) fault()
    if (isFaulted) refuse(503, 'audit_storage_unavailable')
  }

  async function add(entry: AuditEntry) {
    while (pending >= MAX_PENDING) await rowWritten.promise
    if (isFaulted) return
    pending++
    try {
      await ledger.append(entry)
    } catch {
      fault()
    } finally {
      pending--
      rowWritten.resolve()
      rowWritten = Promise.withResolvers()
    }
  }

  function read(ownerId: string) {
    if (!isReady || isFaulted) return []
    try {
      return ledger.read(ownerId)
    } catch {
      fault()
      return []
    }
  }

  function state(): AuditStatus['state'] {
    if (isFaulted) return 'faulted'
    if (!isReady) return 'initializing'
    return pending > 0 ? 'pending' : 'ready'
  }

  return {
    ready,
    add,
    read,
    get status() {
      return { mode: 'durable' as const, state: state(), pending }
    },
  }
}
