/** Reads settings files without waiting: a pipe or a device in their place would keep the whole app waiting for ever. */
import * as nodeFs from 'node:fs'
import { ConfigError } from '../config-error.ts'
import { MAX_CONFIG } from './config-updater.ts'

export type FileSystem = typeof nodeFs

export interface FoundFile {
  status: nodeFs.BigIntStats
  bytes: Buffer
}

// Windows has neither flag.
const { O_RDONLY, O_NOFOLLOW = 0, O_NONBLOCK = 0 } = nodeFs.constants
export const READ_AT_ONCE = O_RDONLY | O_NONBLOCK
export const READ_NO_LINK = READ_AT_ONCE | O_NOFOLLOW

/** Returns null when there is no such file. `check` sees what was opened before anything is read of it. */
export function readFound(
  file: string,
  check: (status: nodeFs.BigIntStats) => void,
  { flags = READ_NO_LINK, fs = nodeFs }: { flags?: number; fs?: FileSystem } = {},
): FoundFile | null {
  const handle = openIfThere(file, flags, fs)
  if (handle === null) return null
  try {
    const status = fs.fstatSync(handle, { bigint: true })
    check(status)
    return { status, bytes: readAll(handle, fs) }
  } finally {
    fs.closeSync(handle)
  }
}

/** A file may have grown since its size was looked at, and some of the system's own have no end. */
function readAll(handle: number, fs: FileSystem): Buffer {
  const bytes = Buffer.allocUnsafe(MAX_CONFIG + 1)
  let length = 0
  let read: number
  do {
    read = fs.readSync(handle, bytes, length, bytes.length - length, null)
    length += read
  } while (read > 0)
  if (length > MAX_CONFIG) throw new ConfigError('config_too_large')
  return bytes.subarray(0, length)
}

function openIfThere(file: string, flags: number, fs: FileSystem): number | null {
  try {
    return fs.openSync(file, flags)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null
    throw error
  }
}

/** Whether two states are of one file that nobody has written to in between. */
export function isSameFile(before: nodeFs.BigIntStats, now: nodeFs.BigIntStats): boolean {
  return isSameEntry(before, now) && before.size === now.size && before.mtimeNs === now.mtimeNs
}

export function isSameEntry(before: nodeFs.BigIntStats, now: nodeFs.BigIntStats): boolean {
  return before.dev === now.dev && before.ino === now.ino
}
