/**
 * The steps in which the updaters of Linux and Windows replace a settings file.
 *
 * Other programs save their settings whenever they like. So the file is looked at once more right before the new one takes
 * its place: what they wrote meanwhile stays, and the update is refused. A change that has to be undone is undone in the
 * same way, only while the file still holds what was written here.
 */
import { randomBytes } from 'node:crypto'
import * as nodeFs from 'node:fs'
import { dirname, join } from 'node:path'
import { ConfigError } from '../config-error.ts'
import { assertSession, type ConfigTransform, MAX_CONFIG, textOf, transformed } from './config-updater.ts'
import { type FileSystem, type FoundFile, isSameFile } from './found-file.ts'

/** A settings file, in a folder that was found safe. */
export interface SettingsPlace {
  file: string
  /** Reads the file if there is one, and refuses what isn't safe to replace. */
  read(): FoundFile | null
  /** Whether the file's state says that nobody has changed it since. */
  isUnchanged(before: FoundFile | null): boolean
  /** Refuses when the folder is no longer the one that was checked, or the file made in it was exchanged. */
  assertUnmoved(made?: NewFile): void
  /** Refuses when the new text isn't where it belongs. */
  assertWritten?(bytes: Buffer): void
}

export interface NewFile {
  path: string
  status: nodeFs.BigIntStats
}

/** Many programs empty their file first, and fill it a moment later. */
const LONGEST_SAVE_MS = 2000

export function replaceText(
  place: SettingsPlace,
  transform: ConfigTransform,
  isCurrent: () => boolean,
  fs: FileSystem = nodeFs,
): void {
  const before = place.read()
  if (before?.bytes.length === 0 && Math.abs(Date.now() - Number(before.status.mtimeMs)) < LONGEST_SAVE_MS) {
    throw changed()
  }
  const bytes = Buffer.from(transformed(before ? textOf(before.bytes) : '', transform, MAX_CONFIG))
  place.assertUnmoved()
  const written = putInPlace(bytes, (made) => {
    assertSession(isCurrent)
    place.assertUnmoved(made)
    assertUnchanged()
  })

  if (!attempt(() => place.assertWritten?.(bytes))) {
    attempt(putBack)
    throw new ConfigError('config_redirected')
  }
  if (!isCurrent()) {
    throw new ConfigError(attempt(putBack) ? 'gateway_session_invalidated' : 'gateway_session_rollback_conflict')
  }

  /** Writes a file beside the old one, and lets it take that one's place unless the check refuses. */
  function putInPlace(contents: Buffer, check: (made: NewFile) => void): nodeFs.BigIntStats {
    const path = join(dirname(place.file), `.tavra-gateway-${randomBytes(16).toString('hex')}.tmp`)
    try {
      const mode = before ? Number(before.status.mode) & 0o600 : 0o600
      fs.writeFileSync(path, contents, { flag: 'wx', mode, flush: true })
      const status = fs.lstatSync(path, { bigint: true })
      check({ path, status })
      fs.renameSync(path, place.file)
      attempt(flushFolder)
      return status
    } finally {
      attempt(() => fs.rmSync(path, { force: true }))
    }
  }

  function putBack() {
    assertStillOurs()
    if (before) putInPlace(before.bytes, assertStillOurs)
    else fs.rmSync(place.file)
  }

  function assertUnchanged() {
    // Two saves within a few milliseconds can carry the same time, so the bytes are compared too. To read them takes a
    // moment in which others can save, so the file's state comes last.
    const hasSameBytes = !before || holds(before.bytes)
    if (!place.isUnchanged(before) || !hasSameBytes) throw changed()
  }

  function assertStillOurs() {
    // What kept the new text from being read may still do so. Then the file's state alone says whose it is.
    const isOurs = holds(bytes) ?? true
    const now = fs.lstatSync(place.file, { bigint: true, throwIfNoEntry: false })
    if (!isOurs || !now || !isSameFile(written, now)) throw changed()
  }

  /** Returns null when the file can't be read. */
  function holds(contents: Buffer): boolean | null {
    try {
      return place.read()?.bytes.equals(contents) ?? false
    } catch {
      return null
    }
  }

  /** Only a power cut needs this, and would leave the old text or the new one. So it's no failure where it can't be done. */
  function flushFolder() {
    const handle = fs.openSync(dirname(place.file), 'r')
    try {
      fs.fsyncSync(handle)
    } finally {
      fs.closeSync(handle)
    }
  }
}

function changed() {
  return new ConfigError('config_changed')
}

/** Returns whether it could be done. */
function attempt(act: () => void): boolean {
  try {
    act()
    return true
  } catch {
    return false
  }
}
