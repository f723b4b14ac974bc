import type { PassportRow, PassportVersion } from '@orvane-tavra/web-core/records'
import { countRecord } from '../../../database/daily-growth.ts'
import type { Database } from '../../../database/open-database.ts'
import { query } from '../../../database/query.ts'
import { assertMayStoreMore, OWNER } from '../growth-refusal.ts'

interface VersionRow {
  version: number
  created_at: string
  rows_json: string
}

interface NewestRow extends Omit<VersionRow, 'rows_json'> {
  /** In bytes of JSON. */
  size: number
}

export interface NewestVersion {
  readonly version: number
  readonly rows: readonly PassportRow[]
  readonly createdAt: string
}

/** In bytes of JSON: sixteen of the largest passports, or thousands of usual ones. */
const MAX_KEPT_SIZE = 16_000_000
/** In characters. Longer pieces of a list would make other requests wait. */
const PIECE_LENGTH = 500_000

export type PassportVersions = ReturnType<typeof createPassportVersions>

/**
 * The versions of passports.
 *
 * Every use by an agent asks for the newest one, and thousands of rows take milliseconds to read. A version never
 * changes. So the rows that were read last are kept in memory, and a use only looks which version is the newest.
 */
export function createPassportVersions(db: Database) {
  const ofInstall = 'FROM v1_agent_passport_versions WHERE account_id = ? AND agent_uid = ?'
  const findNext = query<VersionRow>(
    db,
    `SELECT version, created_at, rows_json ${ofInstall} AND version > ? ORDER BY version LIMIT 1`,
  )
  // SQLite knows how long a text is without reading it.
  const findNewest = query<NewestRow>(
    db,
    `SELECT version, created_at, octet_length(rows_json) AS size ${ofInstall} ORDER BY version DESC LIMIT 1`,
  )
  const insert = query(
    db,
    `INSERT INTO v1_agent_passport_versions (account_id, agent_uid, version, rows_json, created_at)
     VALUES (?, ?, ?, ?, ?)`,
  )
  const kept = new Map<string, NewestVersion & { size: number }>()
  let keptSize = 0

  /**
   * Returns an install's versions, the oldest first, as JSON text in pieces between which other work may run. The rows
   * are sent as they were stored: each change of a large passport makes the list longer by a megabyte.
   */
  function* listText(accountId: string, agentUid: string): Generator<string, void> {
    let text = '{"version":1,"records":['
    let row = findNext.get(accountId, agentUid, 0)
    while (row) {
      const { version, rows_json, created_at } = row
      text += `{"version":${version},"rows":${rows_json},"createdAt":"${created_at}"}`
      row = findNext.get(accountId, agentUid, version)
      if (row) text += ','
      if (text.length < PIECE_LENGTH) continue
      yield text
      text = ''
    }
    yield `${text}]}`
  }

  /** Returns null when the install has no passport. */
  function newest(accountId: string, agentUid: string): NewestVersion | null {
    const found = findNewest.get(accountId, agentUid)
    if (!found) return null
    const { version, created_at: createdAt, size } = found
    const key = `${accountId} ${agentUid}`
    const known = kept.get(key)
    // The number alone isn't enough: who has deleted their vault data begins again with version 1.
    if (known?.version === version && known.createdAt === createdAt && known.size === size) return known

    const rows: PassportRow[] = JSON.parse(findNext.get(accountId, agentUid, version - 1)!.rows_json)
    const read = { version, rows, createdAt, size }
    forget(key)
    kept.set(key, read)
    keptSize += size
    for (const oldest of kept.keys()) {
      if (keptSize <= MAX_KEPT_SIZE) break
      forget(oldest)
    }
    return read
  }

  function forget(key: string) {
    keptSize -= kept.get(key)?.size ?? 0
    kept.delete(key)
  }

  /**
   * What only takes rights back has a limit of its own. So whatever the agents of the account add, they can't keep their owner
   * from it.
   */
  function add(
    accountId: string,
    agentUid: string,
    { version, rows, createdAt }: PassportVersion,
    { isWider }: { isWider: boolean },
  ) {
    const limited = isWider ? accountId : `${accountId} takes rights back`
    assertMayStoreMore(db, limited, OWNER)
    const rowsJson = JSON.stringify(rows)
    insert.run(accountId, agentUid, version, rowsJson, createdAt)
    for (const counted of new Set([accountId, limited])) countRecord(db, counted, OWNER, rowsJson)
  }

  return { listText, newest, add }
}
