/**
 * One small private file that holds an array of rows as JSON.
 *
 * It only changes by transactions, one at a time among all processes. Each reads the file under the lock, so no write of
 * another is lost. The new rows are on the disk before a transaction answers, and whoever reads finds either the old
 * array or the complete new one, also after a crash. A file that can't be read is never taken for an empty one.
 *
 * The store reports each failure once and tries nothing again. After a failure, the new rows may be there or not.
 */
import { isUtf8 } from 'node:buffer'
import { randomBytes } from 'node:crypto'
import * as nodeFs from 'node:fs/promises'
import { basename, dirname, isAbsolute, join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { createDurableFolder } from './durable-folder.ts'
import { type Lock, osExclusiveLock } from './exclusive-lock.ts'
import type { FileSystem } from './file-system.ts'
import { LedgerError, systemCode } from './ledger-error.ts'
import { createTurns } from './turns.ts'

export interface RowsStoreOptions {
  /** An absolute path. */
  file: string
  /** The largest file that is read or written. */
  maxBytes?: number
  /** How long a transaction waits while another process writes. */
  lockWaitMs?: number
  fs?: FileSystem
  pid?: number
  platform?: NodeJS.Platform
  lock?: Lock
}

/** Replaces the rows by what `transform` makes of them. It is called once, with a copy that it may change. */
export type Transact = (transform: (rows: unknown[]) => readonly unknown[]) => Promise<{ committed: true }>

/** `read` returns the rows as they are, without waiting for a transaction. */
export type RowsStore = Transact & { read(): Promise<unknown[]> }

const MEGABYTE = 2 ** 20
/** Windows refuses to replace a file for the moment in which another process has it open. */
const BUSY = ['EPERM', 'EBUSY', 'EACCES']
const RENAME_WAITS_MS = [20, 40, 60, 80, 100]

export function createDurableRowsStore({
  file,
  maxBytes = MEGABYTE,
  lockWaitMs = 5000,
  fs = nodeFs,
  pid = process.pid,
  platform = process.platform,
  lock = osExclusiveLock(file, { waitMs: lockWaitMs, platform }),
}: RowsStoreOptions): RowsStore {
  if (typeof file !== 'string' || !isAbsolute(file) || file.includes('\0')) {
    throw new TypeError('Absolute storage path required')
  }
  if (!Number.isSafeInteger(maxBytes) || maxBytes < 1 || maxBytes > 16 * MEGABYTE) {
    throw new TypeError('Invalid storage bound')
  }
  const isWindows = platform === 'win32'
  const folder = createDurableFolder(dirname(file), fs, { canFlush: !isWindows })
  const inTurn = createTurns()

  async function transact(transform: (rows: unknown[]) => readonly unknown[]) {
    if (typeof transform !== 'function') throw new TypeError('Transform required')
    return inTurn(async () => {
      await folder.make()
      const release = await lock()
      try {
        const cleaned = deleteLeftovers()
        // Another writer may have a temporary file as soon as the lock is given back.
        const stored = await readFile().finally(() => cleaned)
        const next = contentsFor(transform(rowsOf(stored)))
        // Most uses of a vault change nothing in its ledgers. A full disk doesn't matter then, and the disk lasts longer.
        if (!stored?.equals(next)) await replaceFile(next)
        // Also of a file that stays as it is: whoever wrote it may have died before this.
        await flushRename().catch(() => {
          throw new LedgerError('storage_sync_failed')
        })
      } finally {
        await release()
      }
      return { committed: true } as const
    })
  }

  /** Temporary files are made under the lock alone, so any that is there belongs to a writer that died. */
  async function deleteLeftovers() {
    const isLeftover = (name: string) =>
      name.startsWith(basename(file)) && /^\.\d+\.[0-9a-f]{12}\.tmp$/i.test(name.slice(basename(file).length))
    const names = await fs.readdir(dirname(file)).catch(() => [])
    for (const name of names.filter(isLeftover)) await fs.unlink(join(dirname(file), name)).catch(() => {})
  }

  /** Returns null when there is no file yet. */
  async function readFile(): Promise<Buffer | null> {
    try {
      const found = await fs.stat(file)
      // To read a pipe or a device could take for ever, and all that waits for this file with it.
      if (!found.isFile()) throw new LedgerError('storage_unreadable')
      if (found.size > maxBytes) throw new LedgerError('storage_too_large')
      return await fs.readFile(file)
    } catch (error) {
      if (systemCode(error) === 'ENOENT') return null
      throw error instanceof LedgerError ? error : new LedgerError('storage_unreadable')
    }
  }

  function contentsFor(rows: readonly unknown[]): Buffer {
    if (!Array.isArray(rows)) {
      // A promise that nobody waits for would end the process if it failed.
      Promise.resolve(rows).catch(() => {})
      throw new LedgerError('storage_invalid_transform')
    }
    const contents = Buffer.from(JSON.stringify(rows))
    if (contents.length > maxBytes) throw new LedgerError('storage_full')
    return contents
  }

  async function replaceFile(contents: Buffer) {
    const temporary = `${file}.${pid}.${randomBytes(6).toString('hex')}.tmp`
    try {
      await writeDurably(temporary, contents)
      await renameOnceFree(temporary)
    } catch (error) {
      await fs.unlink(temporary).catch(() => {})
      throw error
    }
  }

  async function writeDurably(path: string, contents: Buffer) {
    await using handle = await fs.open(path, 'wx', 0o600)
    await handle.writeFile(contents)
    await handle.sync()
  }

  async function renameOnceFree(temporary: string) {
    for (const waitMs of RENAME_WAITS_MS) {
      try {
        return await fs.rename(temporary, file)
      } catch (error) {
        if (!BUSY.includes(systemCode(error) ?? '')) throw error
        await wait(waitMs)
      }
    }
    await fs.rename(temporary, file)
  }

  async function flushRename() {
    if (!isWindows) return folder.flush()
    // Windows can't flush a folder. Flushing the file writes out the journal of the whole volume.
    await using handle = await fs.open(file, 'r+')
    await handle.sync()
  }

  return Object.assign(transact, { read: async () => rowsOf(await readFile()) })
}

function rowsOf(contents: Buffer | null): unknown[] {
  if (contents === null) return []
  try {
    const rows = JSON.parse(contents.toString())
    // A damaged letter would turn into another one and be stored like that.
    if (Array.isArray(rows) && isUtf8(contents)) return rows
  } catch {}
  throw new LedgerError('storage_corrupt')
}
