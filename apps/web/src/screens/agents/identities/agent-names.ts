import { AI_APPS, type AiApp } from '@orvane-tavra/local-agents/agent-ids'

const aiApps: ReadonlyMap<string, AiApp> = new Map(Object.entries(AI_APPS))

/** Returns what is known of the agent, if it is one of the AI apps that people know by name. */
export const aiAppOf = (agentId: string) => aiApps.get(agentId)

/** The agents with a name of their own. Any other agent is shown by its id. */
export const AGENT_LABELS = [...aiApps].map(([agentId, { name }]) => [agentId, name] as const)

/** The app that is to be connected. Claude has one id at its provider and, as Claude Code, on the owner's computer. */
export const appName = (agentId: string): string => aiAppOf(agentId)?.name ?? agentId

/** What the agent is called everywhere else. */
export const agentName = (agentId: string): string => aiAppOf(agentId)?.sharedName ?? appName(agentId)
