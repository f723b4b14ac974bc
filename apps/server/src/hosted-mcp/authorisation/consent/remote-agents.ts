import { AgentId, AI_APPS, type AiApp, type HostedAppId } from '@orvane-tavra/local-agents/agent-ids'

/**
 * What the names of each app's clients hold. The first that fits is suggested to the owner, who finds the apps in this
 * order.
 */
const HINTS: Readonly<Record<HostedAppId, RegExp>> = {
  [AgentId.CHATGPT]: /chatgpt|openai/i,
  [AgentId.CLAUDE]: /claude|anthropic/i,
  [AgentId.CURSOR]: /cursor/i,
  [AgentId.GROK]: /\b(?:grok|xai|x\.ai)\b/i,
  [AgentId.ANTIGRAVITY]: /antigravity/i,
  [AgentId.GEMINI]: /gemini/i,
}

/** The AI apps that a connection can be. The owner says which one it is, since a client's own name proves nothing. */
export const REMOTE_AGENTS = (Object.keys(HINTS) as HostedAppId[]).map((id) => {
  const { name, sharedName }: AiApp = AI_APPS[id]
  return { id, name: sharedName ?? name }
})

export const REMOTE_AGENT_IDS: ReadonlySet<string> = new Set(REMOTE_AGENTS.map(({ id }) => id))

export function suggestedAgentId(clientName: string): string | null {
  return REMOTE_AGENTS.find(({ id }) => HINTS[id].test(clientName))?.id ?? null
}
