import {
  type ClaudeDesktopServer,
  claudeDesktopConfigPath,
  SERVER_NAME,
  writeDesktopConfig,
} from '@orvane-tavra/local-agents/ai-apps'
import { DEFAULT_PORT, endpointUrl } from '../config/native-host-config.ts'
import type { SystemUser } from '../system-user.ts'
import { pathExists } from './browsers.ts'

interface ClaudeDesktopSetup {
  bridgePath: string
  port: number
  /** Whether to change Claude Desktop's own configuration. */
  write: boolean
  user: SystemUser
}

/** Returns the entry for Claude Desktop. The bridge knows the usual port by itself. */
export function claudeDesktopServer(bridgePath: string, port: number): ClaudeDesktopServer {
  return { command: bridgePath, ...(port === DEFAULT_PORT ? {} : { args: [`--url=${endpointUrl(port)}`] }) }
}

/** Sets up Claude Desktop, or returns the lines that tell people how to do it themselves. */
export async function setUpClaudeDesktop({ bridgePath, port, write, user }: ClaudeDesktopSetup): Promise<string[]> {
  const server = claudeDesktopServer(bridgePath, port)
  const lines: string[] = []
  if (write) {
    try {
      const path = await writeDesktopConfig(server, claudeDesktopConfigPath(process.platform, user.env, user.home))
      const copy = (await pathExists(`${path}.bak`)) ? ' (previous copy saved as .bak)' : ''
      return ['', `Claude Desktop config updated: ${path}${copy}. Quit and reopen Claude Desktop.`]
    } catch (error) {
      lines.push('', `Could not update Claude Desktop config automatically: ${(error as Error).message}`)
    }
  }
  lines.push(
    '',
    'Claude Desktop (Settings > Developer > Edit Config, merge into claude_desktop_config.json, then restart Claude):',
    JSON.stringify({ mcpServers: { [SERVER_NAME]: server } }, null, 2),
  )
  return lines
}
