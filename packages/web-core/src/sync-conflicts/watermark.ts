/**
 * The rollback watermark: the highest revision of every record that this device has seen.
 *
 * A server that serves an older revision, or leaves out a record that it has served before, shows stale data. The
 * watermark only moves forward, so stale data is reported until the server serves the seen revision or a newer one.
 */

import type { ItemRotationPlan, SyncChange, VaultRotationPlan } from '../records/index.ts'
import { INTERNAL_SHARING_IDENTITY_TYPE } from '../sharing/ids.ts'
import { findRecipientPins } from '../sharing/recipient-pins.ts'
import type { DecryptedItem } from '../vault/index.ts'
import { isVaultOfKind, VaultKind } from '../vault/vault-ids.ts'

/**
 * A revision for each `watermarkKey`, and what else a client remembers, such as the entries of `sharingRevisions`. It
 * holds only ids and numbers, so it may be stored unencrypted.
 */
export type Revisions = Readonly<Record<string, number>>

export type FreshnessViolation =
  { kind: 'rollback'; key: string; seen: number; served: number } | { kind: 'missing'; key: string; seen: number }

/** What the watermark needs of the browser's local storage. */
export interface TextStorage {
  getItem(key: string): string | null
  setItem(key: string, value: string): void
}

/** The colon keeps every key apart from the names that all objects inherit. */
export function watermarkKey(entityType: SyncChange['entityType'], entityId: string): string {
  return `${entityType}:${entityId}`
}

/**
 * Returns the highest revision of each record in the change feed. Both the change and its record name a revision, and
 * the higher one counts: a server that always named 1 in the change could otherwise serve revision 1 again later.
 *
 * A revision that is no safe integer doesn't count. Infinity, for example, would turn into null in the storage, and
 * after that any revision would pass.
 */
export function latestRevisions(changes: readonly SyncChange[]): Revisions {
  const latest: Record<string, number> = {}
  for (const { entityType, entityId, revision, record } of changes) {
    const key = watermarkKey(entityType, entityId)
    for (const named of [revision, record?.revision]) {
      if (Number.isSafeInteger(Number(named))) latest[key] = Math.max(latest[key] ?? 0, named)
    }
  }
  return latest
}

/** The body of a request that writes to the vault or to what is shared. */
export interface VaultWrite {
  record?: { kind: string }
  plan?: Partial<VaultRotationPlan & ItemRotationPlan>
}

/** Returns the revisions that a write adds to the change feed. Shares and memberships aren't part of the feed. */
export function writtenRevisions({ record, plan }: VaultWrite): Revisions {
  const written: Record<string, number> = {}
  for (const entity of [record as SyncChange['record'], plan?.vault, plan?.item, plan?.items].flat()) {
    if (entity?.kind === 'userKeyBundle') written[watermarkKey(entity.kind, entity.userId)] = entity.revision
    if (entity?.kind === 'vault' || entity?.kind === 'item') {
      written[watermarkKey(entity.kind, entity.id)] = entity.revision
    }
  }
  return written
}

/** The entry of the watermark that counts the people whose sharing key the person has confirmed. */
export const CONFIRMED_KEYS = 'recipientPins'

/**
 * Returns entries of the watermark for what the system vault holds: the person's sharing identity, and how many sharing
 * keys of other people they have confirmed. A server can pass the items that hold these off as deleted by another
 * device, and their revisions look right then. An honest device never takes any of it away: it only writes the items
 * anew, or merges them. Returns `seen` for confirmed keys that can't be read.
 */
export function sharingRevisions(items: readonly DecryptedItem[], seen: Revisions): Revisions {
  const held: Record<string, number> = {}
  for (const { record, payload } of items) {
    const isIdentity = payload.type === INTERNAL_SHARING_IDENTITY_TYPE
    if (isIdentity && isVaultOfKind(record.vaultId, VaultKind.system)) held[`sharingIdentity:${payload.keyId}`] = 1
  }
  const confirmedKeys = countConfirmedKeys(items) ?? seen[CONFIRMED_KEYS]
  return confirmedKeys ? { ...held, [CONFIRMED_KEYS]: confirmedKeys } : held
}

function countConfirmedKeys(items: readonly DecryptedItem[]): number | null {
  try {
    return Object.keys(findRecipientPins(items).payload.pins).length
  } catch {
    return null // another client has stored malformed ones
  }
}

/** Compares the revisions of the whole change feed with those that the device has seen. Returns the next watermark. */
export function checkFreshness(
  watermark: Revisions = {},
  latest: Revisions = {},
): { watermark: Revisions; violations: FreshnessViolation[] } {
  const violations: FreshnessViolation[] = []
  for (const key of Object.keys(latest)) {
    const served = latest[key]!
    const seen = watermark[key]
    if (seen !== undefined && served < seen) violations.push({ kind: 'rollback', key, seen, served })
  }
  for (const key of Object.keys(watermark)) {
    if (!Object.hasOwn(latest, key)) violations.push({ kind: 'missing', key, seen: watermark[key]! })
  }
  // Usually nothing is stale, and then `latest` is returned without a copy: copying ten thousand revisions takes long.
  if (violations.length === 0) return { watermark: latest, violations }
  const seenLater = Object.fromEntries(violations.map(({ key, seen }) => [key, seen]))
  return { watermark: { ...latest, ...seenLater }, violations }
}

/** The name under which a person's watermark lies in the storage. */
export const watermarkStorageKey = (userId: string) => `orvane-tavra:watermark:${userId}`

/** Keeps a person's watermark on the device. Without a storage that works, every session starts with an empty one. */
export function createWatermarkStore(storage: TextStorage | null | undefined, userId: string) {
  const key = watermarkStorageKey(userId)
  return {
    load(): Revisions {
      try {
        const stored = JSON.parse(storage?.getItem(key) ?? '')
        return stored !== null && typeof stored === 'object' && !Array.isArray(stored) ? stored : {}
      } catch {
        return {}
      }
    },
    save(watermark: Revisions): void {
      try {
        storage?.setItem(key, JSON.stringify(watermark))
      } catch {
        // A browser may refuse to store anything, for example in a private window.
      }
    },
  }
}
