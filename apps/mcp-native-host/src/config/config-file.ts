import { homedir } from 'node:os'
import { join } from 'node:path'

/** Where the installer writes. The agents' bearer files and the launch scripts are kept beside it. */
export function defaultConfigPath(): string {
  return join(homedir(), '.orvane-tavra', 'mcp.json')
}

/** Where programs read, unless they are told otherwise. */
export function configPathInUse(): string {
  return process.env.ORVANE_TAVRA_MCP_CONFIG || defaultConfigPath()
}

/** Windows programs may have put a byte order mark in front. */
export function parseConfig(text: string): unknown {
  return JSON.parse(text.replace(/^\uFEFF/, ''))
}

export function isJsonObject(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}
