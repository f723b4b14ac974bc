/**
 * The uses that were reserved.
 *
 * Only the agent has the handle of a use, and the table keeps its digest. A result is written once. Nothing else ever
 * changes a row.
 */
import type { AgentChannel, TargetType } from '@orvane-tavra/agent-broker'
import type { Database } from '../../database/open-database.ts'
import { query } from '../../database/query.ts'

/** A use as it is reserved. Times are in milliseconds. */
interface NewUseRow {
  handle_hash: string
  account_id: string
  agent_id: string
  credential_id: string
  grant_id: string
  /** The grant's revision after this use. */
  grant_revision: number
  use_ordinal: number
  run_id: string
  trace_id: string
  actor_id: string
  operation: 'USE'
  target_type: TargetType
  target_id: string
  purpose: string
  /** The approval that this use has consumed. */
  approval_id: string | null
  channel: AgentChannel
  created_at: number
  spend_cents: number
  /** The intent that the agent has signed for this use. Null when it has signed none. */
  intent_hash: string | null
  /** The approval that let a paused agent go on with this use. */
  cap_approval_id: string | null
}

export interface UseRow extends NewUseRow {
  /** Null until the agent reports how the use went. */
  result_status: 'succeeded' | 'failed' | null
  result_at: number | null
}

export type UseTable = ReturnType<typeof createUseTable>

const RESERVED_COLUMNS = [
  'handle_hash',
  'account_id',
  'agent_id',
  'credential_id',
  'grant_id',
  'grant_revision',
  'use_ordinal',
  'run_id',
  'trace_id',
  'actor_id',
  'operation',
  'target_type',
  'target_id',
  'purpose',
  'approval_id',
  'channel',
  'created_at',
  'spend_cents',
  'intent_hash',
  'cap_approval_id',
] as const satisfies readonly (keyof NewUseRow)[]

const INSERT = `
  INSERT INTO v1_agent_uses (${RESERVED_COLUMNS.join(', ')})
  VALUES (${RESERVED_COLUMNS.map(() => '?').join(', ')})`

export function grantOfUseSql(handleHash: string): string {
  return `(SELECT grant_id FROM v1_agent_uses WHERE handle_hash = ${handleHash})`
}

export function createUseTable(db: Database) {
  const insert = query(db, INSERT)
  const findByHandle = query<UseRow>(db, 'SELECT * FROM v1_agent_uses WHERE handle_hash = ?')
  const findByIntent = query(db, 'SELECT 1 FROM v1_agent_uses WHERE account_id = ? AND intent_hash = ?')
  const saveResult = query(
    db,
    'UPDATE v1_agent_uses SET result_status = ?, result_at = ?, after_revocation = ? WHERE handle_hash = ?',
  )

  function add(use: NewUseRow) {
    insert.run(...RESERVED_COLUMNS.map((column) => use[column]))
  }

  function close(handleHash: string, status: 'succeeded' | 'failed', at: number, afterRevocation: boolean) {
    saveResult.run(status, at, Number(afterRevocation), handleHash)
  }

  function hasIntent(accountId: string, intentHash: string): boolean {
    return findByIntent.get(accountId, intentHash) !== undefined
  }

  return { add, find: (handleHash: string) => findByHandle.get(handleHash), hasIntent, close }
}
