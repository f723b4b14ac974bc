/** The AI apps that the connector sets up, under the names that people give it. */
export const AGENTS = {
  'claude-code': { id: 'claude-orvane-tavra', name: 'Claude Code' },
  codex: { id: 'codex-orvane-tavra', name: 'Codex' },
  'claude-desktop': { id: 'claude-desktop-orvane-tavra', name: 'Claude Desktop' },
} as const

export type AgentKey = keyof typeof AGENTS

export function isAgentKey(value: unknown): value is AgentKey {
  return typeof value === 'string' && Object.hasOwn(AGENTS, value)
}
