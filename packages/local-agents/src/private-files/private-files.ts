/**
 * Files that only their owner may read: configuration, tokens, and the settings of the person's AI apps.
 *
 * None is written through a symbolic link, and a reader finds either the old file or the complete new one.
 */
import { randomBytes } from 'node:crypto'
import { constants } from 'node:fs'
import { chmod, lstat, mkdir, readFile, rename, rm, writeFile } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'

const OWNER_ONLY = 0o600

/** Opens a file for reading, and refuses a link where the system can: Windows has no flag for that. */
export const READ_NO_LINK = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0)

/** Returns whether something is there. */
export async function refuseSymlink(path: string): Promise<boolean> {
  try {
    if ((await lstat(path)).isSymbolicLink()) throw new Error(`Refusing to write through symlink: ${path}`)
    return true
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return false
    throw error
  }
}

export async function readPrivateFile(path: string): Promise<Buffer>
export async function readPrivateFile(path: string, encoding: BufferEncoding): Promise<string>
export async function readPrivateFile(path: string, encoding?: BufferEncoding): Promise<Buffer | string> {
  await refuseSymlink(path)
  return readFile(path, encoding ?? null)
}

export async function atomicWritePrivate(path: string, contents: string | Uint8Array): Promise<void> {
  await refuseSymlink(path)
  const folder = dirname(path)
  await mkdir(folder, { recursive: true })
  const temporary = join(folder, `.${basename(path)}.${process.pid}.${randomBytes(8).toString('hex')}.tmp`)
  try {
    await writeFile(temporary, contents, { flag: 'wx', mode: OWNER_ONLY })
    await restrictToOwner(temporary)
    // A link that was put there meanwhile is replaced, and not followed.
    await rename(temporary, path)
    await restrictToOwner(path)
  } finally {
    await rm(temporary, { force: true })
  }
}

/** Keeps what a file held before it is changed. Returns where. */
export async function writePrivateBackup(path: string, contents: string | Uint8Array): Promise<string> {
  const backup = `${path}.bak`
  await atomicWritePrivate(backup, contents)
  return backup
}

/** Sets the mode again, since the process's umask may have taken rights from the owner too. */
async function restrictToOwner(path: string) {
  if (process.platform !== 'win32') await chmod(path, OWNER_ONLY)
}
