import { AgentId } from '@orvane-tavra/local-agents/agent-ids'

/** The AI apps that the connector sets up, under the names that people give it. */
export const AGENTS = {
  'claude-code': { id: AgentId.CLAUDE, name: 'Claude Code' },
  codex: { id: AgentId.CODEX, name: 'Codex' },
  'claude-desktop': { id: AgentId.CLAUDE_DESKTOP, name: 'Claude Desktop' },
} as const

export type AgentKey = keyof typeof AGENTS

export function isAgentKey(value: unknown): value is AgentKey {
  return typeof value === 'string' && Object.hasOwn(AGENTS, value)
}
