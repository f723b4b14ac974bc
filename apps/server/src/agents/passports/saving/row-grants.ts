/** Which grant carries out which rule of a passport. A grant serves every version in which its rule is the same. */
import type { AccessGrant } from '@orvane-tavra/agent-broker'
import type { Database } from '../../../database/open-database.ts'
import { query } from '../../../database/query.ts'

interface RowGrant {
  row_key: string
  /** Null when the grant is gone. */
  record_json: string | null
}

export function createRowGrants(db: Database) {
  const findAll = query<RowGrant>(
    db,
    `SELECT row_key, record_json FROM v1_agent_passport_grants AS served
     LEFT JOIN vault_access_grants AS stored ON stored.id = served.grant_id AND owner_user_id = served.account_id
     WHERE served.account_id = ? AND agent_uid = ? AND passport_version = ?`,
  )
  const insert = query(
    db,
    `INSERT INTO v1_agent_passport_grants (account_id, agent_uid, passport_version, row_key, grant_id)
     VALUES (?, ?, ?, ?, ?)`,
  )
  const copy = query(
    db,
    `INSERT INTO v1_agent_passport_grants (account_id, agent_uid, passport_version, row_key, grant_id)
     SELECT account_id, agent_uid, passport_version + 1, row_key, grant_id FROM v1_agent_passport_grants
     WHERE account_id = ? AND agent_uid = ? AND passport_version = ?
       AND row_key NOT IN (SELECT value FROM json_each(?))`,
  )

  /** Returns the grants of a version by the keys of its rows, as the grants are now. */
  function read(accountId: string, agentUid: string, version: number): Map<string, AccessGrant | null> {
    const rows = findAll.all(accountId, agentUid, version)
    return new Map(rows.map(({ row_key, record_json }) => [row_key, record_json && JSON.parse(record_json)]))
  }

  function add(accountId: string, agentUid: string, version: number, rowKey: string, grantId: string) {
    insert.run(accountId, agentUid, version, rowKey, grantId)
  }

  /** Lets the next version have the grants of this one, but for the rows with the given keys. */
  function carryOver(accountId: string, agentUid: string, version: number, changedKeys: readonly string[]) {
    copy.run(accountId, agentUid, version, JSON.stringify(changedKeys))
  }

  return { read, add, carryOver }
}
