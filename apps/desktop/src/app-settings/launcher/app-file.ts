/** The settings file of an app, before an updater changes it. */
import type { BigIntStats } from 'node:fs'
import { dirname } from 'node:path'
import { ConfigError } from '../config-error.ts'
import { MAX_CONFIG } from '../updaters/config-updater.ts'
import { type FileSystem, type FoundFile, READ_AT_ONCE, READ_NO_LINK, readFound } from '../updaters/found-file.ts'

/** Returns the state of what stands there itself, also of a link. */
export function lookAt(path: string, fs: FileSystem): BigIntStats | undefined {
  try {
    return fs.lstatSync(path, { bigint: true })
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined
    throw error
  }
}

/** Windows doesn't say whose a file is. */
export function isOwn(status: BigIntStats): boolean {
  return !process.getuid || status.uid === BigInt(process.getuid())
}

/** Returns null when the app has no such file yet. */
export function readAppFile(file: string, fs: FileSystem): FoundFile | null {
  const unsafe = new ConfigError('unsafe_config_file')
  const status = lookAt(file, fs)
  if (!status) return null
  // Windows would follow a link.
  if (!status.isFile()) throw unsafe
  try {
    return readFound(file, assertReadable, { fs })
  } catch {
    throw unsafe
  }
}

/** Reads settings of the person's that are never written. They may be reached by a link. */
export function readOwnSettings(file: string, fs: FileSystem): string {
  try {
    return readFound(file, assertReadable, { flags: READ_AT_ONCE, fs })?.bytes.toString() ?? ''
  } catch {
    throw new ConfigError('config_parse_failed')
  }
}

function assertReadable(status: BigIntStats) {
  if (!status.isFile() || status.size > MAX_CONFIG) throw new ConfigError('unsafe_config_file')
}

/**
 * Keeps what the file holds in another one beside it, `opencode.json.before-tavra`. That is never replaced: settings that
 * differ get a copy with a number.
 */
export function keepOwnSettings(file: string, fs: FileSystem): void {
  const found = readAppFile(file, fs)
  const copy = found && placeForCopy(file, found, fs)
  if (!copy) return
  try {
    fs.writeFileSync(copy, found.bytes, { flag: 'wx', mode: 0o600, flush: true })
  } catch (error) {
    // On a full disk, half a copy would be left, which nobody could tell from a whole one.
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') fs.rmSync(copy, { force: true })
    throw error
  }
}

/** Returns null when there is a copy of exactly these settings. */
function placeForCopy(file: string, { bytes, status }: FoundFile, fs: FileSystem): string | null {
  for (let number = 1; ; number++) {
    const copy = `${file}.before-tavra${number > 1 ? `-${number}` : ''}`
    const there = lookAt(copy, fs)
    if (!there) return copy
    if (there.isFile() && there.size === status.size && readAppFile(copy, fs)?.bytes.equals(bytes)) return null
  }
}

/**
 * Takes an app's folder and file from all other accounts. The apps themselves make them readable for everybody, and there
 * an updater writes no token. What isn't the person's is left alone, and the updater refuses it.
 */
export function makePrivate(file: string, fs: FileSystem): void {
  limitRights(dirname(file), 0o700, fs)
  limitRights(file, 0o600, fs)
}

/** Leaves only these rights, if the file or folder is the person's. */
export function limitRights(path: string, rights: number, fs: FileSystem) {
  if (!lookAt(path, fs)) return
  const handle = fs.openSync(path, READ_NO_LINK)
  try {
    const status = fs.fstatSync(handle, { bigint: true })
    const mode = Number(status.mode) & 0o7777
    if (isOwn(status) && (mode & ~rights) !== 0) fs.fchmodSync(handle, mode & rights)
  } finally {
    fs.closeSync(handle)
  }
}
