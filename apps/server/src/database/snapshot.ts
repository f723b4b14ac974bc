/**
 * A consistent copy of the server's database, taken while the server runs, and a manifest that describes it.
 *
 * The copy is made in one read transaction: each write of the server is wholly in it or wholly out of it. The database
 * is opened for reading only. Files that were there before are never changed or removed, and only their owner can read
 * the new files. The copy gets its name once it is whole, so one that was broken off can't be taken for a backup.
 */
import { createHash } from 'node:crypto'
import {
  closeSync,
  copyFileSync,
  existsSync,
  mkdtempSync,
  openSync,
  readdirSync,
  readSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { join, resolve } from 'node:path'
import { openForReading } from './open-database.ts'
import { query } from './query.ts'
import { isBusy } from './sqlite-errors.ts'

export const SNAPSHOT_FILE = 'orvane-tavra.sqlite'
export const MANIFEST_FILE = 'manifest.json'
/** How the name of the folder begins in which a copy is made. */
const UNFINISHED = `${SNAPSHOT_FILE}-unfinished`

const LONGEST_WAIT_MS = 2000
const FIRST_PAUSE_MS = 50
const LONGEST_PAUSE_MS = 500

export interface SnapshotManifest {
  kind: 'orvane-tavra-server-state'
  version: 1
  app: 'tavra'
  createdAt: string
  schema: { userVersion: number; tables: string[] }
  files: [{ name: string; bytes: number; sha256: string }]
}

export interface SnapshotOptions {
  /** How long the server's writes may keep the copy waiting, in all. */
  lockTimeoutMs?: number
  now?: () => number | Date
}

/** Writes the copy and its manifest into `directory`, which must exist, and returns the manifest. */
export function snapshotDatabase(
  databasePath: string,
  directory: string,
  { lockTimeoutMs = 10_000, now = Date.now }: SnapshotOptions = {},
): SnapshotManifest {
  if (!Number.isSafeInteger(lockTimeoutMs) || lockTimeoutMs < 1) {
    throw new Error('the lock timeout must be a whole number of milliseconds, at least 1')
  }
  const copyPath = resolve(directory, SNAPSHOT_FILE)
  const manifestPath = resolve(directory, MANIFEST_FILE)
  for (const path of [copyPath, manifestPath]) {
    if (existsSync(path)) throw Object.assign(new Error('EEXIST: there is a snapshot already'), { code: 'EEXIST' })
  }
  removeUnfinished(directory)
  const folder = mkdtempSync(join(directory, UNFINISHED))
  try {
    const unnamedPath = join(folder, 'copy')
    copyWhenFree(databasePath, unnamedPath, lockTimeoutMs)
    let manifest: SnapshotManifest
    try {
      manifest = describe(unnamedPath, now())
    } finally {
      // A copy that fails its check stays too, without a manifest.
      renameSync(unnamedPath, copyPath)
    }
    writeNewFile(manifestPath, `${JSON.stringify(manifest, null, 2)}\n`)
    return manifest
  } finally {
    rmSync(folder, { recursive: true, force: true })
  }
}

/** Removes what snapshots have left that were killed. One that is still being made here fails. */
function removeUnfinished(directory: string) {
  for (const name of readdirSync(directory)) {
    if (name.startsWith(UNFINISHED)) rmSync(join(directory, name), { recursive: true })
  }
}

function describe(copyPath: string, now: number | Date): SnapshotManifest {
  return {
    kind: 'orvane-tavra-server-state',
    version: 1,
    app: 'tavra',
    createdAt: new Date(now).toISOString(),
    schema: checkedSchema(copyPath),
    files: [{ name: SNAPSHOT_FILE, ...measure(copyPath) }],
  }
}

/** Tries again until the deadline, since a burst of the server's writes can outlast one wait for the lock. */
function copyWhenFree(databasePath: string, copyPath: string, lockTimeoutMs: number) {
  // Not `Date.now`: the operator may set the computer's clock meanwhile.
  const deadline = performance.now() + lockTimeoutMs
  for (let pauseMs = FIRST_PAUSE_MS; ; pauseMs = Math.min(pauseMs * 2, LONGEST_PAUSE_MS)) {
    const leftMs = Math.ceil(deadline - performance.now())
    try {
      copyDatabase(databasePath, copyPath, Math.min(Math.max(leftMs, 1), LONGEST_WAIT_MS))
      return
    } catch (error) {
      if (!isBusy(error) || performance.now() + pauseMs >= deadline) throw error
    }
    sleep(pauseMs)
  }
}

function copyDatabase(databasePath: string, copyPath: string, waitMs: number) {
  const filePath = `${copyPath}-of-file`
  // An earlier attempt may have left a part of it.
  rmSync(filePath, { force: true })
  copyFile(databasePath, filePath, waitMs)
  // SQLite would give a new file the rights of every other one.
  writeNewFile(copyPath, '')
  using file = openForReading(filePath)
  query(file, 'VACUUM INTO ?').run(copyPath)
}

/**
 * Copies the file byte for byte. The server can't write meanwhile, and SQLite's own copy would take ten times as long.
 *
 * Not to be called while this process has a transaction open on the database: when a process closes a file, the
 * operating system drops all locks that the process holds on it.
 */
function copyFile(databasePath: string, filePath: string, waitMs: number) {
  using db = openForReading(databasePath, waitMs)
  const { journal_mode } = query<{ journal_mode: string }>(db, 'PRAGMA journal_mode').get()!
  if (journal_mode === 'wal') {
    // An operator may have turned on the write-ahead log. The newest writes are then in a second file, so SQLite makes
    // the copy. That takes longer, but the server can write meanwhile.
    query(db, 'VACUUM INTO ?').run(filePath)
    return
  }
  db.exec('BEGIN')
  // BEGIN alone takes no lock; the first read does.
  query(db, 'SELECT 1 FROM sqlite_schema').get()
  copyFileSync(databasePath, filePath)
}

function checkedSchema(copyPath: string): SnapshotManifest['schema'] {
  using copy = openForReading(copyPath)
  const findings = query<{ quick_check: string }>(copy, 'PRAGMA quick_check').all()
  if (findings.length !== 1 || findings[0]?.quick_check !== 'ok') throw new Error('snapshot failed quick_check')

  const version = query<{ user_version: number }>(copy, 'PRAGMA user_version').get()
  const tables = query<{ name: string }>(
    copy,
    `SELECT name FROM sqlite_schema WHERE type = 'table' AND substr(name, 1, 7) <> 'sqlite_' ORDER BY name`,
  )
  return { userVersion: version!.user_version, tables: tables.all().map(({ name }) => name) }
}

/** Reads the file in parts: a database may be larger than what fits into memory. */
function measure(path: string) {
  const hash = createHash('sha256')
  const buffer = Buffer.allocUnsafe(1024 * 1024)
  const file = openSync(path, 'r')
  try {
    let bytes = 0
    for (let length = readSync(file, buffer); length > 0; length = readSync(file, buffer)) {
      hash.update(buffer.subarray(0, length))
      bytes += length
    }
    return { bytes, sha256: hash.digest('hex') }
  } finally {
    closeSync(file)
  }
}

function writeNewFile(path: string, text: string) {
  writeFileSync(path, text, { flag: 'wx', mode: 0o600 })
}

function sleep(ms: number) {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms)
}
