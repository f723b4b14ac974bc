import { reduceSyncChanges, type SyncState } from '@orvane-tavra/web-core/api'
import type { KdfParameters, SyncChange } from '@orvane-tavra/web-core/records'
import { refuseUnless } from '../items/refuse-unless.ts'
import { isRevision } from '../plain-records.ts'

const MAX_CHANGES = 10_000
const MAX_RECORD_BYTES = 2 ** 20
const MAX_FEED_BYTES = 2 ** 24

/** The highest parameters for which the main process derives a key. They come from the server. */
const MAX_KDF: KdfParameters = { memoryKiB: 256 * 1024, iterations: 10, parallelism: 16 }

/** Returns the newest records of a feed. Throws when they aren't the owner's, or too many for the main process. */
export function newestRecords(changes: readonly SyncChange[], ownerId: string): SyncState {
  refuseUnless(Array.isArray(changes) && changes.length <= MAX_CHANGES)
  let feedBytes = 0
  let keyRevision = 0
  for (const { entityType, entityId, record } of changes) {
    refuseUnless(record.userId === ownerId)
    const bytes = Buffer.byteLength(JSON.stringify(record))
    feedBytes += bytes
    refuseUnless(bytes <= MAX_RECORD_BYTES && feedBytes <= MAX_FEED_BYTES)

    if (entityType === 'userKeyBundle') {
      const { revision } = record
      refuseUnless(entityId === ownerId && isRevision(revision) && revision >= keyRevision)
      keyRevision = revision
    } else if (entityType === 'vault' || entityType === 'item') {
      refuseUnless(record.id === entityId)
    }
  }
  return reduceSyncChanges({}, changes)
}

export function isKdfWithinBounds(kdf: Partial<KdfParameters> | undefined): boolean {
  const isWithin = (value: unknown, max: number) =>
    Number.isInteger(value) && Number(value) >= 1 && Number(value) <= max
  return (Object.keys(MAX_KDF) as (keyof KdfParameters)[]).every((name) => isWithin(kdf?.[name], MAX_KDF[name]))
}
