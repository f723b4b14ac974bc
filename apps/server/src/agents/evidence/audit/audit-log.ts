/**
 * The log of what an account's agents asked for and did.
 *
 * Events are only ever added. They go with the account, or with its vault data.
 */
import type { VaultAuditEvent } from '@orvane-tavra/agent-broker'
import { countRecord } from '../../../database/daily-growth.ts'
import type { Database } from '../../../database/open-database.ts'
import { query } from '../../../database/query.ts'
import { AccessDeniedError, RevisionConflictError } from '../../../lib/refusals.ts'
import { finish, type Steps } from '../../../lib/steps.ts'
import { isIdTaken } from '../../access/available-id.ts'

export const DEFAULT_LIMIT = 100
export const MAX_LIMIT = 500

/** How many events are gone through at once. That takes about a millisecond, or two where each has to be read. */
const PART = 10_000
const PART_IF_READ = 1000

const INSERT = `
  INSERT INTO vault_agent_audit (id, owner_user_id, grant_id, run_id, event_type, record_json, created_at)
  VALUES (?, ?, ?, ?, ?, ?, ?)`

export type AuditLog = ReturnType<typeof createAuditLog>

/** The log as the store has it. */
export interface AgentAudit {
  appendAgentAudit: AuditLog['append']
  readAgentAudit: AuditLog['read']
}

export interface AuditFilter {
  agent?: string | null
  agentUid?: string | null
  channel?: string | null
  result?: string | null
  /** ISO times; events at these very times are included. */
  from?: string | null
  to?: string | null
  limit?: number
  /**
   * For whoever may see only some of the events. The limit is for these: otherwise gaps would tell how many others there are.
   */
  isOwn?: (event: VaultAuditEvent) => boolean
}

export function createAuditLog(db: Database) {
  const insert = query(db, INSERT)

  /** `storedBy` is who has caused the event, by default the agent that it names. */
  function append(ownerUserId: string, record: VaultAuditEvent, storedBy = record.agentId) {
    if (record.ownerUserId !== ownerUserId) throw new AccessDeniedError()
    if (isIdTaken(db, 'vault_agent_audit', record.id, ownerUserId)) throw new RevisionConflictError(0)
    const { id, grantId, runId, eventType, createdAt } = record
    const recordJson = JSON.stringify(record)
    insert.run(id, ownerUserId, grantId, runId, eventType, recordJson, comparableTime(createdAt))
    countRecord(db, ownerUserId, storedBy, recordJson)
    return { record }
  }

  /** Returns the newest events, as many as the limit allows. What the filter asks for may stand behind millions of others. */
  function* read(ownerUserId: string, { limit, agent, isOwn, ...wanted }: AuditFilter = {}): Steps<VaultAuditEvent[]> {
    // What an agent has done stands together in an index, so only that is gone through. SQLite would take the other one.
    const log = `vault_agent_audit INDEXED BY idx_vault_agent_audit_owner_${agent ? 'agent' : 'seq'}`
    const ofAgent = conditionsOf({ agent })
    const conditions = [...ofAgent, ...conditionsOf(wanted)]
    const find = query<{ record_json: string }>(
      db,
      `SELECT record_json FROM ${log} WHERE ${whereOf(conditions)} AND seq >= ? ORDER BY seq DESC`,
    )
    const part = isOwn ? PART_IF_READ : PART
    const findStart = query<{ seq: number }>(
      db,
      `SELECT seq FROM ${log} WHERE ${whereOf(ofAgent)} ORDER BY seq DESC LIMIT 1 OFFSET ${part - 1}`,
    )
    const valuesOf = (all: typeof conditions) => all.map(({ value }) => value)

    const events: VaultAuditEvent[] = []
    const most = rowLimit(limit)
    let end = Number.MAX_SAFE_INTEGER
    while (events.length < most && end > 0) {
      const start = findStart.get(ownerUserId, end, ...valuesOf(ofAgent))?.seq ?? 0
      for (const { record_json } of find.iterate(ownerUserId, end, ...valuesOf(conditions), start)) {
        const event: VaultAuditEvent = { channel: null, ...JSON.parse(record_json) }
        if (!isOwn || isOwn(event)) events.push(event)
        if (events.length === most) break
      }
      end = start
      yield
    }
    return events
  }

  /** The same at once. A number stands for a filter with only that limit. */
  function list(ownerUserId: string, filter: number | AuditFilter = {}): VaultAuditEvent[] {
    return finish(read(ownerUserId, typeof filter === 'number' ? { limit: filter } : filter))
  }

  return { append, read, list }
}

function whereOf(conditions: readonly { sql: string }[]): string {
  return ['owner_user_id = ?', 'seq < ?', ...conditions.map(({ sql }) => sql)].join(' AND ')
}

/** The indexes of the table hold these very expressions. Written otherwise, SQLite would have to read every event. */
function conditionsOf({ agent, agentUid, channel, result, from, to }: AuditFilter) {
  const conditions = [
    { sql: "json_extract(record_json, '$.agentId') = ?", value: agent },
    { sql: "json_extract(record_json, '$.agentUid') = ?", value: agentUid },
    { sql: "json_extract(record_json, '$.channel') = ?", value: channel },
    { sql: "json_extract(record_json, '$.status') = ?", value: result },
    { sql: 'created_at >= ?', value: from && comparableTime(from) },
    { sql: 'created_at <= ?', value: to && comparableTime(to) },
  ]
  return conditions.flatMap(({ sql, value }) => (value ? { sql, value } : []))
}

/** Clients may write times in several ways. In this one, texts compare as the times do. */
function comparableTime(time: string): string {
  return new Date(time).toISOString()
}

function rowLimit(limit: number | undefined): number {
  return Math.min(Math.max(Math.trunc(limit || DEFAULT_LIMIT), 1), MAX_LIMIT)
}
