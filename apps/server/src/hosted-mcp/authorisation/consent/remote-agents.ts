/** The AI apps that a connection can be. The owner says which one it is, since a client's own name proves nothing. */
export const REMOTE_AGENTS = Object.freeze([
  { id: 'chatgpt-orvane-tavra', name: 'ChatGPT' },
  { id: 'claude-orvane-tavra', name: 'Claude' },
  { id: 'cursor-orvane-tavra', name: 'Cursor' },
  { id: 'grok-orvane-tavra', name: 'Grok' },
  { id: 'antigravity-orvane-tavra', name: 'Antigravity' },
  { id: 'gemini-orvane-tavra', name: 'Gemini' },
] as const)

export const REMOTE_AGENT_IDS: ReadonlySet<string> = new Set(REMOTE_AGENTS.map(({ id }) => id))

/** What the names of each app's clients hold. The first that fits is suggested to the owner. */
const HINTS: readonly (readonly [RegExp, string])[] = [
  [/chatgpt|openai/i, 'chatgpt-orvane-tavra'],
  [/claude|anthropic/i, 'claude-orvane-tavra'],
  [/cursor/i, 'cursor-orvane-tavra'],
  [/\b(?:grok|xai|x\.ai)\b/i, 'grok-orvane-tavra'],
  [/antigravity/i, 'antigravity-orvane-tavra'],
  [/gemini/i, 'gemini-orvane-tavra'],
]

export function suggestedAgentId(clientName: string): string | null {
  return HINTS.find(([hint]) => hint.test(clientName))?.[1] ?? null
}
