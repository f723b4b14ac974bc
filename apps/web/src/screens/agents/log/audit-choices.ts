/** What the owner can choose in the audit log, and what the server is then asked for. */
import type { VaultAuditEvent } from '@orvane-tavra/agent-broker'
import type { AgentAuditFilters } from '@orvane-tavra/web-core/records'

interface AuditFilter {
  value: 'all' | 'cli' | 'mcp' | 'tokens' | 'denied'
  label: string
  name: string
  query: AgentAuditFilters
}

export const AUDIT_FILTERS: readonly AuditFilter[] = [
  { value: 'all', label: 'All', name: 'Show all events', query: {} },
  { value: 'cli', label: 'CLI', name: 'Show CLI events', query: { channel: 'cli' } },
  { value: 'mcp', label: 'MCP', name: 'Show MCP events', query: { channel: 'mcp' } },
  { value: 'tokens', label: 'Tokens', name: 'Show token events', query: { channel: 'extension' } },
  { value: 'denied', label: 'Denied', name: 'Show denied events', query: { result: 'denied' } },
]

export const AUDIT_RANGES = [
  { value: 'today', label: 'Today' },
  { value: '7', label: '7 days' },
  { value: '30', label: '30 days' },
  { value: 'all', label: 'All' },
] as const

export const AUDIT_VIEWS = [
  { value: 'runs', label: 'By run' },
  { value: 'events', label: 'Every event' },
] as const

export type AuditFilterId = AuditFilter['value']
export type AuditRange = (typeof AUDIT_RANGES)[number]['value']
export type AuditView = (typeof AUDIT_VIEWS)[number]['value']

/** What the owner has chosen in the log. */
export interface AuditChoice {
  filter: AuditFilterId
  /** The id of an agent, or "all". */
  agent: string
  range: AuditRange
  view: AuditView
}

export const ALL_EVENTS: AuditChoice = { filter: 'all', agent: 'all', range: 'all', view: 'runs' }

const DAY_MS = 24 * 3_600_000

/** "all" stands for no choice, also as the agent. */
export function auditQuery(filter: AuditFilterId, agent: string, range: AuditRange, now: number): AgentAuditFilters {
  const query = { ...AUDIT_FILTERS.find(({ value }) => value === filter)?.query }
  if (agent !== 'all') query.agent = agent
  if (range !== 'all') query.from = new Date(startOf(range, now)).toISOString()
  return query
}

/** "Today" begins at midnight where the owner is. */
function startOf(range: Exclude<AuditRange, 'all'>, now: number): number {
  return range === 'today' ? new Date(now).setHours(0, 0, 0, 0) : now - Number(range) * DAY_MS
}

/** Returns the ids of all agents that the events name. */
export function auditAgents(events: readonly VaultAuditEvent[]): string[] {
  const agentIds = new Set(events.map(({ agentId }) => agentId))
  agentIds.delete('')
  return [...agentIds].sort((a, b) => a.localeCompare(b))
}

export function formatRunDuration(ms: number): string {
  if (ms < 1000) return 'under 1 s'
  return ms < 60_000 ? `${Math.round(ms / 1000)} s` : `${Math.round(ms / 60_000)} min`
}
