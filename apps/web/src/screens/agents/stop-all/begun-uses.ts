import type { AuditStatus, VaultAuditEvent } from '@orvane-tavra/agent-broker'
import { BEGUN_STATUSES } from '@orvane-tavra/web-core/agent-console'
import type { AgentCalls } from '../../../lib/agent-calls.ts'

/** The most that the server returns at once. */
const EVENTS_AT_ONCE = 500
/** An owner who has just stopped their agents waits for the answer. */
const MOST_PAGES = 10

interface BegunUses {
  events: VaultAuditEvent[]
  /** False when the log goes back further than this. */
  isComplete: boolean
}

/** Reads the uses that have begun. Refusals are left out: an agent can cause any number of them. */
export async function readBegunUses(calls: Pick<AgentCalls, 'listAgentAudit'>): Promise<BegunUses> {
  const lists = await Promise.all(BEGUN_STATUSES.map((status) => readBack(calls, status)))
  return {
    events: lists.flatMap(({ events }) => events),
    isComplete: lists.every(({ isComplete }) => isComplete),
  }
}

async function readBack(calls: Pick<AgentCalls, 'listAgentAudit'>, result: AuditStatus): Promise<BegunUses> {
  const events: VaultAuditEvent[] = []
  for (let page = 0; page < MOST_PAGES; page++) {
    // Events of the very time at which a page ends come twice. Otherwise some of them could be missing.
    const read = await calls.listAgentAudit(EVENTS_AT_ONCE, { result, to: events.at(-1)?.createdAt })
    events.push(...read)
    if (read.length < EVENTS_AT_ONCE) return { events, isComplete: true }
  }
  return { events, isComplete: false }
}
