import { reduceSyncChanges, type SyncState } from '@orvane-tavra/web-core/api'
import type { KdfParameters, SyncChange } from '@orvane-tavra/web-core/records'
import { boundedTexts } from '../feed-bounds.ts'
import { isRevision, isWithin } from '../plain-records.ts'

/** The highest parameters for which the main process derives a key. They come from the server. */
const MAX_KDF: KdfParameters = { memoryKiB: 256 * 1024, iterations: 10, parallelism: 16 }

/** Returns the newest records of a feed. Throws when they aren't the owner's, or too many for the main process. */
export function newestRecords(changes: readonly SyncChange[], ownerId: string): SyncState {
  const assertFits = boundedTexts(changes)
  let keyRevision = 0
  for (const { entityType, entityId, record } of changes) {
    if (record?.userId !== ownerId) throw new Error('a record of somebody else')
    assertFits(record)
    if (entityType === 'userKeyBundle') {
      const { revision } = record
      if (entityId !== ownerId || !isRevision(revision) || revision < keyRevision) throw new Error('older keys')
      keyRevision = revision
    } else if ((entityType === 'vault' || entityType === 'item') && record.id !== entityId) {
      throw new Error('a record under another id')
    }
  }
  return reduceSyncChanges({}, changes)
}

export function isKdfWithinBounds(kdf: Partial<KdfParameters> | undefined): boolean {
  return (Object.keys(MAX_KDF) as (keyof KdfParameters)[]).every((name) => isWithin(kdf?.[name], MAX_KDF[name]))
}
