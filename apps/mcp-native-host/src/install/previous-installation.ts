/** What an earlier installation has left in `mcp.json`, in its forms of today and of older versions. */
import { isPlainObject } from '@orvane-tavra/agent-broker/field-checks'
import { readPrivateFile, refuseSymlink } from '@orvane-tavra/local-agents/private-files'
import { clientEntries, parseConfig } from '../config/config-file.ts'
import { assertLegacyNativeTransportPermitted } from '../config/security-mode.ts'

export interface PreviousInstallation {
  /** Null without a file. */
  text: string | null
  /** Whether there is a text that says nothing. */
  isUnreadable: boolean
  port: unknown
  extensionIds: unknown
  /** By agent, in the order of the file. */
  clients: ReadonlyMap<string, PreviousClient>
}

export interface PreviousClient {
  authorizationFile?: unknown
  token?: unknown
  name?: unknown
}

/** A file that can't be parsed counts as no installation, but for its text. */
export async function readPreviousInstallation(configPath: string): Promise<PreviousInstallation> {
  const text = (await refuseSymlink(configPath)) ? await readPrivateFile(configPath, 'utf8') : null
  const read = parsed(text)
  const config = read ?? {}
  assertLegacyNativeTransportPermitted(config)
  return {
    text,
    isUnreadable: text !== null && read === null,
    port: config.port,
    extensionIds: config.extensionIds ?? (config.extensionId ? [config.extensionId] : []),
    clients: new Map((clientEntries(config) ?? []).map(([id, entry]) => [id, isPlainObject(entry) ? entry : {}])),
  }
}

function parsed(text: string | null): Record<string, unknown> | null {
  try {
    const value: unknown = parseConfig(text ?? '')
    return isPlainObject(value) ? value : null
  } catch {
    return null
  }
}
