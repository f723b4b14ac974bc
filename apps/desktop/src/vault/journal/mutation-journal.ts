/**
 * The durable journal of writes to the vault server.
 *
 * Each write is recorded before it is sent, and cleared once the server's answer is known. If the connection breaks or the
 * app ends in between, the row stays, and no other write of that account begins until a fresh read of the vault shows what
 * became of it. So no write is sent twice, and none is forgotten.
 */
import { isDeepStrictEqual } from 'node:util'
import { createLedgerWriter, LedgerError, type Transact } from '@orvane-tavra/durable-rows'
import type { ItemRecord } from '@orvane-tavra/web-core/records'
import { isVaultId, isWithin } from '../../lib/plain-records.ts'
import { isAttemptId, itemRecord, type JournalRow, journalRow } from './journal-rows.ts'

interface JournalOptions {
  transact: Transact
  maxBytes?: number
  maxRows?: number
  maxPending?: number
}

/** The recorded write of each account. */
type Writes = Map<string, JournalRow>
/** Why a change was refused. The stored rows are as they were, and the journal goes on. */
type Refusal = 'mutation_pending' | 'mutation_state_full' | 'mutation_not_found' | 'mutation_mismatch'

const MAX_BYTES = 2 ** 18
const MAX_ROWS = 128
const MAX_PENDING = 16

export type MutationJournal = ReturnType<typeof createDesktopMutationJournal>

export function createDesktopMutationJournal({
  transact,
  maxBytes = MAX_BYTES,
  maxRows = MAX_ROWS,
  maxPending = MAX_PENDING,
}: JournalOptions) {
  if (process.type === 'renderer') throw new LedgerError('mutation_main_process_only')
  if (typeof transact !== 'function') throw new TypeError('Durable mutation transaction required')
  const areBoundsValid =
    isWithin(maxBytes, MAX_BYTES, 2) && isWithin(maxRows, MAX_ROWS) && isWithin(maxPending, MAX_PENDING)
  if (!areBoundsValid) throw new TypeError('Invalid mutation storage bound')

  const writer = createLedgerWriter({
    transact,
    maxPending,
    read,
    write: rowsOf,
    failure: (reason) => new LedgerError(`mutation_${reason}`),
  })
  const ready = change(() => null)
  // Whoever waits for it gets the failure. Until then it must not end the process as one that nobody looks at.
  ready.catch(() => {})

  function read(stored: unknown[]): Writes {
    const rows = Array.from(stored, journalRow)
    const writes: Writes = new Map()
    for (const row of rows) {
      if (!row || writes.has(row.ownerId)) throw new Error('damaged journal')
      writes.set(row.ownerId, row)
    }
    if (!hasRoomFor(writes)) throw new Error('damaged journal')
    return writes
  }

  function hasRoomFor(writes: Writes): boolean {
    return writes.size <= maxRows && Buffer.byteLength(JSON.stringify(rowsOf(writes))) <= maxBytes
  }

  async function change(edit: (writes: Writes) => Refusal | null): Promise<true> {
    const refusal = await writer.change(edit)
    if (refusal) throw new LedgerError(refusal)
    return true
  }

  /** Records a write that is about to be sent. `expectedRevision` is null for a new item. */
  async function begin(ownerId: string, record: ItemRecord, expectedRevision: number | null) {
    const attemptId = crypto.randomUUID()
    const row = journalRow({ ownerId, record, expectedRevision, attemptId })
    if (!row) throw new LedgerError('invalid_mutation')
    if (!hasRoomFor(new Map([[ownerId, row]]))) throw new LedgerError('mutation_entry_too_large')

    await change((writes) => {
      if (writes.has(ownerId)) return 'mutation_pending'
      writes.set(ownerId, row)
      if (hasRoomFor(writes)) return null
      writes.delete(ownerId)
      return 'mutation_state_full'
    })
    return { ok: true, attemptId } as const
  }

  /** Removes a write whose outcome is known. An older attempt can't remove a newer one, not even of the same record. */
  async function clear(ownerId: string, record: ItemRecord, attemptId: string): Promise<true> {
    const written = itemRecord(record, ownerId)
    if (!written || !isAttemptId(attemptId)) throw new LedgerError('invalid_mutation')

    return change((writes) => {
      const row = writes.get(ownerId)
      if (!row) return 'mutation_not_found'
      if (row.attemptId !== attemptId || !isDeepStrictEqual(row.record, written)) return 'mutation_mismatch'
      writes.delete(ownerId)
      return null
    })
  }

  /** Returns the account's recorded write as of this process's last change, or null. Only `begin` sees other processes. */
  function pending(ownerId: string): JournalRow | null {
    if (writer.faulted) throw new LedgerError('mutation_storage_faulted')
    if (!writer.committed) throw new LedgerError('mutation_not_ready')
    if (!isVaultId(ownerId)) throw new LedgerError('invalid_mutation_owner')
    return structuredClone(writer.committed.get(ownerId) ?? null)
  }

  return Object.freeze({
    ready,
    begin,
    clear,
    pending,
    get faulted() {
      return writer.faulted
    },
  })
}

/**
 * A journal for as long as the app runs. One that has stopped, because of a full disk for example, is replaced when somebody
 * asks for `ready`, as every operation on items does first. No write is forgotten, since the file remembers.
 */
export function createRenewableJournal(options: JournalOptions) {
  let journal = createDesktopMutationJournal(options)
  return {
    get ready() {
      if (journal.faulted) journal = createDesktopMutationJournal(options)
      return journal.ready
    },
    begin: (...write: Parameters<MutationJournal['begin']>) => journal.begin(...write),
    clear: (...write: Parameters<MutationJournal['clear']>) => journal.clear(...write),
    pending: (ownerId: string) => journal.pending(ownerId),
  }
}

function rowsOf(writes: Writes): JournalRow[] {
  return [...writes.values()].sort((one, other) => (one.ownerId < other.ownerId ? -1 : 1))
}
