/** Checks a connector that was downloaded, and keeps a copy for the launch scripts that it installs. */
import { chmod, readFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { atomicWritePrivate, refuseSymlink } from '@orvane-tavra/local-agents/private-files'
import { CONNECTOR_FILE, checksumLine, sha256Hex } from './release/release-files.ts'

const CHECKSUM_LINE = /^([0-9a-f]{64})\s+\*?tavra-connect\.mjs$/i

/**
 * Returns the path that launch scripts may run from now on: the copy's, or `entryPath` itself when this program runs from
 * its source folder. The checksum shows a damaged download, and says nothing about who has made the file.
 */
export async function persistDownloadedBundle(entryPath: string, home: string): Promise<string> {
  if (entryPath.endsWith('.ts')) return entryPath
  // Browsers give the second download of a file another name, and that one has no checksum beside it.
  if (basename(entryPath) !== CONNECTOR_FILE) throw new Error(`${CONNECTOR_FILE} has another name; it was not run.`)
  await refuseSymlink(entryPath)
  const connector = await readFile(entryPath)
  await assertChecksum(connector, `${entryPath}.sha256`)

  const target = join(home, '.orvane-tavra', 'native-host', CONNECTOR_FILE)
  const kept = await readIfThere(target)
  if (!kept?.equals(connector)) await atomicWritePrivate(target, connector)
  if (process.platform !== 'win32') await chmod(target, 0o700)
  await atomicWritePrivate(`${target}.sha256`, checksumLine(connector))
  return target
}

async function assertChecksum(connector: Buffer, checksumPath: string) {
  const text = (await readIfThere(checksumPath))?.toString()
  if (text === undefined) throw new Error('tavra-connect.mjs.sha256 is missing; the connector was not run.')
  const digest = CHECKSUM_LINE.exec(text.trim())?.[1]
  if (!digest) throw new Error('tavra-connect.mjs.sha256 is malformed; the connector was not run.')
  if (digest.toLowerCase() !== sha256Hex(connector)) {
    throw new Error('tavra-connect.mjs failed its SHA-256 check; the connector was not run.')
  }
}

async function readIfThere(path: string): Promise<Buffer | null> {
  return (await refuseSymlink(path)) ? readFile(path) : null
}
