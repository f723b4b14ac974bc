/**
 * The payload of Agent Shield in a Windows build: its installer, and the bridge files whose hashes its signed host knows.
 *
 * These checks run while the app is packaged, never in it. With a file missing or changed, nobody could install Shield.
 * They don't prove who made the payload: its installer and its host do.
 */
import { createHash } from 'node:crypto'
import { readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'

const RELEASE_FILE = 'release.json'
const INSTALLER = 'Install-Shield.ps1'
const BRIDGE = 'bridge'

export async function missingShieldFiles(payload: string): Promise<string[]> {
  const names = await readdir(payload).catch((): string[] => [])
  const bridge = await readdir(join(payload, BRIDGE)).catch((): string[] => [])
  return [
    ...[RELEASE_FILE, INSTALLER].filter((name) => !names.includes(name)),
    ...(bridge.length === 0 ? [`${BRIDGE}/`] : []),
  ]
}

type ReadFile = (path: string) => Promise<Uint8Array>

/** Returns the bridge files that aren't as the host expects them, or the release file when that names none. */
export async function changedShieldBridgeFiles(
  payload: string,
  read: ReadFile = (path) => readFile(path),
): Promise<string[]> {
  const { bridgeBundleSha256 } = JSON.parse(new TextDecoder().decode(await read(join(payload, RELEASE_FILE)))) ?? {}
  const pins = isObject(bridgeBundleSha256) ? Object.entries(bridgeBundleSha256) : []
  if (pins.length === 0) return [RELEASE_FILE]

  const changed: string[] = []
  for (const [path, digest] of pins) {
    const file = bridgeFile(payload, path)
    const found = file && (await read(file).then(sha256Hex, () => null))
    if (!found || found !== String(digest).toLowerCase()) changed.push(path)
  }
  return changed
}

/** Returns where a pinned file lies, or null for a path that leads out of the folder. */
function bridgeFile(payload: string, path: string): string | null {
  const names = path.split(/[/\\]/)
  // An absolute path begins with a separator, or on Windows with a drive and a colon.
  const leadsOut = names[0] === '' || names.some((name) => name === '..' || name.includes(':'))
  return leadsOut ? null : join(payload, BRIDGE, ...names)
}

const sha256Hex = (content: Uint8Array) => createHash('sha256').update(content).digest('hex')

const isObject = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)
