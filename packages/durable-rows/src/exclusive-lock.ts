/**
 * A lock that one process at a time can hold for a file.
 *
 * Whoever holds it has locked a small file beside that one, as SQLite locks a database. The system ends the lock with the
 * process, however that ends. Nothing is ever written to the lock file, so neither a crash nor a full disk can damage it.
 * Other users of the computer can't open it, while the name of a pipe or a port could be taken by any of them.
 *
 * The lock file stays where it is: if it were deleted while somebody holds it, the next process would lock a new one.
 */
import { chmodSync, closeSync, openSync, statSync } from 'node:fs'
import { DatabaseSync } from 'node:sqlite'
import { setTimeout as wait } from 'node:timers/promises'
import { LedgerError, systemCode } from './ledger-error.ts'

/** Waits for the lock, and returns what gives it back. */
export type Lock = () => Promise<() => Promise<void>>

interface LockOptions {
  waitMs: number
  platform?: NodeJS.Platform
}

const TRY_AGAIN_MS = 10
const SQLITE_BUSY = 5

/** Without this, a lock would end as soon as the memory of its database is cleared up. */
const held = new Set<DatabaseSync>()

/** The file needn't exist yet, but its folder must. */
export function osExclusiveLock(file: string, { waitMs, platform = process.platform }: LockOptions): Lock {
  return async function acquire() {
    // Nobody has tried yet whether ledgers survive a crash on other systems.
    if (platform !== 'win32' && platform !== 'linux') throw new LedgerError('storage_lock_unsupported')
    // This clock stands still while the computer sleeps, and nobody can set it.
    const deadline = performance.now() + waitMs
    for (;;) {
      const database = tryLock(`${file}.lock`)
      if (database) {
        held.add(database)
        return async () => {
          if (held.delete(database)) database.close()
        }
      }
      if (performance.now() > deadline) throw new LedgerError('storage_lock_timeout')
      await wait(TRY_AGAIN_MS)
    }
  }
}

/** Returns the database whose lock is now held, or null while somebody else holds it. */
function tryLock(path: string): DatabaseSync | null {
  let database: DatabaseSync | undefined
  try {
    makePrivate(path)
    database = new DatabaseSync(path)
    // Only a write proves the lock: where the file can only be read, SQLite would let several in. This one stays in memory.
    database.exec('PRAGMA journal_mode = MEMORY; BEGIN IMMEDIATE; PRAGMA user_version = 1')
    return database
  } catch (error) {
    database?.close()
    const code = systemCode(error)
    // Somebody else has made the file just now.
    if (code === 'EEXIST' || isBusy(error)) return null
    throw code === 'ENOSPC' ? error : new LedgerError('storage_lock_failed')
  }
}

const isBusy = (error: unknown) => (Number(Object(error).errcode) & 0xff) === SQLITE_BUSY

/** Whoever can read the file can lock it. SQLite would make one that everybody can read, and a copy may have any rights. */
function makePrivate(path: string) {
  try {
    if ((statSync(path).mode & 0o777) !== 0o600) chmodSync(path, 0o600)
  } catch (error) {
    // Opened only while it is new: when a process closes a file, the system ends all locks that it has on it.
    if (systemCode(error) === 'ENOENT') closeSync(openSync(path, 'wx', 0o600))
  }
}
