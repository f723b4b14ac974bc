import { AI_APPS, type AiApp } from '@orvane-tavra/local-agents/agent-ids'

const aiApps: ReadonlyMap<string, AiApp> = new Map(Object.entries(AI_APPS))

/** Returns what is known of the agent, if it is one of the AI apps that people know by name. */
export const aiAppOf = (agentId: string) => aiApps.get(agentId)

/** The agents with a name of their own. Any other agent is shown by its id. */
export const AGENT_LABELS = [...aiApps].map(([agentId, { name }]) => [agentId, name] as const)

export const agentName = (agentId: string): string => aiAppOf(agentId)?.name ?? agentId

/** The name in a question to the owner. Claude asks under one id from its provider and from the owner's computer. */
export const askingName = (agentId: string): string => aiAppOf(agentId)?.sharedName ?? agentName(agentId)
