import type { AgentChannel } from '@orvane-tavra/agent-broker'

/** Through what an agent uses its credential. */
export const AGENT_CHANNELS: readonly AgentChannel[] = Object.freeze(['cli', 'mcp', 'extension'] as const)

export const AGENT_CREDENTIAL_LIMITS = Object.freeze({
  defaultExpiryDays: 30,
  maxExpiryDays: 90,
  /** How long a credential works beside its successor. */
  defaultOverlapHours: 24,
  maxOverlapHours: 24,
})
