/**
 * The one way in which a ledger changes its rows.
 *
 * Changes run one at a time, and only so many may wait. Each is decided on the stored rows, under the store's lock. After
 * any doubt about what is stored, the writer stops for good and the file stays as it is: a change that is tried again
 * might count twice, and a ledger that starts from nothing would have forgotten everything. A new writer reads the file
 * again.
 */
import type { Transact } from './rows-store.ts'
import { createTurns } from './turns.ts'

export interface LedgerWriterOptions<State> {
  transact: Transact
  /** How many changes there may be at a time: those that wait, and the one under way. */
  maxPending: number
  /** Makes the ledger's state of the stored rows. Throws when they break one of its rules. */
  read(rows: unknown[]): State
  /** Makes the rows to be stored. Throws when `read` would refuse them. */
  write(state: State): readonly unknown[]
  /** Makes the error that the caller gets. What has happened in the store never reaches it. */
  failure(reason: 'storage_faulted' | 'queue_full'): Error
}

type Edit<State, Answer> = (state: State) => Answer

export type LedgerWriter<State> = ReturnType<typeof createLedgerWriter<State>>

export function createLedgerWriter<State>({ transact, maxPending, read, write, failure }: LedgerWriterOptions<State>) {
  const inTurn = createTurns()
  let pending = 0
  let faulted = false
  let committed: State | null = null

  /**
   * Lets `edit` change the state, and returns its answer once the new rows are durable. An `edit` that throws stops the
   * writer; one that refuses says so in its answer.
   */
  function change<Answer>(edit: Edit<State, Answer>): Promise<Answer> {
    return prepareChange(async () => edit)
  }

  /** The same for an `edit` that takes a while to make. What fails before there is one changes nothing and stops nothing. */
  async function prepareChange<Answer>(prepare: () => Promise<Edit<State, Answer>>): Promise<Answer> {
    if (faulted) throw failure('storage_faulted')
    if (pending >= maxPending) throw failure('queue_full')
    pending++
    try {
      return await inTurn(async () => {
        const edit = await prepare()
        if (faulted) throw failure('storage_faulted')
        return await commit(edit)
      })
    } finally {
      pending--
    }
  }

  async function commit<Answer>(edit: Edit<State, Answer>): Promise<Answer> {
    let calls = 0
    let changed = null as { state: State; answer: Answer } | null
    try {
      const result = await transact((rows) => {
        calls++
        if (calls > 1 || faulted) throw new Error('a change runs once')
        const state = read(rows)
        const answer = edit(state)
        const next = write(state)
        changed = { state, answer }
        return next
      })
      if (calls !== 1 || changed === null || result?.committed !== true) throw new Error('not confirmed')
    } catch {
      faulted = true
      throw failure('storage_faulted')
    }
    committed = changed.state
    return changed.answer
  }

  return {
    change,
    prepareChange,
    /** The state after the last change of this writer, or null before the first. */
    get committed() {
      return committed
    },
    get pending() {
      return pending
    },
    /** Whether the writer has stopped for good. */
    get faulted() {
      return faulted
    },
  }
}
