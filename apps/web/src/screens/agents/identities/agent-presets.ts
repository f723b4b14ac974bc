/** The agents that people know by name, who may be given access, and the id behind a typed name. */
import { LOCAL_AGENTS } from '@orvane-tavra/local-agents/agent-ids'
import { shieldAvailability } from '../connect/connect-command.ts'
import { AGENT_LABELS, agentName, aiAppOf, appName } from './agent-names.ts'

export interface AgentPreset {
  id: string
  /** Runs at its provider. All others run on the owner's computer. */
  hosted?: true
}

/** In the order in which the owner is offered to connect them. */
export const AGENT_PRESETS: readonly AgentPreset[] = [
  ...Object.values(LOCAL_AGENTS).map(({ id }) => ({ id })),
  ...AGENT_LABELS.flatMap(([id]) => (isHostedOnly(id) ? { id, hosted: true as const } : [])),
]

/** Whether the agent runs at its provider alone. Such agents always ask before a use, so nothing can be allowed for good. */
export function isHostedOnly(agentId: string): boolean {
  return aiAppOf(agentId)?.runs === 'at its provider'
}

/** Says whether the agent may be given access. Known local agents may once Agent Shield is released. */
export const agentCanConnect = (agentId: string): boolean =>
  !aiAppOf(agentId) || isHostedOnly(agentId) || shieldAvailability().state === 'released'

/** An app at both places is reached only at its provider until Agent Shield is released. */
export const isAtProvider = (agentId: string): boolean =>
  isHostedOnly(agentId) || (aiAppOf(agentId)?.runs === 'at both' && shieldAvailability().state !== 'released')

const AGENT_ID = /^[\w.:-]{1,128}$/

/** Returns the id of the agent that a person has typed by its name or id, or an empty text. */
export function normaliseAgentId(typed: string): string {
  const text = typed.trim()
  // Names come first: "Gemini" could be an id too, but no agent has that id.
  const name = text.replace(/\s+/g, ' ').toLowerCase()
  const known = AGENT_LABELS.find(([id]) => [appName(id), agentName(id)].some((own) => own.toLowerCase() === name))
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
