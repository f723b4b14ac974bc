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
 * Returns the secret that a private file holds. If there is no file yet, `create` makes the secret.
 *
 * Whatever was sealed under such a secret is lost with it. So the file appears whole or not at all, an existing file is
 * never replaced, and two programs that start together get the same secret.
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
    // Unlike a rename, a link never replaces an existing file.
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
