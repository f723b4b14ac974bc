/**
 * One file for each agent, with the whole value of its Authorization header. Only the owner may read it, and failures never
 * say what it holds.
 */
import { lstat, open } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { READ_NO_LINK } from './private-files.ts'

const MAX_BEARER_FILE_BYTES = 4096n

/** Returns where an agent's file is kept: beside the configuration. */
export function bearerFilePath(configPath: string, clientId: string): string {
  return join(dirname(configPath), `mcp-authorization-${clientId}.txt`)
}

/**
 * Returns the token in the text of a bearer file, or null when there is none that every reader takes. Only characters
 * that a header can carry count: an HTTP client would quote the others in its error.
 */
export function bearerToken(text: string): string | null {
  return /^Bearer[ \t]+([!-~]{32,512})$/.exec(text)?.[1] ?? null
}

const CHANGED = 'changed during authentication read'

/** `problem` completes the sentence in which the loader names the agent. */
export class BearerFileRefusal extends Error {
  readonly problem: string

  constructor(message: string, problem: string) {
    super(message)
    this.problem = problem
  }
}

/** Returns the text of a bearer file. What is checked and what is read is one opened file, and never a link. */
export async function readNativeAuthorizationFile(path: string): Promise<string> {
  const named = await lstat(path, { bigint: true })
  if (!named.isFile()) {
    throw new BearerFileRefusal('authorization path is not a regular file', 'must be a regular file (symlinks refused)')
  }
  assertSize(named.size)

  const file = await open(path, READ_NO_LINK)
  try {
    const opened = await file.stat({ bigint: true })
    if (!opened.isFile() || opened.dev !== named.dev || opened.ino !== named.ino) {
      throw new BearerFileRefusal('authorization path changed during open', CHANGED)
    }
    if (process.platform !== 'win32' && (opened.mode & 0o077n) !== 0n) {
      throw new BearerFileRefusal(
        'authorization file permissions are too broad',
        'permissions must deny group/other access',
      )
    }
    assertSize(opened.size)

    const text = await file.readFile('utf8')
    const { size, mtimeNs } = await file.stat({ bigint: true })
    if (size !== opened.size || mtimeNs !== opened.mtimeNs) {
      throw new BearerFileRefusal('authorization file changed during read', CHANGED)
    }
    return text.trim()
  } finally {
    await file.close()
  }
}

function assertSize(bytes: bigint) {
  if (bytes < 1n || bytes > MAX_BEARER_FILE_BYTES) {
    throw new BearerFileRefusal('authorization file size is invalid', 'is outside size limits')
  }
}
