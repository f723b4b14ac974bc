import { MAX_VAULT_REVISION, reduceSyncChanges, type SyncState } from '@orvane-tavra/web-core/api'
import type { KdfParameters, SyncChange } from '@orvane-tavra/web-core/records'
import { isRevision, isWithin } from '../../lib/plain-records.ts'
import { assertFits } from '../feed-bounds.ts'
import { refuseUnless } from '../refuse-unless.ts'

/** The highest parameters for which the main process derives a key. They come from the server. */
const MAX_KDF: KdfParameters = { memoryKiB: 256 * 1024, iterations: 10, parallelism: 16 }

/** Returns the newest records of a feed. Throws when they aren't the owner's, or too many for the main process. */
export function newestRecords(changes: readonly SyncChange[], ownerId: string): SyncState {
  assertFits(changes)
  let keyRevision = 0
  for (const { entityType, entityId, record } of changes) {
    refuseUnless(record?.userId === ownerId)
    if (entityType === 'userKeyBundle') {
      const { revision } = record
      refuseUnless(entityId === ownerId && isRevision(revision) && revision >= keyRevision)
      keyRevision = revision
    } else if (entityType === 'vault' || entityType === 'item') {
      refuseUnless(record.id === entityId)
    }
    // A vault of an invented revision would be passed over, and could hide the newest key. Items would be sealed under an
    // older one then, which somebody who was shut out has.
    refuseUnless(entityType !== 'vault' || record.revision <= MAX_VAULT_REVISION)
  }
  return reduceSyncChanges({}, changes)
}

export function isKdfWithinBounds(kdf: Partial<KdfParameters> | undefined): boolean {
  return (Object.keys(MAX_KDF) as (keyof KdfParameters)[]).every((name) => isWithin(kdf?.[name], MAX_KDF[name]))
}
