import { join } from 'node:path'
import { isPlainObject } from '@orvane-tavra/agent-broker/field-checks'
import type { SystemUser } from '../system-user.ts'

/** Where the installer writes. The agents' bearer files and the launch scripts are kept beside it. */
export function defaultConfigPath(home: string): string {
  return join(home, '.orvane-tavra', 'mcp.json')
}

/** Where programs read, unless they are told otherwise. */
export function configPathInUse({ home, env }: SystemUser): string {
  return env.ORVANE_TAVRA_MCP_CONFIG || defaultConfigPath(home)
}

/** Windows programs may have put a byte order mark in front. */
export function parseConfig(text: string): unknown {
  return JSON.parse(text.replace(/^\uFEFF/, ''))
}

/** Returns the agents with what the configuration says of each, or null when it has no list of agents. */
export function clientEntries({ clients, clientId, token }: Record<string, unknown>): [string, unknown][] | null {
  if (isPlainObject(clients)) return Object.entries(clients)
  // Older versions set up a single agent.
  return typeof clientId === 'string' && clientId && token ? [[clientId, { token }]] : null
}
