import type { ItemRecord, KeyBundle, VaultRecord } from './vault.ts'

interface ChangeOf<Type extends string, Entity> {
  seq: number
  entityType: Type
  entityId: string
  revision: number
  record: Entity
}

/** One accepted write of an account, in the order of `seq`. */
export type SyncChange =
  ChangeOf<'userKeyBundle', KeyBundle> | ChangeOf<'vault', VaultRecord> | ChangeOf<'item', ItemRecord>

export interface SyncAnswer {
  cursor: number
  changes: SyncChange[]
}

/** What every write of a key bundle, vault or item answers. */
export interface WriteResult<Entity> {
  record: Entity
  syncSeq: number
}
