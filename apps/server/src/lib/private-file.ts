import { randomUUID } from 'node:crypto'
import {
  chmodSync,
  closeSync,
  existsSync,
  fsyncSync,
  linkSync,
  mkdirSync,
  openSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { dirname } from 'node:path'

/**
 * The secret that a private file holds. Where there is none yet, `create` makes it.
 *
 * Whatever was sealed under such a secret is lost with it. So the file appears whole or not at all, a file that
 * stands is never written again, and of two programs that start together both get the one that stands.
 */
export function readOrCreatePrivateFile(path: string, create: () => string): string {
  if (!existsSync(path)) createWhole(path, create())
  chmodSync(path, 0o600)
  return readFileSync(path, 'utf8').trim()
}

function createWhole(path: string, content: string) {
  mkdirSync(dirname(path), { recursive: true })
  const draft = `${path}.${randomUUID()}.tmp`
  try {
    writeFileSync(draft, content, { mode: 0o600, flag: 'wx', flush: true })
    // Unlike a rename, a link never replaces what stands there.
    linkSync(draft, path)
    flushFolder(dirname(path))
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
  } finally {
    rmSync(draft, { force: true })
  }
}

/** Makes the new name outlive a power cut. Windows has no such call for folders. */
function flushFolder(path: string) {
  if (process.platform === 'win32') return
  const folder = openSync(path, 'r')
  try {
    fsyncSync(folder)
  } finally {
    closeSync(folder)
  }
}
