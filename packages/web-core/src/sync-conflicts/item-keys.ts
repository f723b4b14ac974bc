/**
 * Remembering which keys an item has had.
 *
 * An item that is taken back from somebody gets a new key, and nothing may be sealed under the old one again. But a server
 * that helps this person can pass off an older record as the newest. It may have one with a revision as high as it needs:
 * an edit that it had refused, or one from another device, to which it doesn't show what has changed. Such a record opens.
 * Its key gives it away, since no item ever gets back a key that was replaced.
 */
import type { ItemRecord, LiveItemRecord } from '../records/index.ts'
import type { VaultSession } from '../vault/index.ts'
import { sealedItemKey } from '../vault/item-key-numbers.ts'

/**
 * The keys that a device has seen of an item, as `sealedItemKey` returns them: the newest, and after it those that were
 * replaced. The first text is empty once the person has accepted older data.
 */
export type SeenItemKeys = readonly string[]

/**
 * - `known`: the record has the newest key that the device has seen.
 * - `new`: the device hasn't seen this key before.
 * - `older`: the record has a key that was replaced, so it is older than what the device has seen.
 * - `doubtful`: somebody may have this key from whom the item was taken back. Either the person has accepted older data, or the
 *   device has seen another key with the same revision, as after a restored backup.
 */
export type ItemKeyState = 'known' | 'new' | 'older' | 'doubtful'

/** More than an item gets until its vault gets a new key. From then on the earlier keys don't matter. */
const MAX_REPLACED = 100

/**
 * Returns the state of a record's key, and which keys the device should remember from now on. `versions` are all records of
 * the item that the server shows: from them a device learns which keys were replaced while it was away. The session must
 * hold the newest key of the vault.
 */
export async function followItemKey(
  session: Pick<VaultSession, 'numberItemKeys'>,
  seen: SeenItemKeys,
  record: LiveItemRecord,
  versions: readonly ItemRecord[] = [],
): Promise<{ state: ItemKeyState; seen: SeenItemKeys }> {
  const isMissed = ({ revision }: ItemRecord) => revision > revisionOf(seen[0]) && revision < record.revision
  // Versions from before the person has accepted older data would give a reason to warn again.
  const missed = seen[0] === '' ? [] : versions.filter(isMissed)
  const shown = [...missed, record].map((version) => (version.deleted ? '' : sealedItemKey(version)))
  // Most items have a single version, or are as the device saw them last.
  if (shown.length === 1 && !seen.some(Boolean)) return { state: 'new', seen: shown }
  if (seen.length === 1 && seen[0] === shown.at(-1)) return { state: 'known', seen }

  const numbers = await session.numberItemKeys(record, [...seen, ...shown])
  const [newestNumber = 0, ...replacedNumbers] = numbers.splice(0, seen.length)
  let newest = { number: newestNumber, sealed: seen[0] }
  const replaced = new Map(replacedNumbers.map((number, index) => [number, seen[index + 1]!]))
  replaced.delete(0)

  let state: ItemKeyState = 'new'
  for (const [index, number] of numbers.entries()) {
    const sealed = shown[index]!
    const isLater = revisionOf(sealed) > revisionOf(newest.sealed)
    const isReplaced = replaced.has(number)
    const isOtherKey = newest.number > 0 && number !== newest.number
    // Number 0 has what only an older key of the vault opens.
    if (isOtherKey && (number === 0 || isReplaced)) state = 'older'
    else if (isOtherKey && !isLater) state = 'doubtful'
    else {
      state = isReplaced ? 'doubtful' : number === newest.number ? 'known' : 'new'
      if (isOtherKey) replaced.set(newest.number, newest.sealed!)
      if (isLater) newest = { number, sealed }
    }
  }
  return { state, seen: [newest.sealed ?? '', ...[...replaced.values()].slice(-MAX_REPLACED)] }
}

function revisionOf(sealed = ''): number {
  return Number.parseInt(sealed, 10) || 0
}
