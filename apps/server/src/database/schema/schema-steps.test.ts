/*
 * Upgrades databases with tables from earlier releases and compares the result with a database
 * that went through the steps from nothing. The helpers turn a schema and its rows into plain
 * values, so that one comparison covers a whole database. The first group works on databases
 * opened without a path. The second writes a real file before each test, because it needs several
 * connections, locks or a look at the bytes on disk. The last test pins the outcome of the first
 * step to a digest.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { sha256Hex } from '../../lib/tokens.ts'
import { CiphertextStore } from '../../store/ciphertext-store.ts'
import { aVault } from '../../store/test/records.ts'
import { type Database, openDatabase } from '../open-database.ts'
import { query } from '../query.ts'
import { createFirstTables } from './first-tables.ts'
import { SCHEMA_STEPS, upgradeSchema } from './schema-steps.ts'
import { ACCOUNTS, ENROLMENT, OTHER_APPLICATIONS, VAULTS } from './test/earlier-releases.ts'

/**
 * The order matters to whoever appends ENROLMENT: its triggers are made on `key_bundles` and
 * `vaults`, so those tables must exist by then.
 */
const EVERYTHING = VAULTS + ACCOUNTS + OTHER_APPLICATIONS

/** Returns every table, index and trigger. Columns are sorted, since an upgrade adds missing columns at the end. */
function schemaOf(db: Database): string[] {
  // SQLite stores no SQL for the indexes that it makes itself for PRIMARY KEY and UNIQUE. They are
  // skipped here, but the table's own text still shows the constraint.
  const objects = query<{ sql: string }>(db, 'SELECT sql FROM sqlite_schema WHERE sql IS NOT NULL ORDER BY type, name')
  return objects.all().map(({ sql }) => {
    // Comments must go before line breaks do: on a single line, `--.*` would swallow the rest of
    // the statement.
    const text = sql.replaceAll(/--.*/g, '').replaceAll(/\s+/g, ' ')
    // Indexes and triggers don't match, so `columns` stays undefined and their text is compared as
    // it is, with its order. That is right for an index, where the order of columns counts.
    const [, name, columns, options] = /^CREATE TABLE (\w+) \((.*)\)([^)]*)$/.exec(text) ?? []
    if (!columns) return text
    // Splits only at commas outside parentheses. `account_id TEXT, app TEXT, PRIMARY KEY
    // (account_id, app)` gives three parts, since the last comma is followed by a `)` with no `(`
    // before it.
    const parts = columns.split(/,(?![^(]*\))/).map((part) => part.trim())
    return [name, options, ...parts.sort()].join('\n')
  })
}

function newSchema(): string[] {
  using db = openDatabase()
  upgradeSchema(db)
  return schemaOf(db)
}

/**
 * Table names are put into the SQL as text, since SQLite can't bind an identifier as a parameter.
 */
function rowsOf(db: Database) {
  const tables = query<{ name: string }>(db, "SELECT name FROM sqlite_schema WHERE type = 'table'").all()
  const rows = (table: string) => query<Record<string, unknown>>(db, `SELECT * FROM ${table}`).all()
  return Object.fromEntries(tables.map(({ name }) => [name, rows(name)]))
}

// The triggers of ENROLMENT are created after the rows of EVERYTHING are inserted, so they don't
// fire for them, and ada's deleted membership stays deleted.
describe('a database of an earlier release', () => {
  it.each([
    ['a server without sign-in', VAULTS],
    ['a server with accounts', VAULTS + ACCOUNTS],
    ['a server with other applications', EVERYTHING],
    ['a host that deletes across applications', EVERYTHING + ENROLMENT],
  ])('from %s keeps every row and gets the schema of a new one', (_about, tables) => {
    using db = openDatabase()
    db.exec(tables)
    const before = rowsOf(db)
    // The column is called device_label today.
    for (const session of before.account_sessions ?? []) delete session.label
    upgradeSchema(db)
    // Allows added columns and tables, but compares lists by length too, so a lost or an extra row
    // in an old table fails.
    expect(rowsOf(db)).toMatchObject(before)
    expect(schemaOf(db)).toEqual(newSchema())
  })

  it('gets what it lacks, once', () => {
    using db = openDatabase()
    db.exec(EVERYTHING)
    upgradeSchema(db)
    const upgraded = rowsOf(db)
    // The ids are random, so only their shape can be checked.
    const id = expect.stringMatching(/^[\w-]{43}$/)
    // Covers both branches of each backfill: a session with a label and one without, and a bucket
    // that starts with `login:ip:` (900000 ms) beside one that doesn't (3600000 ms).
    expect(upgraded).toMatchObject({
      accounts: [{ credential_revision: 1, vault_initialized: 1 }],
      account_sessions: [
        { token_hash: 'one', device_label: 'Chrome on Linux', session_id: id },
        { token_hash: 'two', device_label: null, session_id: id },
      ],
      account_rate_limits: [{ window_ms: 15 * 60_000 }, { window_ms: 60 * 60_000 }],
      v1_delegations: [{ scope: '[]' }],
      v1_codes: [{ scope: '[]' }],
    })
    const [first, second] = upgraded.account_sessions!
    expect(first!.session_id).not.toBe(second!.session_id)
    // The database now counts as many steps as there are, so this call returns before it runs any.
    // New session ids would show up as a difference.
    upgradeSchema(db)
    expect(rowsOf(db)).toEqual(upgraded)
  })
})

describe('a database file', () => {
  let folder: string
  let path: string
  beforeEach(() => {
    folder = mkdtempSync(join(tmpdir(), 'schema-'))
    path = join(folder, 'vault.sqlite')
    // Closed at the end of the hook, so each test starts with a file that no connection holds
    // open.
    using earlier = openDatabase(path)
    earlier.exec(EVERYTHING)
  })
  afterEach(() => rmSync(folder, { recursive: true }))

  it('knows the third application when a store has opened it', () => {
    const store = new CiphertextStore(path)
    expect(store.appMembership('ada', 'mirel')).toMatchObject({ generation: 3 })
    // The old table has a CHECK that allows only 'mirel' and 'tavra'. This succeeds only if the
    // upgrade has replaced that check, while the row with generation 3 above has survived it.
    expect(store.enrolApp('ada', 'kol', 2)).toMatchObject({ generation: 1 })
    store.close()
  })

  // The first group expects the same schema with these triggers and without them, so what tells
  // the two hosts apart after the upgrade can't be the triggers themselves.
  it.each([
    ['where a host had turned that on', ENROLMENT, { generation: 1 }],
    ['and nowhere else', '', null],
  ])('still makes who begins a vault a member of this product %s', (_about, triggers, membership) => {
    using earlier = openDatabase(path)
    earlier.exec(triggers)
    const store = new CiphertextStore(path)
    store.putVault('eve', 'eve-home', aVault({ id: 'eve-home', userId: 'eve' }))
    const found = store.appMembership('eve', 'tavra')
    // Compares the generation alone and lets null through, which is the expected answer for a host
    // without the triggers.
    expect(found && { generation: found.generation }).toEqual(membership)
    store.close()
  })

  it('stays as it was when an upgrade fails', () => {
    const before = readFileSync(path)
    using db = openDatabase(path)
    // Runs as the last step, when all real ones have already done their work, so the rollback has
    // the most to undo.
    const fail = () => {
      throw new Error('no space left')
    }
    expect(() => upgradeSchema(db, [...SCHEMA_STEPS, fail])).toThrow('no space left')
    expect(readFileSync(path).equals(before)).toBe(true)
    // The same connection must still be usable: a transaction left open by the failure would get
    // in the way here.
    upgradeSchema(db)
    expect(schemaOf(db)).toEqual(newSchema())
  })

  it('is upgraded once when two servers start together', () => {
    using first = openDatabase(path)
    using second = openDatabase(path)
    const step = vi.fn()
    const steps = [...SCHEMA_STEPS, step]
    // Keeps the real method, so that the statement held up below still runs afterwards.
    const exec = second.exec.bind(second)
    // The first `exec` of `second` comes after its count without the lock. The other connection
    // does the whole upgrade in that gap, so `second` must count again inside its transaction. It
    // then finds all steps done and slices the list down to nothing. With the old count it would
    // run them a second time.
    vi.spyOn(second, 'exec').mockImplementationOnce((sql) => {
      upgradeSchema(first, steps)
      exec(sql)
    })
    upgradeSchema(second, steps)
    expect(step).toHaveBeenCalledOnce()
    expect(schemaOf(second)).toEqual(newSchema())
  })

  it('gets only the steps that it lacks', () => {
    using db = openDatabase(path)
    const calls: string[] = []
    const [one, two, three] = ['one', 'two', 'three'].map((name) => () => void calls.push(name))
    upgradeSchema(db, [one!])
    // One step is already counted, so `slice(1)` leaves 'two' and 'three'. Running 'one' again
    // would put it into the list twice.
    upgradeSchema(db, [one!, two!, three!])
    expect(calls).toEqual(['one', 'two', 'three'])
  })

  it('that is up to date is opened while somebody else writes', () => {
    new CiphertextStore(path).close()
    using busy = openDatabase(path)
    // Holds the write lock until the test ends. There is no assertion: the test passes if the
    // constructor below doesn't throw, which it would if it asked for that lock.
    busy.exec('BEGIN IMMEDIATE')
    new CiphertextStore(path).close()
  })

  it('of a later release is refused and not touched', () => {
    using later = openDatabase(path)
    later.exec('PRAGMA user_version = 1000')
    // Read after the version is set, so that the comparison covers only what the refused store
    // does.
    const before = readFileSync(path)
    expect(() => new CiphertextStore(path)).toThrow('written by a later release of Orvane Tavra')
    expect(readFileSync(path).equals(before)).toBe(true)
  })
})

it('the first step never changes: databases in use never run it again, so every change is a new step', () => {
  using db = openDatabase()
  // Called directly, so that later steps don't affect the digest. The first step is put together
  // from table constants in other modules, so an edit to one of those fails here as well. Spacing,
  // SQL comments and the order of columns may change, since `schemaOf` evens them out.
  createFirstTables(db)
  const digest = sha256Hex(schemaOf(db).join('\n'))
  expect(digest).toBe('c3a3975b420b03c0595a81c1568f7b4419e632db10d576ddaeeaf079b814135d')
})
