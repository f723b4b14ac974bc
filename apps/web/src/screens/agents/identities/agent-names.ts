import { AgentId } from '@orvane-tavra/local-agents/agent-ids'

/** The agents with a name of their own. Any other agent is shown by its id. */
export const AGENT_LABELS: readonly (readonly [agentId: string, name: string])[] = [
  [AgentId.CLAUDE, 'Claude Code'],
  [AgentId.CLAUDE_DESKTOP, 'Claude Desktop'],
  [AgentId.CHATGPT, 'ChatGPT'],
  [AgentId.CURSOR, 'Cursor'],
  [AgentId.GROK, 'Grok'],
  [AgentId.ANTIGRAVITY, 'Antigravity'],
  [AgentId.GEMINI, 'Gemini'],
  [AgentId.CODEX, 'Codex'],
]

const agentNames = new Map(AGENT_LABELS)

export const agentName = (agentId: string): string => agentNames.get(agentId) ?? agentId

/** The name in a question to the owner. Claude asks under one id from its provider and from the owner's computer. */
export const askingName = (agentId: string): string => (agentId === AgentId.CLAUDE ? 'Claude' : agentName(agentId))
