/*
 * Runs the ledger writer on a store in memory, or on one that misbehaves in a chosen way. A change
 * waits for its turn, edits the rows that the store hands to the transform, and counts once the
 * store confirms it. What fails before the store is asked leaves the writer usable, while a
 * failure from then on stops it for good.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { expect, it, vi } from 'vitest'
import { createLedgerWriter } from './ledger-writer.ts'
import type { Transact } from './rows-store.ts'

/** A ledger of numbers in memory. What it stores may not be negative. */
function aLedger({ transact, maxPending = 3 }: { transact?: Transact; maxPending?: number } = {}) {
  let stored: unknown[] = [1]
  const store: Transact = vi.fn(async (transform) => {
    await wait(1)
    // The transform gets a copy, and `stored` is replaced only after it returns, so an edit or a
    // `write` that throws leaves the old rows.
    stored = [...transform([...stored])]
    return { committed: true } as const
  })
  const writer = createLedgerWriter({
    transact: transact ?? store,
    maxPending,
    read: (rows) => rows as number[],
    write(rows) {
      if (rows.some((row) => row < 0)) throw new Error('bad rows')
      return rows
    },
    failure: (reason) => new Error(`ledger_${reason}`),
  })
  return { writer, store, stored: () => stored }
}

it('runs changes in order, and shows what the last one has stored', async () => {
  const { writer, stored } = aLedger()
  expect(writer.committed).toBeNull()
  // This one has the first turn and keeps it while it prepares, so the quick one finds [1, 2].
  // `push` answers the new length, hence 2 and 3.
  const slow = writer.prepareChange(async () => {
    await wait(5)
    return (rows) => rows.push(2)
  })
  const quick = writer.change((rows) => rows.push(3))
  expect(writer.pending).toBe(2)
  expect(await Promise.all([slow, quick])).toEqual([2, 3])
  expect(stored()).toEqual([1, 2, 3])
  expect(writer).toMatchObject({ committed: [1, 2, 3], pending: 0, faulted: false })
})

it('refuses what is too much at once, and goes on', async () => {
  const { writer, stored } = aLedger({ maxPending: 1 })
  const first = writer.change((rows) => rows.push(2))
  await expect(writer.change((rows) => rows.push(3))).rejects.toThrow('ledger_queue_full')
  await first
  await writer.change((rows) => rows.push(4))
  expect(stored()).toEqual([1, 2, 4])
})

it('passes on what fails before anything is changed, and goes on', async () => {
  const { writer } = aLedger()
  const failing = writer.prepareChange(() => Promise.reject(new Error('no feed')))
  await expect(failing).rejects.toThrow('no feed')
  expect(await writer.change((rows) => rows.length)).toBe(1)
})

it.each<[string, Transact]>([
  ['fails', () => Promise.reject(new Error('/home/ada/rows.json'))],
  ['doesn’t confirm', async (transform) => ({ committed: transform([]).length < 0 }) as never],
  ['answers nothing', async (transform) => void transform([]) as never],
  ['never asks for the new rows', async () => ({ committed: true })],
  [
    'asks for them twice',
    async (transform) => {
      transform([])
      try {
        // The writer throws on the second call. Even though this store swallows that and confirms,
        // the writer has counted two calls and stops.
        transform([])
      } catch {}
      return { committed: true }
    },
  ],
  ['hands over rows that break a rule', async (transform) => [transform([-1])] as never],
])('stops for good when the store %s', async (_what, transact) => {
  const spy = vi.fn(transact)
  const { writer } = aLedger({ transact: spy })
  // Both are accepted before anything has failed. The second is refused when its turn comes, so
  // the store is called just once.
  const [first, waiting] = [writer.change(() => 1), writer.change(() => 2)]
  // The anchors prove that the text of the store's own error, which may hold a path, isn't passed
  // on.
  await expect(first).rejects.toThrow(/^ledger_storage_faulted$/)
  await expect(waiting).rejects.toThrow('ledger_storage_faulted')
  await expect(writer.change(() => 3)).rejects.toThrow('ledger_storage_faulted')
  expect(writer).toMatchObject({ faulted: true, pending: 0, committed: null })
  expect(spy).toHaveBeenCalledOnce()
})

it('stops for good when a change fails or breaks a rule, and stores nothing of it', async () => {
  const { writer, stored } = aLedger()
  await expect(writer.change((rows) => rows.push(-1))).rejects.toThrow('ledger_storage_faulted')
  await expect(writer.change((rows) => rows.push(2))).rejects.toThrow('ledger_storage_faulted')
  expect(stored()).toEqual([1])
})
