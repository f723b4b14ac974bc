/**
 * The AI apps that people know by name.
 *
 * Grants, tokens and settings hold the ids, so none may ever change. Owners may add agents with ids of their own.
 */

export { SHIELD_HOST_EXE, SHIELD_MCP_ARGS, SHIELD_RELEASED } from './agent-shield.ts'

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

type AiAppId = (typeof AgentId)[keyof typeof AgentId]

export interface AiApp {
  name: string
  /** Its name where nobody knows whether the app at its provider is meant or the one on the owner's computer. */
  sharedName?: string
  runs: 'at its provider' | 'on the computer' | 'at both'
}

/** What is known of each AI app, in the order in which the owner finds them in forms. */
// biome-ignore format: a table reads by its columns
export const AI_APPS = {
  [AgentId.CLAUDE]:         { name: 'Claude Code',    runs: 'at both', sharedName: 'Claude' },
  [AgentId.CLAUDE_DESKTOP]: { name: 'Claude Desktop', runs: 'on the computer' },
  [AgentId.CHATGPT]:        { name: 'ChatGPT',        runs: 'at its provider' },
  [AgentId.CURSOR]:         { name: 'Cursor',         runs: 'at its provider' },
  [AgentId.GROK]:           { name: 'Grok',           runs: 'at its provider' },
  [AgentId.ANTIGRAVITY]:    { name: 'Antigravity',    runs: 'at its provider' },
  [AgentId.GEMINI]:         { name: 'Gemini',         runs: 'at its provider' },
  [AgentId.CODEX]:          { name: 'Codex',          runs: 'on the computer' },
} as const satisfies Record<AiAppId, AiApp>

/** The apps that can be reached at their providers. */
export type HostedAppId = {
  [Id in AiAppId]: (typeof AI_APPS)[Id]['runs'] extends 'on the computer' ? never : Id
}[AiAppId]

/** What names an agent in `mcp.json`, on command lines and towards the browser extension. */
export const MCP_CLIENT_ID = /^[a-z0-9][a-z0-9-]{2,62}$/

/** What people see as the agent's name. */
export const MCP_CLIENT_NAME = /^[ -~]{1,60}$/

/** The AI apps on the owner's computer, under the names that people give them on a command line. */
export const LOCAL_AGENTS = Object.freeze({
  'claude-code': { id: AgentId.CLAUDE, name: AI_APPS[AgentId.CLAUDE].name },
  codex: { id: AgentId.CODEX, name: AI_APPS[AgentId.CODEX].name },
  'claude-desktop': { id: AgentId.CLAUDE_DESKTOP, name: AI_APPS[AgentId.CLAUDE_DESKTOP].name },
})

export type LocalAgentKey = keyof typeof LOCAL_AGENTS

export function isLocalAgentKey(value: unknown): value is LocalAgentKey {
  return typeof value === 'string' && Object.hasOwn(LOCAL_AGENTS, value)
}
