/** The folder in which an app keeps its settings. The updaters need it to be there. */
import type { BigIntStats } from 'node:fs'
import { basename, dirname, isAbsolute, join, relative, sep } from 'node:path'
import { ConfigError } from '../config-error.ts'
import { type FileSystem, isSameEntry } from '../updaters/found-file.ts'
import { isOwn, limitRights, lookAt } from './app-file.ts'

const WRITABLE_BY_OTHERS = 0o022n
const ALL_BUT_THAT = 0o7755

/** Returns a home folder's path without links above it. On some systems `/home` is one, and an updater follows none. */
export function homeBelowLinks(home: string, fs: FileSystem): string {
  try {
    return join(fs.realpathSync(dirname(home)), basename(home))
  } catch {
    return home
  }
}

/**
 * Makes the folder if it's missing, with those above it up to the person's home folder. Others may no longer write to any of
 * them: with a umask of 002, each program leaves its folders open to a group.
 */
export function prepareFolder(folder: string, home: string, fs: FileSystem): void {
  const way = relative(home, folder)
  if (way === '' || way.startsWith('..') || isAbsolute(way)) throw new ConfigError('config_outside_root')
  assertSafe(lookAt(home, fs))
  let path = home
  for (const name of way.split(sep)) {
    const above = path
    path = join(above, name)
    if (!lookAt(path, fs)) makeFolder(path, above, fs)
    assertOwnFolder(lookAt(path, fs))
    if (process.getuid) limitRights(path, ALL_BUT_THAT, fs)
    assertSafe(lookAt(path, fs))
  }
}

function assertOwnFolder(status: BigIntStats | undefined): asserts status {
  if (!status?.isDirectory() || !isOwn(status)) throw unsafe()
}

/** Whoever may write to a folder could put a link in the place of the next one. */
function assertSafe(status: BigIntStats | undefined) {
  assertOwnFolder(status)
  // On Windows, the mode says nothing about others.
  if (process.getuid && (status.mode & WRITABLE_BY_OTHERS) !== 0n) throw unsafe()
}

function makeFolder(path: string, above: string, fs: FileSystem) {
  const before = lookAt(above, fs)
  try {
    fs.mkdirSync(path, { mode: 0o700 })
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
  }
  const made = lookAt(path, fs)
  const after = lookAt(above, fs)
  if (before && after && isSameEntry(before, after)) return

  // It was made in another folder, which has taken the place of the checked one.
  try {
    const now = lookAt(path, fs)
    if (made && now && isSameEntry(made, now)) fs.rmdirSync(path)
  } catch {}
  throw unsafe()
}

function unsafe() {
  return new ConfigError('unsafe_config_directory')
}
