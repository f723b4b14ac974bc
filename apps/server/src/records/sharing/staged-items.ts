/**
 * Items with new keys, on their way into the database.
 *
 * A vault can have 150,000 items, and all of them change at once or none. Everything that can be done before that moment is
 * done in steps: the items are checked and written beside the real ones, into a table that only this connection sees and that
 * is gone after a crash. Two statements then put them in place.
 */
import type { ItemRecord } from '@orvane-tavra/web-core/records'
import type { Database } from '../../database/open-database.ts'
import { query, sharedQuery } from '../../database/query.ts'
import { immediate } from '../../database/transaction.ts'
import type { Steps } from '../../lib/steps.ts'

export interface StagedItems {
  /** Its rows are numbered from 0 in `position`, in the order of the items. */
  table: string
  count: number
  /** Of all records together. */
  bytes: number
}

/** They take a millisecond or two. */
const ITEMS_AT_ONCE = 100
const FIND_LIVE = 'SELECT 1 FROM vault_items WHERE vault_id = ? AND deleted = 0 AND id = ?'

let staged = 0

/** Calls `refuse` for an item that comes twice, or isn't live in the vault before and after. The caller drops the table. */
export function* stageItems(
  db: Database,
  vaultId: string,
  items: readonly ItemRecord[],
  refuse: () => never,
): Steps<StagedItems> {
  const table = `temp.staged_items_${staged++}`
  db.exec(`CREATE TABLE ${table} (position INTEGER PRIMARY KEY, id TEXT, revision INTEGER, record_json TEXT) STRICT`)
  const insert = query(db, `INSERT INTO ${table} VALUES (?, ?, ?, ?)`)
  const findLive = sharedQuery(db, FIND_LIVE)
  const ids = new Set<string>()
  let bytes = 0
  let isComplete = false

  function add(item: ItemRecord) {
    const { id, revision } = item
    if (item.vaultId !== vaultId || item.deleted || ids.has(id) || !findLive.get(vaultId, id)) refuse()
    const recordJson = JSON.stringify(item)
    insert.run(ids.size, id, revision, recordJson)
    ids.add(id)
    bytes += Buffer.byteLength(recordJson)
  }

  try {
    for (let start = 0; start < items.length; start += ITEMS_AT_ONCE) {
      // One transaction for each item would take twice as long.
      immediate(db, () => items.slice(start, start + ITEMS_AT_ONCE).forEach(add))
      yield
    }
    isComplete = true
    return { table, count: ids.size, bytes }
  } finally {
    if (!isComplete) dropStaged(db, { table })
  }
}

export function dropStaged(db: Database, { table }: Pick<StagedItems, 'table'>) {
  db.exec(`DROP TABLE ${table}`)
}
