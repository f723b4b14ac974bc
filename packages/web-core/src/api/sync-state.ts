import { isObject } from '../is-object.ts'
import type { ItemRecord, KeyBundle, SyncChange, VaultRecord } from '../records/index.ts'
import { assertFromServer } from './from-server.ts'

/**
 * A vault gets a new revision with each new key, so no honest server names a higher one. An invented revision could
 * leave no room for the next ones.
 */
export const MAX_VAULT_REVISION = 2 ** 20

/** As the server accepts them. Scripts write ids into files, where one with a second line could hold a command. */
const ID = /^[\w.:-]{1,128}$/

/** The newest record of everything that an account's change feed has named. Deleted items stay, as tombstones. */
export interface SyncState {
  keyBundle: KeyBundle | null
  vaults: Map<string, VaultRecord>
  items: Map<string, ItemRecord>
}

/**
 * Folds changes into a new state. A later change always replaces an earlier one of the same record: the feed is in
 * order, so neither sequence numbers nor revisions are compared. A change that names another id than its record is
 * ignored, since the record would take the place of the one with that id. So is one whose id isn't an id.
 */
export function reduceSyncChanges(state: Partial<SyncState>, changes: readonly SyncChange[]): SyncState {
  assertFromServer(Array.isArray(changes) && changes.every((change) => isObject(change?.record)))
  const next: SyncState = {
    keyBundle: state.keyBundle ?? null,
    vaults: new Map(state.vaults),
    items: new Map(state.items),
  }
  for (const change of changes) {
    if (change.entityType === 'userKeyBundle') next.keyBundle = change.record
    else if (change.entityId !== change.record.id || !isId(change.entityId)) continue
    else if (change.entityType === 'vault') {
      if (change.record.revision <= MAX_VAULT_REVISION) next.vaults.set(change.entityId, change.record)
    } else if (change.entityType === 'item') next.items.set(change.entityId, change.record)
  }
  return next
}

const isId = (value: unknown) => typeof value === 'string' && ID.test(value)
