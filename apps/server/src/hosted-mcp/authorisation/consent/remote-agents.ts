import { AgentId } from '@orvane-tavra/local-agents/agent-ids'

/** The AI apps that a connection can be. The owner says which one it is, since a client's own name proves nothing. */
export const REMOTE_AGENTS = Object.freeze([
  { id: AgentId.CHATGPT, name: 'ChatGPT' },
  { id: AgentId.CLAUDE, name: 'Claude' },
  { id: AgentId.CURSOR, name: 'Cursor' },
  { id: AgentId.GROK, name: 'Grok' },
  { id: AgentId.ANTIGRAVITY, name: 'Antigravity' },
  { id: AgentId.GEMINI, name: 'Gemini' },
] as const)

export const REMOTE_AGENT_IDS: ReadonlySet<string> = new Set(REMOTE_AGENTS.map(({ id }) => id))

/** What the names of each app's clients hold. The first that fits is suggested to the owner. */
const HINTS: readonly (readonly [RegExp, string])[] = [
  [/chatgpt|openai/i, AgentId.CHATGPT],
  [/claude|anthropic/i, AgentId.CLAUDE],
  [/cursor/i, AgentId.CURSOR],
  [/\b(?:grok|xai|x\.ai)\b/i, AgentId.GROK],
  [/antigravity/i, AgentId.ANTIGRAVITY],
  [/gemini/i, AgentId.GEMINI],
]

export function suggestedAgentId(clientName: string): string | null {
  return HINTS.find(([hint]) => hint.test(clientName))?.[1] ?? null
}
