/*
 * Checks that change numbers always rise and that their distance tells only how much time has
 * passed. Stores are opened on one database file under different clocks, as if they were several
 * servers, and each `save` returns the number it was given. The clock is read when a store is
 * opened, so a test has to set the time before it calls `open`.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { CiphertextStore } from '../store/ciphertext-store.ts'
import { aVault } from '../store/test/records.ts'

beforeEach(() => {
  // Only these two are faked, because the numbers are made from both: `Date` gives the start,
  // `performance` the time that passes since.
  vi.useFakeTimers({ toFake: ['Date', 'performance'], now: Date.parse('2026-01-15') })
})
afterEach(() => {
  vi.useRealTimers()
})

/** Returns a function that opens the same database once more, as another server does. */
function aDatabase() {
  const folder = mkdtempSync(join(tmpdir(), 'numbers-'))
  const opened: CiphertextStore[] = []
  onTestFinished(() => {
    // The stores are closed first, since the folder holds their database file.
    for (const store of opened) store.close()
    rmSync(folder, { recursive: true })
  })
  return () => {
    const store = new CiphertextStore(join(folder, 'vault.sqlite'))
    opened.push(store)
    return store
  }
}

/** Stores another vault, and returns the number of the change. */
function save(store: CiphertextStore, userId = 'ada'): number {
  // A fresh id makes every save a first revision, so none needs an earlier one to replace.
  const id = crypto.randomUUID()
  return store.putVault(userId, id, aVault({ id, userId })).syncSeq
}

it.each([
  ['as always', '2026-01-15', '2026-01-15'],
  ['after the clock was set back', '2026-01-15', '2026-01-14'],
  ['after it was centuries ahead', '9999-12-31', '2026-01-15'],
])('the numbers of an account don’t tell how often others save, %s', (_when, before, after) => {
  const open = aDatabase()
  vi.setSystemTime(Date.parse(before))
  save(open())
  vi.setSystemTime(Date.parse(after))
  const store = open()
  save(store)
  // The same 10 ms pass with no other saves and with 100. If the numbers were a plain count, the
  // second distance would be larger by 100.
  for (const others of [0, 100]) {
    const first = save(store)
    for (let i = 0; i < others; i++) save(store, 'bob')
    vi.advanceTimersByTime(10)
    // Numbers are in microseconds, so 10 ms should give about 10,000, and from 8,800 to 11,200 is
    // accepted.
    const passedMs = (save(store) - first) / 1000
    // Each number has a random part of less than a millisecond.
    expect(Math.abs(passedMs - 10)).toBeLessThan(1.2)
  }
})

it('the numbers rise and stay exact, whatever the clocks of the servers on a database say', () => {
  const open = aDatabase()
  const servers: CiphertextStore[] = []
  let last = 0
  for (const time of ['2026-01-15', '1970-01-01', '9999-12-31', '2026-01-15', '1970-01-01', '9999-12-31']) {
    vi.setSystemTime(Date.parse(time))
    servers.push(open())
    // All servers opened so far save in turn, so those with an early clock must go on from numbers
    // given out by one that is far ahead.
    for (const server of servers) {
      const number = save(server)
      expect(number).toBeGreaterThan(last)
      last = number
    }
  }
  // The start is capped at 2 ** 52, about half of the safe integers. The year 9999 in microseconds
  // would be far above all of them.
  expect(last).toBeLessThan(Number.MAX_SAFE_INTEGER * 0.6)
  servers[0]!.db.exec('DELETE FROM sync_changes')
  // With the rows gone, this server can know the last number only from `sqlite_sequence`.
  expect(save(servers[1]!)).toBeGreaterThan(last)
})
