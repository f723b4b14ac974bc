import { VaultOperation } from '@orvane-tavra/agent-broker'
import type { AuditEventNow, UseStatus } from './use-results.ts'

/** What an agent did in one go. */
export interface AgentRun {
  /** Null for a single event that belongs to no run. */
  runId: string | null
  agentId: string
  operations: VaultOperation[]
  /** The type and the id of each target, with a colon between them. */
  targets: string[]
  /** Null where nobody can tell. */
  status: UseStatus | null
  startedAt: string
  endedAt: string
  durationMs: number
  /** The oldest first. */
  events: AuditEventNow[]
}

const OPERATIONS = Object.values(VaultOperation)

/** What went wrong in a run outweighs what went well. */
const GRAVEST_FIRST: readonly UseStatus[] = [
  'failed',
  'denied',
  'succeeded',
  'awaiting_approval',
  'running',
  'no_result',
  'approved',
  'expired',
  'had_to_ask',
]

/** Takes events as the server lists them, the newest first, and returns the runs in the same order. */
export function groupAuditByRun(events: readonly AuditEventNow[] = []): AgentRun[] {
  const runs = Map.groupBy(events, (event) => event.runId || event)
  return Array.from(runs.values(), runOf).sort((a, b) => compareTexts(b.endedAt, a.endedAt))
}

function runOf(newestFirst: readonly AuditEventNow[]): AgentRun {
  // Turned round first, so that events of the same millisecond stand in the order in which they happened.
  const events = newestFirst.toReversed().sort((a, b) => compareTexts(a.createdAt, b.createdAt))
  const { runId, agentId } = newestFirst[0]!
  const startedAt = events[0]!.createdAt
  const endedAt = events.at(-1)!.createdAt
  const operations = new Set(events.map(({ operation }) => operation))
  const statuses = new Set(events.map(({ status }) => status))
  return {
    runId: runId || null,
    agentId,
    operations: OPERATIONS.filter((operation) => operations.has(operation)),
    targets: [...new Set(newestFirst.map(({ targetType, targetId }) => `${targetType}:${targetId}`))],
    status: GRAVEST_FIRST.find((status) => statuses.has(status)) ?? null,
    startedAt,
    endedAt,
    durationMs: Math.max(0, Date.parse(endedAt) - Date.parse(startedAt)),
    events,
  }
}

function compareTexts(a: string, b: string): number {
  return Number(a > b) - Number(a < b)
}
