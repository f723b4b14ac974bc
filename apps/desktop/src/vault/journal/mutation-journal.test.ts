/*
 * Runs the write journal over a real file and checks both what it answers and what the file holds
 * afterwards. The tests follow a write from begin through pending to clear, also across a second
 * journal on the same file. Others hand over records, sizes, files and options that must be
 * refused. A refused write leaves the journal usable, while a file that breaks the rules stops it
 * for good.
 */
import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { createDurableRowsStore, type Transact } from '@orvane-tavra/durable-rows'
import type { ItemRecord, LiveItemRecord } from '@orvane-tavra/web-core/records'
import { expect, it, onTestFinished } from 'vitest'
import { aFolder } from '../../../../../packages/local-agents/test/a-folder.ts'
import { createDesktopMutationJournal } from './mutation-journal.ts'

/**
 * Another fill gives bytes of the same length but different content.
 */
const base64 = (bytes: number, fill = 1) => Buffer.alloc(bytes, fill).toString('base64')
const sealed = (bytes: number, nonceBytes = 12) =>
  ({ version: 1, algorithm: 1, nonce: base64(nonceBytes), ciphertext: base64(bytes) }) as const

function anItem(changes: Partial<LiveItemRecord> = {}): LiveItemRecord {
  const identity = { kind: 'item', id: 'login', vaultId: 'personal', userId: 'ada', revision: 1 } as const
  return { ...identity, deleted: false, encryptedItemKey: sealed(48), encryptedPayload: sealed(16), ...changes }
}

const aTombstone = (revision: number): ItemRecord => {
  return { kind: 'item', id: 'login', vaultId: 'personal', userId: 'ada', revision, deleted: true }
}

/**
 * A given text is in the file before the journal first reads it. The bounds go on to the journal,
 * not to the store.
 */
async function aJournal({ text, ...bounds }: { text?: string; maxBytes?: number; maxRows?: number } = {}) {
  const file = join(await aFolder(), 'shield-mutations.json')
  if (text !== undefined) await writeFile(file, text)
  const transact = createDurableRowsStore({ file })
  const stored = () => readFile(file, 'utf8')
  return { transact, stored, journal: createDesktopMutationJournal({ transact, ...bounds }) }
}

it('is ready once its file is there, and knows of no write before', async () => {
  const { journal, stored } = await aJournal()
  // pending answers synchronously, so it has to throw as long as the file hasn't been read.
  expect(() => journal.pending('ada')).toThrow('mutation_not_ready')
  await journal.ready
  expect(await stored()).toBe('[]')
  expect(journal.pending('ada')).toBeNull()
  expect(() => journal.pending('__ada')).toThrow('invalid_mutation_owner')
})

it('keeps one write of an account until it is cleared, also after a restart', async () => {
  const { journal, transact, stored } = await aJournal()
  // Nobody awaits ready here: begin works without it.
  const { attemptId } = await journal.begin('ada', anItem(), null)
  const row = { ownerId: 'ada', record: anItem(), expectedRevision: null, attemptId }
  expect(await stored()).toBe(JSON.stringify([row]))
  await expect(journal.begin('ada', anItem(), null)).rejects.toMatchObject({ code: 'mutation_pending' })

  // A second journal over the same file stands for the restarted app.
  const restarted = createDesktopMutationJournal({ transact })
  await restarted.ready
  // Changing what pending returned must not reach the journal's own row, which the next line
  // compares.
  Object.assign(restarted.pending('ada')!.record, { id: 'changed by the caller' })
  expect(restarted.pending('ada')).toEqual(row)
  await expect(restarted.begin('ada', anItem(), null)).rejects.toThrow('mutation_pending')
  expect(await restarted.clear('ada', anItem(), attemptId)).toBe(true)
  expect(restarted.pending('ada')).toBeNull()
  // Once cleared, the account has room for another write. Revision 5 is the one after the expected
  // 4, so the deletion is in order.
  expect(await restarted.begin('ada', aTombstone(5), 4)).toMatchObject({ ok: true })
})

it('clears a write only for who began it, and with the very record', async () => {
  const { journal, stored } = await aJournal()
  const { attemptId } = await journal.begin('ada', anItem(), null)
  const before = await stored()
  // Well formed and equal to the begun record in all but the bytes of its payload.
  const other = anItem({ encryptedPayload: { ...sealed(16), ciphertext: base64(16, 2) } })

  await expect(journal.clear('ada', anItem(), crypto.randomUUID())).rejects.toThrow('mutation_mismatch')
  await expect(journal.clear('ada', other, attemptId)).rejects.toThrow('mutation_mismatch')
  // There is no row for bob, so the refusal differs from that of a row that doesn't match.
  await expect(journal.clear('bob', anItem({ userId: 'bob' }), attemptId)).rejects.toThrow('mutation_not_found')
  await expect(journal.clear('ada', anItem(), attemptId.toUpperCase())).rejects.toThrow('invalid_mutation')
  expect(await stored()).toBe(before)

  // The same fields in reverse order still count as the same record.
  const reordered = Object.fromEntries(Object.entries(anItem()).toReversed()) as unknown as ItemRecord
  expect(await journal.clear('ada', reordered, attemptId)).toBe(true)
})

const MAX_REVISION = Number.MAX_SAFE_INTEGER

// Each record breaks one rule of form. The revision beyond all numbers does follow its
// predecessor, so only the bound on revisions can refuse it. Twenty-two letters A decode to 16
// bytes, a permitted length, but encoding those again adds "==", so the texts differ. With B as
// the last letter, a bit is set that belongs to no byte, and encoding again gives A.
it.each<[string, unknown, number | null]>([
  ['a deletion of a new item', aTombstone(1), null],
  ['a new item at revision 2', anItem({ revision: 2 }), null],
  ['a revision left out', anItem({ revision: 3 }), 1],
  ['a revision beyond all numbers', anItem({ revision: MAX_REVISION + 1 }), MAX_REVISION],
  ['an item of somebody else', anItem({ userId: 'bob' }), null],
  ['an item of the vault’s own system', anItem({ vaultId: '__system' }), null],
  ['a live item without its payload', { ...aTombstone(1), deleted: false, encryptedItemKey: sealed(48) }, null],
  ['a deleted item with a key', { ...aTombstone(2), encryptedItemKey: sealed(48) }, 1],
  ['a short nonce', anItem({ encryptedPayload: sealed(16, 11) }), null],
  ['a short item key', anItem({ encryptedItemKey: sealed(47) }), null],
  ['a payload too long', anItem({ encryptedPayload: sealed(196_609) }), null],
  ['Base64 without its padding', anItem({ encryptedPayload: { ...sealed(16), ciphertext: 'A'.repeat(22) } }), null],
  [
    'Base64 with bits left over',
    anItem({ encryptedPayload: { ...sealed(16), ciphertext: `${'A'.repeat(21)}B==` } }),
    null,
  ],
  ['another version of the envelope', anItem({ encryptedPayload: { ...sealed(16), version: 2 as 1 } }), null],
  ['an unknown field', { ...anItem(), title: 'Bank' }, null],
  ['an unknown field in an envelope', anItem({ encryptedPayload: Object.assign(sealed(16), { key: 'x' }) }), null],
])('refuses %s, and goes on', async (_what, record, expectedRevision) => {
  const { journal } = await aJournal()
  const begun = journal.begin('ada', record as ItemRecord, expectedRevision)
  await expect(begun).rejects.toMatchObject({ code: 'invalid_mutation', message: 'invalid_mutation' })
  // The refused write has left no row behind, or this one would be refused as pending.
  expect(await journal.begin('ada', anItem(), null)).toMatchObject({ ok: true })
})

it('refuses what it has no room for, and goes on', async () => {
  const { journal, stored } = await aJournal({ maxRows: 2, maxBytes: 2000 })
  const begin = (userId: string, bytes = 16) =>
    journal.begin(userId, anItem({ userId, encryptedPayload: sealed(bytes) }), null)

  // 1500 bytes are 2000 characters in Base64, so with its other fields the row exceeds maxBytes on
  // its own.
  await expect(begin('ada', 1500)).rejects.toThrow('mutation_entry_too_large')
  await begin('bob')
  // This row takes about 1775 characters as JSON and would fit alone. Bob's takes about 460 more,
  // which together is over 2000.
  await expect(begin('ada', 1000)).rejects.toThrow('mutation_state_full')
  await begin('ada')
  const before = await stored()
  // Three small rows would stay under 2000 characters, so it is maxRows that refuses this one.
  await expect(begin('cyd')).rejects.toThrow('mutation_state_full')
  expect(await stored()).toBe(before)
  // Ada comes first in the file although bob's write began earlier.
  expect(JSON.parse(before)).toMatchObject([{ ownerId: 'ada' }, { ownerId: 'bob' }])
})

const aRow = { ownerId: 'ada', record: anItem(), expectedRevision: null, attemptId: crypto.randomUUID() }

it.each([
  ['half an array', '[{'],
  ['an attempt id in capitals', JSON.stringify([{ ...aRow, attemptId: aRow.attemptId.toUpperCase() }])],
  ['an account twice', JSON.stringify([aRow, aRow])],
  ['a row with another field', JSON.stringify([{ ...aRow, sent: true }])],
  ['more than its bound', JSON.stringify([{ ...aRow, record: anItem({ encryptedPayload: sealed(1500) }) }])],
])('stops for good at a file with %s, and leaves it as it is', async (_what, text) => {
  // The bound of 2000 matters only for the last file, whose payload alone takes 2000 characters.
  const { journal, stored } = await aJournal({ text, maxBytes: 2000 })
  await expect(journal.ready).rejects.toMatchObject({ code: 'mutation_storage_faulted' })
  expect(journal.faulted).toBe(true)
  await expect(journal.begin('ada', anItem(), null)).rejects.toThrow('mutation_storage_faulted')
  expect(() => journal.pending('ada')).toThrow('mutation_storage_faulted')
  // An unreadable file isn't replaced by an empty list, which would forget a write whose outcome
  // is unknown.
  expect(await stored()).toBe(text)
})

it.each([
  [{ transact: undefined }, 'Durable mutation transaction required'],
  [{ maxRows: 129 }, 'Invalid mutation storage bound'],
  [{ maxBytes: 1 }, 'Invalid mutation storage bound'],
  [{ maxPending: 0 }, 'Invalid mutation storage bound'],
])('refuses the options %j', async (options, refusal) => {
  // The options are spread after transact, so the first case can take it away.
  const { transact } = await aJournal()
  const create = () => createDesktopMutationJournal({ transact, ...options } as { transact: Transact })
  expect(create).toThrow(new TypeError(refusal))
})

it('stays out of the processes that show pages', async () => {
  // This has to come before the process type changes, because aJournal creates a journal itself.
  const { transact } = await aJournal()
  // Electron sets process.type to 'renderer' in the processes that show pages. Plain Node has no
  // such property, so it is deleted again when the test ends.
  Object.assign(process, { type: 'renderer' })
  onTestFinished(() => void Reflect.deleteProperty(process, 'type'))
  expect(() => createDesktopMutationJournal({ transact })).toThrow('mutation_main_process_only')
})
