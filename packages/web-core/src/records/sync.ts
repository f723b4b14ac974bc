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

/** What the server answers to a write of a key bundle, vault or item. */
export interface WriteResult<Entity> {
  record: Entity
  syncSeq: number
}
