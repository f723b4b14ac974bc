/*
 * Runs the audit ledger on a real file through the durable rows store, and compares what `read`
 * shows with the text that was stored. Each test makes its own entries and its own ledger, and a
 * second ledger over the same `transact` plays the part of a restart. Entries that are refused
 * must leave the ledger working, while a damaged file must stop it for good and stay untouched.
 */
import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { createDurableRowsStore, type Transact } from '@orvane-tavra/durable-rows'
import { expect, it, onTestFinished } from 'vitest'
import { aFolder } from '../../../../../packages/local-agents/test/a-folder.ts'
import type { AuditEntry } from '../call-usage.ts'
import { createGatewayAuditLedger } from './audit-ledger.ts'

const CONNECTION = '6f1c7a52-0d3e-4b8a-9c41-2e5d7f90a1b3'
const TICKET = 'c2b8e0d4-7a19-4f36-a5e2-81d0b3c6f794'

/**
 * Makes a sound entry of a local app, in which `changes` replaces or adds fields. They are typed
 * as a plain object so that tests can also pass values that AuditEntry forbids.
 */
function anEntry(changes: object = {}): AuditEntry {
  const call = { ownerId: 'ada', app: 'codex', id: CONNECTION, provider: 'openai', status: 200 }
  return { ...call, time: '2026-03-01T09:30:00.000Z', model: null, tokens: 12, cost: null, ...changes }
}

/**
 * The text has to be in the file before the ledger is created, since creating it already starts
 * the first change, which reads the file.
 */
async function aLedger({ text, ...bounds }: { text?: string; maxRows?: number; maxBytes?: number } = {}) {
  const file = join(await aFolder(), 'shield-audit.json')
  if (text !== undefined) await writeFile(file, text)
  const transact = createDurableRowsStore({ file })
  const stored = () => readFile(file, 'utf8')
  return { transact, stored, ledger: createGatewayAuditLedger({ transact, ...bounds }) }
}

it('keeps each call across restarts, and shows owners only their own', async () => {
  const { ledger, transact, stored } = await aLedger()
  // Nothing is committed yet, and the ledger says so instead of showing an empty list that could
  // pass for the truth.
  expect(() => ledger.read('ada')).toThrow('audit_not_ready')
  expect(await ledger.ready).toEqual({ ok: true })
  expect(ledger.read('ada')).toEqual([])

  await ledger.append(anEntry({ status: 429, tokens: null, reason: 'spend_cap_reached' }))
  await ledger.append(anEntry({ ownerId: 'bob' }))
  const settled = anEntry({ app: 'cloud', ticketId: TICKET, cost: 1_250_000, reason: 'spend_settled' })
  expect(await ledger.append(settled)).toEqual({ ok: true, retained: 3, dropped: 0 })
  expect(JSON.parse(await stored())[2]).toStrictEqual(settled)

  const restarted = createGatewayAuditLedger({ transact })
  await restarted.ready
  const rows = restarted.read('ada')
  // An array must match in length too, so this also proves that bob's row is left out.
  expect(rows).toMatchObject([{ status: 429, reason: 'spend_cap_reached' }, { ticketId: TICKET }])
  expect(Object.keys(rows[0]!)).not.toContain('ownerId')
  expect(restarted.read('ada', 1)).toEqual(rows.slice(1))
  // The rows handed out are copies. If they weren't, this change would show up in the next read.
  Object.assign(rows[0]!, { status: 200 })
  expect(restarted.read('ada')[0]).toMatchObject({ status: 429 })
})

it('stores nothing that an app or a provider has written', async () => {
  const { ledger, stored } = await aLedger()
  // Only the fields that can't be trusted to be sound are dropped or become null. The call itself
  // is still recorded.
  await ledger.append(
    anEntry({ model: 'gpt', tokens: -1, cost: Number.NaN, reason: 'quota exceeded', prompt: 'hello' }),
  )
  expect(await stored()).toBe(
    `[{"ownerId":"ada","app":"codex","id":"${CONNECTION}","provider":"openai","status":200,` +
      '"time":"2026-03-01T09:30:00.000Z","model":null,"tokens":null,"cost":null}]',
  )
})

// `constructor` and `__proto__` are found on every plain object, so they would get through a check
// that looks names up as properties instead of in the list of known ones.
it.each([
  ['no entry', null],
  ['a list', [anEntry()]],
  ['an unknown app', anEntry({ app: 'constructor' })],
  ['an unknown provider', anEntry({ provider: '__proto__' })],
  ['a cloud call without its ticket', anEntry({ app: 'cloud' })],
  ['a ticket of an app on this computer', anEntry({ ticketId: TICKET })],
  ['an id in capitals', anEntry({ id: CONNECTION.toUpperCase() })],
  ['an owner who is a path', anEntry({ ownerId: '../ada' })],
  ['a status that is none', anEntry({ status: 600 })],
  ['a time without milliseconds', anEntry({ time: '2026-03-01T09:30:00Z' })],
  ['a day that never was', anEntry({ time: '2026-02-30T09:30:00.000Z' })],
])('refuses %s, and goes on', async (_what, entry) => {
  const { ledger } = await aLedger()
  const appended = ledger.append(entry as AuditEntry)
  await expect(appended).rejects.toMatchObject({ code: 'invalid_audit_entry', message: 'invalid_audit_entry' })
  expect(await ledger.append(anEntry())).toMatchObject({ ok: true })
})

it('lets the oldest rows make room, by number and by size', async () => {
  const { ledger } = await aLedger({ maxRows: 3 })
  for (const status of [201, 202, 203]) await ledger.append(anEntry({ status }))
  // All four rows share one id and so count as one caller, whose oldest row, 201, goes.
  expect(await ledger.append(anEntry({ status: 204 }))).toEqual({ ok: true, retained: 3, dropped: 1 })
  expect(ledger.read('ada').map((row) => row.status)).toEqual([202, 203, 204])

  // This length includes the brackets and the two commas, so exactly three rows fit and a single
  // byte more doesn't.
  const size = JSON.stringify([anEntry(), anEntry(), anEntry()]).length
  const { ledger: small, stored } = await aLedger({ maxBytes: size })
  for (let count = 0; count < 3; count++) await small.append(anEntry())
  expect(await stored()).toHaveLength(size)
  // A usual row takes 179 characters, so the bound is 3 × 179 + 4 = 541. The new row takes 336.
  // With two old rows that makes 698, with one 518, so two must go.
  expect(await small.append(anEntry({ ownerId: 'a'.repeat(160) }))).toEqual({ ok: true, retained: 2, dropped: 2 })

  // A row that wouldn't fit even alone is refused before it reaches the writer. Otherwise the loop
  // would drop every row, and still have no room.
  const { ledger: tiny } = await aLedger({ maxBytes: 100 })
  await expect(tiny.append(anEntry())).rejects.toThrow('invalid_audit_entry')
  expect(tiny.faulted).toBe(false)
})

it('keeps what others did while one agent calls without end', async () => {
  const { ledger } = await aLedger({ maxRows: 6 })
  const others = [anEntry({ status: 201 }), anEntry({ status: 202 }), anEntry({ ownerId: 'bob' })]
  for (const entry of others) await ledger.append(entry)
  for (let call = 0; call < 20; call++) {
    // The id is new each time, so only the ticket ties these calls together. Counted by id, each
    // would be a caller with one row, and the three others, which share an id, would be pushed out
    // first.
    await ledger.append(anEntry({ app: 'cloud', id: crypto.randomUUID(), ticketId: TICKET, status: 400 + call }))
  }
  // With 403 there are seven rows, four of them the ticket's, so its oldest goes, and so on up to
  // 419. Bob's row is kept as well but isn't ada's to see.
  expect(ledger.read('ada').map((row) => row.status)).toEqual([201, 202, 417, 418, 419])
})

it.each([
  ['ada', 0],
  ['ada', 1001],
  ['ada', 1.5],
  ['', 1],
])('refuses to read for %j the last %j', async (ownerId, limit) => {
  const { ledger } = await aLedger()
  await ledger.ready
  expect(() => ledger.read(ownerId, limit)).toThrow('invalid_audit_query')
})

it('reads a row without a reason, whichever way it was written', async () => {
  const { ledger, stored } = await aLedger({ text: JSON.stringify([{ ...anEntry(), reason: null }]) })
  await ledger.ready
  // The opening change writes back the rows it has read, so the null reason is gone from the file
  // without any append.
  expect(JSON.parse(await stored())).toStrictEqual([anEntry()])
})

// Entries from the gateway are tidied, but rows of the file are not: a model or a negative cost
// there means that something else wrote it. Nor is a file with four rows cut down to a bound of
// three.
it.each([
  ['half an array', '[{'],
  ['a model', JSON.stringify([anEntry({ model: 'gpt' })])],
  ['a reason in other words', JSON.stringify([anEntry({ reason: 'quota exceeded' })])],
  ['a negative cost', JSON.stringify([anEntry({ cost: -1 })])],
  ['a field too many', JSON.stringify([anEntry({ prompt: 'hello' })])],
  ['a row too many', JSON.stringify(Array.from({ length: 4 }, () => anEntry()))],
])('stops for good at a file with %s, and leaves it as it is', async (_what, text) => {
  const { ledger, stored } = await aLedger({ text, maxRows: 3 })
  await expect(ledger.ready).rejects.toMatchObject({ code: 'audit_storage_faulted' })
  // Nothing was ever committed, so the ledger is faulted without having been initialized.
  expect(ledger).toMatchObject({ faulted: true, initialized: false })
  await expect(ledger.append(anEntry())).rejects.toThrow('audit_storage_faulted')
  expect(() => ledger.read('ada')).toThrow('audit_storage_faulted')
  expect(await stored()).toBe(text)
})

it('refuses what there are too many of at once, and goes on', async () => {
  const { transact } = await aLedger()
  const ledger = createGatewayAuditLedger({ transact, maxPending: 2 })
  const appended = ledger.append(anEntry())
  // The opening change is still in the queue and counts along with this entry, so the bound of two
  // is reached after one append.
  expect(ledger.pending).toBe(2)
  await expect(ledger.append(anEntry())).rejects.toMatchObject({ code: 'audit_queue_full' })
  expect(await appended).toMatchObject({ retained: 1 })
  expect(await ledger.append(anEntry())).toMatchObject({ retained: 2 })
})

// An empty list already takes two bytes for its brackets, so a bound of one could hold nothing.
it.each([
  [{ transact: undefined }, 'Durable audit transaction required'],
  [{ maxRows: 10_001 }, 'Invalid audit storage bound'],
  [{ maxBytes: 1 }, 'Invalid audit storage bound'],
  [{ maxPending: 0 }, 'Invalid audit storage bound'],
])('refuses the options %j', async (options, refusal) => {
  const { transact } = await aLedger()
  // The options come last, so an explicit `undefined` replaces the working `transact`.
  const create = () => createGatewayAuditLedger({ transact, ...options } as { transact: Transact })
  expect(create).toThrow(new TypeError(refusal))
})

it('stays out of the processes that show pages', async () => {
  const { transact } = await aLedger()
  Object.assign(process, { type: 'renderer' })
  // `process` is shared with the other tests of this file, and a type left behind would make each
  // later ledger refuse to start.
  onTestFinished(() => void Reflect.deleteProperty(process, 'type'))
  expect(() => createGatewayAuditLedger({ transact })).toThrow('audit_main_process_only')
})
