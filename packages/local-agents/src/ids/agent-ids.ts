/**
 * The AI apps that people know by name.
 *
 * Grants, tokens and settings hold the ids, so none may ever change. Owners may add agents with ids of their own.
 */
export const AgentId = Object.freeze({
  ANTIGRAVITY: 'antigravity-orvane-tavra',
  CHATGPT: 'chatgpt-orvane-tavra',
  /** Claude Code on the owner's computer, and Claude at its provider. */
  CLAUDE: 'claude-orvane-tavra',
  CLAUDE_DESKTOP: 'claude-desktop-orvane-tavra',
  CODEX: 'codex-orvane-tavra',
  CURSOR: 'cursor-orvane-tavra',
  GEMINI: 'gemini-orvane-tavra',
  GROK: 'grok-orvane-tavra',
})

/** What names an agent in `mcp.json`, on command lines and towards the browser extension. */
export const MCP_CLIENT_ID = /^[a-z0-9][a-z0-9-]{2,62}$/

/** What people see as the agent's name. */
export const MCP_CLIENT_NAME = /^[ -~]{1,60}$/

/** The AI apps whose settings we can change, under the names that people give them on a command line. */
export const LOCAL_AGENTS = Object.freeze({
  'claude-code': { id: AgentId.CLAUDE, name: 'Claude Code' },
  codex: { id: AgentId.CODEX, name: 'Codex' },
  'claude-desktop': { id: AgentId.CLAUDE_DESKTOP, name: 'Claude Desktop' },
})

export type LocalAgentKey = keyof typeof LOCAL_AGENTS

export function isLocalAgentKey(value: unknown): value is LocalAgentKey {
  return typeof value === 'string' && Object.hasOwn(LOCAL_AGENTS, value)
}
