/**
 * Changes an app's settings file on Windows.
 *
 * Paths are all there is to go by. So every folder from the owner's home folder down is looked at again right before the
 * new file takes its place, and the result is looked at afterwards.
 */
import * as nodeFs from 'node:fs'
import { basename, dirname, isAbsolute, join, normalize, relative, sep } from 'node:path'
import { ConfigError } from '../config-error.ts'
import {
  assertSession,
  assertSettingsPath,
  type ConfigTransform,
  MAX_CONFIG,
  sessionTest,
  type UpdateOptions,
} from './config-updater.ts'
import { type FileSystem, type FoundFile, isSameEntry, isSameFile, readFound } from './found-file.ts'
import { type AccessListTools, makeOwnerOnly } from './owner-only-folder.ts'
import { type NewFile, replaceText, type SettingsPlace } from './replace-text.ts'

export interface WindowsUpdaterOptions extends AccessListTools {
  /** The folder in which every settings file has to lie. */
  root: string
  /** On Windows, folders get an access list and letter case doesn't count. Nothing else depends on it. */
  platform?: NodeJS.Platform
  fs?: FileSystem
}

/** Returns a `ConfigUpdater`, which first makes the file's folder private to the owner's account. */
export function createNodePrivateConfigUpdater({
  root,
  platform = process.platform,
  fs = nodeFs,
  ...tools
}: WindowsUpdaterOptions) {
  if (typeof root !== 'string' || !isAbsolute(root) || normalize(root) !== root) {
    throw new ConfigError('invalid_config_root')
  }

  return function updatePrivateConfigNode(file: string, transform: ConfigTransform, options?: UpdateOptions): void {
    const isCurrent = sessionTest(options)
    assertSession(isCurrent)
    assertSettingsPath(file, transform)
    const found = checkFolders(dirname(file))
    if (platform === 'win32') makeOwnerOnly(dirname(file), tools)
    replaceText(placeOf(file, found), transform, isCurrent, fs)
  }

  /** Returns the state of the folder, to which no link may lead. */
  function checkFolders(folder: string): nodeFs.BigIntStats {
    const way = relative(root, folder)
    if (way.startsWith('..') || isAbsolute(way)) throw new ConfigError('config_outside_root')
    let path = root
    let status = checkFolder(root)
    for (const name of way.split(sep).filter(Boolean)) {
      path = join(path, name)
      status = checkFolder(path)
    }
    return status
  }

  function checkFolder(path: string): nodeFs.BigIntStats {
    let status: nodeFs.BigIntStats | undefined
    try {
      status = look(path)
    } catch {
      throw new ConfigError('unsafe_config_directory')
    }
    if (!status && path !== root) throw new ConfigError('app_config_directory_missing')
    if (!status?.isDirectory()) throw new ConfigError('unsafe_config_directory')
    return status
  }

  function placeOf(file: string, found: nodeFs.BigIntStats): SettingsPlace {
    const folder = dirname(file)
    const realFolder = join(fs.realpathSync.native(root), relative(root, folder))

    function read(): FoundFile | null {
      const status = look(file)
      if (!status) return null
      assertPlainFile(status)
      const opened = readFound(file, assertPlainFile, { fs })
      if (!opened) throw new ConfigError('config_changed')
      return { status, bytes: opened.bytes }
    }

    return {
      file,
      read,
      isUnchanged(before) {
        const now = look(file)
        return before && now ? isSameFile(before.status, now) : !before && !now
      },
      assertUnmoved: (made) =>
        orRedirected(() => {
          const isSameFolder = isSameEntry(found, checkFolders(folder)) && isSamePath(folder, realFolder)
          return isSameFolder && (!made || isStillThere(made))
        }),
      assertWritten: (bytes) =>
        orRedirected(() => {
          checkFolders(folder)
          return isSamePath(file, join(realFolder, basename(file))) && read()?.bytes.equals(bytes) === true
        }),
    }
  }

  function isStillThere({ path, status }: NewFile): boolean {
    const now = look(path)
    if (!now) return false
    assertPlainFile(now)
    return isSameFile(status, now)
  }

  /** Whether this is where a path leads in the end. */
  function isSamePath(path: string, expected: string): boolean {
    const real = fs.realpathSync.native(path)
    return platform === 'win32' ? real.toLowerCase() === expected.toLowerCase() : real === expected
  }

  function look(path: string): nodeFs.BigIntStats | undefined {
    return fs.lstatSync(path, { bigint: true, throwIfNoEntry: false })
  }
}

function assertPlainFile(status: nodeFs.BigIntStats) {
  const isPlain = status.isFile() && status.nlink === 1n
  if (!isPlain || status.size > MAX_CONFIG) throw new ConfigError('unsafe_config_file')
}

/** Refuses when the test fails, for whatever reason. */
function orRedirected(test: () => boolean) {
  let isSound = false
  try {
    isSound = test()
  } catch {}
  if (!isSound) throw new ConfigError('config_redirected')
}
