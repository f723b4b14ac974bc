/**
 * Changes an app's settings file on Linux.
 *
 * The folder is reached step by step from the root, each through the open folder above it, so no link is followed and
 * nobody can lead the way elsewhere. Nothing is made private here: folder and file have to be.
 */
import { type BigIntStats, closeSync, constants, fstatSync, lstatSync, openSync } from 'node:fs'
import { basename, dirname } from 'node:path'
import { ConfigError } from '../config-error.ts'
import {
  assertSession,
  assertSettingsPath,
  type ConfigTransform,
  MAX_CONFIG,
  sessionTest,
  type UpdateOptions,
} from './config-updater.ts'
import { isSameEntry, isSameFile, readFound } from './found-file.ts'
import { replaceText } from './replace-text.ts'

const FOLDER = constants.O_RDONLY | constants.O_DIRECTORY | constants.O_NOFOLLOW

const ROOT_USER = 0n
const WRITABLE_BY_OTHERS = 0o022n
const ANYTHING_FOR_OTHERS = 0o077n
const STICKY = 0o1000n
const SPECIAL_OR_EXECUTABLE = 0o7111n

/** A `ConfigUpdater`. The system's own errors about the way to the file are passed on. */
export function updatePrivateGatewayConfig(file: string, transform: ConfigTransform, options?: UpdateOptions): void {
  const isCurrent = sessionTest(options)
  assertSession(isCurrent)
  if (process.platform !== 'linux') throw new ConfigError('native_private_config_backend_required')
  assertSettingsPath(file, transform)

  const folder = openFolder(dirname(file))
  try {
    const place = `/proc/self/fd/${folder}/${basename(file)}`
    const found = fstatSync(folder, { bigint: true })
    replaceText(
      {
        file: place,
        read: () => readFound(place, assertPrivateFile),
        isUnchanged(before) {
          const now = lstatSync(place, { bigint: true, throwIfNoEntry: false })
          if (now) assertPrivateFile(now)
          if (!now || !before) return !now && !before
          return isSameFile(before.status, now) && before.status.ctimeNs === now.ctimeNs
        },
        assertUnmoved(made) {
          if (made) assertPrivateFile(made.status)
          const again = openFolder(dirname(file))
          const isSame = isSameEntry(found, fstatSync(again, { bigint: true }))
          closeSync(again)
          if (!isSame) throw new ConfigError('config_directory_changed')
        },
      },
      transform,
      isCurrent,
    )
  } finally {
    closeSync(folder)
  }
}

/** Returns the open folder, which has to be closed. */
function openFolder(path: string): number {
  const names = path.split('/').filter(Boolean)
  let folder = openSync('/', FOLDER)
  try {
    assertSafeFolder(folder, names.length === 0)
    for (const [index, name] of names.entries()) {
      const next = openSync(`/proc/self/fd/${folder}/${name}`, FOLDER)
      closeSync(folder)
      folder = next
      assertSafeFolder(folder, index === names.length - 1)
    }
    return folder
  } catch (error) {
    closeSync(folder)
    throw error
  }
}

/** Whoever may write to a folder on the way could exchange the next one. */
function assertSafeFolder(folder: number, isLast: boolean) {
  const { uid, mode } = fstatSync(folder, { bigint: true })
  const isOwn = uid === currentUser()
  // In the shared temporary folder, only the owner of a folder can rename it.
  const isShared = !isLast && uid === ROOT_USER && (mode & STICKY) !== 0n
  if (!isOwn && uid !== ROOT_USER) throw new ConfigError('unsafe_config_directory')
  if ((mode & WRITABLE_BY_OTHERS) !== 0n && !isShared) throw new ConfigError('unsafe_config_directory')
  if (isLast && (!isOwn || (mode & ANYTHING_FOR_OTHERS) !== 0n)) {
    throw new ConfigError('private_config_directory_required')
  }
}

function assertPrivateFile(status: BigIntStats) {
  const isPrivate = (status.mode & (ANYTHING_FOR_OTHERS | SPECIAL_OR_EXECUTABLE)) === 0n
  const isSafe = status.isFile() && status.uid === currentUser() && status.nlink === 1n && isPrivate
  if (!isSafe || status.size > MAX_CONFIG) throw new ConfigError('unsafe_config_file')
}

function currentUser(): bigint {
  return BigInt(process.getuid!())
}
