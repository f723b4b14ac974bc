/** The agents that people know by name, who may be given access, and the id behind a typed name. */
import { AgentId } from '@orvane-tavra/local-agents/agent-ids'
import { shieldAvailability } from '../connect/connect-command.ts'
import { AGENT_LABELS } from './agent-names.ts'

export interface AgentPreset {
  id: string
  /** Runs at its provider. All others run on the owner's computer. */
  hosted?: true
}

/** In the order in which the owner is offered to connect them. */
export const AGENT_PRESETS: readonly AgentPreset[] = [
  { id: AgentId.CLAUDE },
  { id: AgentId.CODEX },
  { id: AgentId.CLAUDE_DESKTOP },
  { id: AgentId.CHATGPT, hosted: true },
  { id: AgentId.CURSOR, hosted: true },
  { id: AgentId.GROK, hosted: true },
  { id: AgentId.ANTIGRAVITY, hosted: true },
  { id: AgentId.GEMINI, hosted: true },
]

/** Whether the agent runs at its provider alone. Such agents always ask before a use, so nothing can be allowed for good. */
export const isHostedOnly = (agentId: string): boolean =>
  AGENT_PRESETS.some(({ id, hosted }) => id === agentId && hosted === true)

/** Says whether the agent may be given access. Known local agents may once Agent Shield is released. */
export function agentCanConnect(agentId: string): boolean {
  const preset = AGENT_PRESETS.find(({ id }) => id === agentId)
  return !preset || preset.hosted === true || shieldAvailability().state === 'released'
}

/** Other names by which people know agents. */
const MORE_NAMES = [[AgentId.CLAUDE, 'Claude']] as const

/** Claude is reached at its provider too, and only there until Agent Shield is released. */
export const isAtProvider = (agentId: string): boolean =>
  isHostedOnly(agentId) || (agentId === AgentId.CLAUDE && shieldAvailability().state !== 'released')

const AGENT_ID = /^[\w.:-]{1,128}$/

/** Returns the id of the agent that a person has typed by its name or id, or an empty text. */
export function normaliseAgentId(typed: string, labels = AGENT_LABELS): string {
  const text = typed.trim()
  // Names come first: "Gemini" could be an id too, but no agent has that id.
  const name = text.replace(/\s+/g, ' ').toLowerCase()
  const known = [...labels, ...MORE_NAMES].find(([, label]) => label.toLowerCase() === name)
  if (known) return known[0]
  if (AGENT_ID.test(text)) return text
  const id = text
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-+/, '')
    .slice(0, 63)
    .replace(/-+$/, '')
  return id.length >= 3 ? id : ''
}
