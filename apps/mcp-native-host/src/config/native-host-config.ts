import { AgentId } from '@orvane-tavra/local-agents/agent-ids'

/** What `mcp.json` says, checked and with the agents' tokens read in. */
export interface NativeHostConfig {
  /** In the configured order. */
  readonly extensionIds: readonly string[]
  /** "chrome-extension://", the id and a slash, for each id. */
  readonly extensionOrigins: readonly string[]
  readonly port: number
  readonly clients: Readonly<Record<string, NativeHostClient>>
}

export interface NativeHostClient {
  readonly clientId: string
  readonly token: string
  /** Null for a token that stands in `mcp.json` itself, as older versions wrote it. */
  readonly authorizationFile: string | null
  readonly name?: string
}

/** The AI apps that are set up without being asked for, in the order in which they are always listed. */
export const SUPPORTED_MCP_CLIENT_IDS = Object.freeze([
  AgentId.CHATGPT,
  AgentId.CODEX,
  AgentId.CLAUDE,
  AgentId.CLAUDE_DESKTOP,
] as const)

export const DEFAULT_PORT = 8113

export function isEndpointPort(value: unknown): value is number {
  return Number.isInteger(value) && (value as number) >= 1024 && (value as number) <= 65_535
}

/** Where AI apps on this computer reach the tools. */
export function endpointUrl(port: number): string {
  return `http://127.0.0.1:${port}/mcp`
}
