import type { ItemRecord } from '@orvane-tavra/web-core/records'
import type { Database } from '../../database/open-database.ts'
import { sharedQuery } from '../../database/query.ts'
import { stageRows } from '../../database/staged-rows.ts'
import type { Steps } from '../../lib/steps.ts'

export interface StagedItems {
  /** Its rows are numbered from 0 in `position`, in the order of the items. */
  table: string
  count: number
  /** Of all records together. */
  bytes: number
}

const COLUMNS = ['id TEXT', 'revision INTEGER', 'deleted INTEGER', 'record_json TEXT']
const FIND = 'SELECT 1 FROM vault_items WHERE vault_id = ? AND deleted = ? AND id = ?'

/**
 * Makes the next revisions of many items ready. Calls `refuse` for an item that comes twice, or isn't in the vault before and
 * after, either live or deleted. The caller drops the table.
 */
export function* stageItems(
  db: Database,
  vaultId: string,
  items: readonly ItemRecord[],
  refuse: () => never,
): Steps<StagedItems> {
  const find = sharedQuery(db, FIND)
  const ids = new Set<string>()
  let bytes = 0
  const table = yield* stageRows(db, COLUMNS, items, (item, insert) => {
    const { id, revision } = item
    const deleted = Number(item.deleted === true)
    if (item.vaultId !== vaultId || ids.has(id) || !find.get(vaultId, deleted, id)) refuse()
    const recordJson = JSON.stringify(item)
    insert.run(ids.size, id, revision, deleted, recordJson)
    ids.add(id)
    bytes += Buffer.byteLength(recordJson)
  })
  return { table, count: ids.size, bytes }
}
