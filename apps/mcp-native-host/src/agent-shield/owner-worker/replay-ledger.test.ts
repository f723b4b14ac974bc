/*
 * Tests the ledger on real files with a clock that the test sets, so that hours pass without
 * waiting. Asking for an id stores it and says whether it was new. A full, damaged or unusable
 * ledger throws instead, which callers must also take as a refusal. The last tests cover input
 * that must be refused before the storage is touched.
 */
import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { createDurableRowsStore } from '@orvane-tavra/durable-rows'
import { expect, it } from 'vitest'
import { aFolder } from '../../../../../packages/local-agents/test/a-folder.ts'
import { createReplayLedger, openWorkerReplayLedger } from './replay-ledger.ts'

const aFile = async () => join(await aFolder(), 'replays.json')

it('lets an agent’s request through once within an hour, also after a restart', async () => {
  const file = await aFile()
  let now = 1000
  // Each call makes a new store and a new ledger on the same file, as a restart would.
  const open = () => createReplayLedger({ transact: createDurableRowsStore({ file }), clock: () => now })
  const first = open()
  // All three start before any is finished, so the check and the writing of a row must be one
  // step. Otherwise both requests of codex could count as new.
  const all = [first.consume('codex', 'a'), first.consume('codex', 'a'), first.consume('claude', 'a')]
  expect(await Promise.all(all)).toEqual([true, false, true])
  expect(await open().consume('codex', 'a')).toBe(false)
  // The row was written at 1000 and expires at 3,601,000. The clock now shows 3,600,999, one
  // millisecond before that. The refused repeat in between hasn't prolonged it.
  now += 3_599_999
  expect(await open().consume('codex', 'a')).toBe(false)
  now += 1
  expect(await open().consume('codex', 'a')).toBe(true)
})

it('refuses new requests of an agent that made too many, and still knows the earlier ones', async () => {
  let now = 0
  const transact = createDurableRowsStore({ file: await aFile() })
  const ledger = createReplayLedger({ transact, maxEntries: 16, ttlMs: 1000, clock: () => now })
  for (let n = 0; n < 16; n++) expect(await ledger.consume('codex', `${n}`)).toBe(true)
  await expect(ledger.consume('codex', 'one-more')).rejects.toThrow('replay ledger full')
  // A known id is looked for before the rows are counted, so a repeat is still told apart when the
  // agent has no room left.
  expect(await ledger.consume('codex', '3')).toBe(false)
  expect(await ledger.consume('claude', '3')).toBe(true)
  // All 16 rows were written at 0 and expire at exactly 1000, which makes room again.
  now = 1000
  expect(await ledger.consume('codex', 'one-more')).toBe(true)
})

it('remembers a request for an hour, also when the clock was a year ahead', async () => {
  let now = 366 * 24 * 3_600_000
  const ledger = createReplayLedger({ transact: createDurableRowsStore({ file: await aFile() }), clock: () => now })
  await ledger.consume('codex', 'a')
  // The stored row expires a year from now. The next call cuts that down to 3,600,000, an hour
  // from the new time, and stores it even though the request is refused.
  now = 0
  expect(await ledger.consume('codex', 'a')).toBe(false)
  now = 3_599_999
  expect(await ledger.consume('codex', 'a')).toBe(false)
  now += 1
  expect(await ledger.consume('codex', 'a')).toBe(true)
})

it.each([
  ['a row without an id', '[{"e":9}]', 'replay ledger corrupt'],
  ['a row whose time is no whole number', '[{"k":"codex:a","e":"9"}]', 'replay ledger corrupt'],
  ['half a file', '[{"k":"cod', 'storage_corrupt'],
])('refuses every request after finding %s, and keeps the file', async (_what, text, refusal) => {
  const file = await aFile()
  await writeFile(file, text)
  // Opening succeeds, since the file is read only when a request comes.
  await expect(openWorkerReplayLedger({ ORVANE_TAVRA_REPLAY_STORE: file }).consume('codex', 'a')).rejects.toThrow(
    refusal,
  )
  // Starting over with an empty file would forget the earlier requests and let them run again.
  expect(await readFile(file, 'utf8')).toBe(text)
})

it.each([
  ['a long agent id', 'a'.repeat(65), 'a'],
  ['no request id', 'codex', ''],
  ['a blank in the request id', 'codex', 'a b'],
])('refuses %s', async (_what, agentId, requestId) => {
  // The storage fails the test if it is reached, so the refusal must come from the check of the
  // key.
  const ledger = createReplayLedger({ transact: () => expect.unreachable() })
  await expect(ledger.consume(agentId, requestId)).rejects.toThrow('replay ledger refused')
})

// Each value lies one step outside its range. The limits themselves are allowed.
it.each([{ ttlMs: 999 }, { ttlMs: 604_800_001 }, { maxEntries: 15 }, { maxEntries: 20_001 }])(
  'isn’t made with the bounds %o',
  (bounds) => {
    expect(() => createReplayLedger({ transact: () => expect.unreachable(), ...bounds })).toThrow('invalid replay')
  },
)

// The last path is absolute, and only its null character rules it out.
it.each([undefined, '', 'replays.json', '/replays\0.json'])('isn’t opened at %j', (file) => {
  expect(() => openWorkerReplayLedger({ ORVANE_TAVRA_REPLAY_STORE: file })).toThrow('durable replay store required')
})
