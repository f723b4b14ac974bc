/*
 * Exercises the snapshot against real files, first by calling `snapshotDatabase` in this process,
 * then by running the command as a child process. Before each test a temporary directory gets a
 * database with one vault and an empty `backup` directory. The store stays open throughout and
 * plays the running server: its transactions are the locks that a copy has to wait for. Nearly
 * every test ends by listing `backup`, since what a failed or killed snapshot leaves behind
 * matters as much as the copy itself.
 */
import { spawn } from 'node:child_process'
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { CiphertextStore } from '../store/ciphertext-store.ts'
import { aVault } from '../store/test/records.ts'
import { openDatabase, openForReading } from './open-database.ts'
import { MANIFEST_FILE, SNAPSHOT_FILE, snapshotDatabase } from './snapshot.ts'
import { databaseErrorName, isBusy } from './sqlite-errors.ts'

let directory: string
let databasePath: string
let backup: string
let store: CiphertextStore

beforeEach(() => {
  directory = mkdtempSync(join(tmpdir(), 'snapshot-'))
  databasePath = join(directory, 'server.sqlite')
  backup = join(directory, 'backup')
  mkdirSync(backup)
  store = new CiphertextStore(databasePath)
  store.putVault('ada', 'ada-home', aVault())
})

// The store is closed first, so that its connection is gone before its files are.
afterEach(() => {
  store.close()
  rmSync(directory, { recursive: true })
})

/**
 * Returns the thrown error itself, so that its SQLite result code can be examined and not just its
 * message. If nothing was thrown the result is undefined, which has no error name and is not busy,
 * so the expectations built on it fail.
 */
function failureOf(work: () => unknown) {
  try {
    work()
  } catch (error) {
    return error
  }
}

describe('a snapshot', () => {
  it('is a copy that only its owner can read, with a manifest that describes it', () => {
    store.db.exec('PRAGMA user_version = 7; CREATE TABLE Zebra (id TEXT) STRICT')
    // Months count from zero in `Date.UTC`, so 2 is March and `createdAt` becomes 2026-03-01.
    const manifest = snapshotDatabase(databasePath, backup, { now: () => Date.UTC(2026, 2, 1) })

    // The exact list also proves that the working folder is gone.
    expect(readdirSync(backup).sort()).toEqual([MANIFEST_FILE, SNAPSHOT_FILE])
    // The mask drops the file type bits from `mode` and leaves the permissions.
    for (const name of readdirSync(backup)) expect(statSync(join(backup, name)).mode & 0o777).toBe(0o600)

    const copy = readFileSync(join(backup, SNAPSHOT_FILE))
    expect(readFileSync(join(backup, MANIFEST_FILE), 'utf8')).toBe(`${JSON.stringify(manifest, null, 2)}\n`)
    // Comparing entries instead of the object also fixes the order of the keys, which `toEqual`
    // would ignore in an object.
    expect(Object.entries(manifest)).toEqual([
      ['kind', 'orvane-tavra-server-state'],
      ['version', 1],
      ['app', 'tavra'],
      ['createdAt', '2026-03-01T00:00:00.000Z'],
      ['schema', { userVersion: 7, tables: expect.arrayContaining(['Zebra', 'sync_changes', 'vaults']) }],
      ['files', [{ name: SNAPSHOT_FILE, bytes: copy.length, sha256: createHash('sha256').update(copy).digest('hex') }]],
    ])
    // Byte order puts capitals first. SQLite's own table sqlite_sequence exists, since the change feed counts with it.
    expect(manifest.schema.tables[0]).toBe('Zebra')
    expect(manifest.schema.tables).not.toContain('sqlite_sequence')

    using restored = openForReading(join(backup, SNAPSHOT_FILE))
    expect(restored.prepare('SELECT id FROM vaults').all()).toEqual([{ id: 'ada-home' }])
  })

  it('holds the newest writes of a database whose operator chose a write-ahead log', () => {
    // The store's connection stays open, so the new vault can still be in the log and not in the
    // main file. A plain copy of that file could miss it; `copyFile` sees the mode and lets SQLite
    // make the copy.
    store.db.exec('PRAGMA journal_mode = WAL')
    store.putVault('ada', 'ada-work', aVault({ id: 'ada-work' }))
    snapshotDatabase(databasePath, backup)
    using restored = openForReading(join(backup, SNAPSHOT_FILE))
    expect(restored.prepare('SELECT id FROM vaults ORDER BY id').all()).toEqual([
      { id: 'ada-home' },
      { id: 'ada-work' },
    ])
  })

  // Either name alone is enough to refuse, and the check comes before anything is written or
  // cleaned up.
  it.each([SNAPSHOT_FILE, MANIFEST_FILE])('never touches a %s that was there before', (name) => {
    writeFileSync(join(backup, name), 'yesterday')
    expect(() => snapshotDatabase(databasePath, backup)).toThrow('EEXIST')
    expect(readFileSync(join(backup, name), 'utf8')).toBe('yesterday')
  })

  it('that is killed leaves nothing with the name of a backup, and the next one at the same place works', async () => {
    // The copy waits for the lock meanwhile.
    store.db.exec('BEGIN EXCLUSIVE')
    const program = join(import.meta.dirname, '../snapshot-command.ts')
    const command = spawn(process.execPath, [program, backup], { env: { ORVANE_TAVRA_DB: databasePath } })
    // The working folder is made before the first attempt to copy, so the first entry in `backup`
    // shows that the command is past its checks and not yet finished.
    await expect.poll(() => readdirSync(backup), { interval: 1 }).not.toEqual([])
    command.kill('SIGKILL')
    await once(command, 'close')
    // The lock must go before the next snapshot: that one runs synchronously in this process, so
    // nothing could release the lock while it waits.
    store.db.exec('ROLLBACK')
    // SIGKILL lets no `finally` run, so the folder stays. The next snapshot finds it by the start
    // of its name and removes it.
    expect(readdirSync(backup)).toEqual([expect.stringContaining('unfinished')])
    snapshotDatabase(databasePath, backup)
    expect(readdirSync(backup).sort()).toEqual([MANIFEST_FILE, SNAPSHOT_FILE])
  })

  // Neither error counts as busy, so `copyWhenFree` throws it at once without another attempt, and
  // the working folder is removed on the way out.
  it.each([
    ['has no file', ':memory:', 'SQLITE_CANTOPEN'],
    ['is something else', import.meta.filename, 'SQLITE_NOTADB'],
  ])('is refused when the database %s', (_case, path, failure) => {
    expect(databaseErrorName(failureOf(() => snapshotDatabase(path, backup)))).toBe(failure)
    expect(readdirSync(backup)).toEqual([])
  })

  it.each([0, -1, 1.5, Number.NaN])('takes no deadline of %s ms', (lockTimeoutMs) => {
    expect(() => snapshotDatabase(databasePath, backup, { lockTimeoutMs })).toThrow('whole number')
  })

  it('gives up at the deadline while the server holds its lock, and leaves nothing behind', () => {
    store.db.exec('BEGIN EXCLUSIVE')
    const start = performance.now()
    // With 200 ms in all, an attempt that has waited that long leaves no room for the pause of 50
    // ms, so the busy error is thrown. The bounds below are wide to allow for slow machines.
    expect(isBusy(failureOf(() => snapshotDatabase(databasePath, backup, { lockTimeoutMs: 200 })))).toBe(true)
    expect(performance.now() - start).toBeGreaterThan(100)
    expect(performance.now() - start).toBeLessThan(5000)
    expect(readdirSync(backup)).toEqual([])
    store.db.exec('ROLLBACK')
  })

  // The row is stored while the column still allows NULL. Then the schema text is rewritten to say
  // NOT NULL, so the file opens normally but `quick_check` finds a row that breaks its own table.
  it('gets no manifest when the copy fails its check', () => {
    const damagedPath = join(directory, 'damaged.sqlite')
    const damaged = openDatabase(damagedPath)
    // Defensive mode would forbid the direct write to `sqlite_schema`.
    damaged.enableDefensive(false)
    damaged.exec(`
      CREATE TABLE counts (count INTEGER) STRICT;
      INSERT INTO counts VALUES (NULL);
      PRAGMA writable_schema = ON;
      UPDATE sqlite_schema SET sql = 'CREATE TABLE counts (count INTEGER NOT NULL) STRICT'`)
    damaged.close()
    expect(() => snapshotDatabase(damagedPath, backup)).toThrow('snapshot failed quick_check')
    // The copy is renamed in a `finally`, so it keeps its final name for inspection, while the
    // manifest is never reached.
    expect(readdirSync(backup)).toEqual([SNAPSHOT_FILE])
  })
})

describe('the snapshot command', () => {
  // `settings` is the child's whole environment, and relative paths in the arguments start at the
  // test's directory. Both output streams go into one string, so a stray line on either would
  // show.
  async function run(args: string[], settings: Record<string, string>) {
    const program = join(import.meta.dirname, '../snapshot-command.ts')
    const command = spawn(process.execPath, [program, ...args], { cwd: directory, env: settings })
    let output = ''
    for (const stream of [command.stdout, command.stderr]) {
      stream.setEncoding('utf8').on('data', (text) => {
        output += text
      })
    }
    // Unlike `exit`, `close` comes after both streams have ended, so no output is lost.
    const [status] = await once(command, 'close')
    return { status, output }
  }

  it('prints nothing when it succeeds', async () => {
    const settings = { ORVANE_TAVRA_DB: databasePath, BACKUP_LOCK_TIMEOUT_MS: '' }
    expect(await run([backup], settings)).toEqual({ status: 0, output: '' })
    expect(readdirSync(backup).sort()).toEqual([MANIFEST_FILE, SNAPSHOT_FILE])
  })

  it('waits until the server lets go of its lock', async () => {
    store.db.exec('BEGIN EXCLUSIVE')
    // This works because the command is another process: a snapshot made here would block the
    // thread, and the timer could never fire.
    setTimeout(() => store.db.exec('COMMIT'), 500)
    expect(await run([backup], { ORVANE_TAVRA_DB: databasePath })).toEqual({ status: 0, output: '' })
  })

  it.each([
    ['no directory', [], {}, 'Error'],
    ['two directories, as an unquoted blank makes them', ['backup', 'backup'], {}, 'Error'],
    ['no database', ['backup'], { ORVANE_TAVRA_DB: '' }, 'Error'],
    ['a deadline in words', ['backup'], { BACKUP_LOCK_TIMEOUT_MS: 'ten' }, 'Error'],
    ['a directory that does not exist', ['nowhere'], {}, 'ENOENT'],
    ['a database that does not exist', ['backup'], { ORVANE_TAVRA_DB: 'missing.sqlite' }, 'SQLITE_CANTOPEN'],
  ])('says in one line what failed, given %s', async (_case, args, settings, failure) => {
    // The settings of a case come last, so they can replace the working database path.
    const answer = await run(args, { ORVANE_TAVRA_DB: databasePath, ...settings })
    expect(answer).toEqual({ status: 1, output: `snapshot failed ${failure}\n` })
    expect(readdirSync(backup)).toEqual([])
    // Opening a missing database for writing would have created an empty file.
    expect(existsSync(join(directory, 'missing.sqlite'))).toBe(false)
  })
})
