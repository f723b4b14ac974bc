/**
 * The desktop's durable guard against a server that serves older data.
 *
 * It remembers the highest revision and the digest of every record that it has ever seen of an account. A feed that goes
 * back, leaves a record out or changes one under its revision is refused, also after a restart. Any doubt stops the
 * watermark for good, and its file is never begun anew.
 */
import { createLedgerWriter, type Transact } from '@orvane-tavra/durable-rows'
import type { ItemRecord, SyncAnswer } from '@orvane-tavra/web-core/records'
import { isWithin } from '../../lib/plain-records.ts'
import { digestFeed, type KnownRecords } from './feed-digests.ts'
import { exchangeItemKeys, forgetItemKeys, type ItemKeys } from './item-key-rows.ts'
import { addRecord, isWithinBounds, moveOn, readWatermark, type WatermarkRow } from './watermark-rows.ts'

interface FreshnessOptions {
  transact: Transact
  maxPending?: number
  maxBytes?: number
}

/** The largest file that the rows store takes by default: some 7,800 records. */
const MAX_BYTES = 2 ** 20
const MAX_PENDING = 16

export type VaultFreshness = ReturnType<typeof createDesktopVaultFreshness>

export function createDesktopVaultFreshness({
  transact,
  maxPending = MAX_PENDING,
  maxBytes = MAX_BYTES,
}: FreshnessOptions) {
  if (typeof transact !== 'function' || !isWithin(maxPending, MAX_PENDING) || !isWithin(maxBytes, MAX_BYTES)) {
    throw new TypeError('Trusted freshness transaction required')
  }
  let known: KnownRecords | undefined
  const writer = createLedgerWriter({ transact, maxPending, read: readWatermark, write, failure: unavailable })

  const fits = (rows: WatermarkRow[]) => isWithinBounds(rows) && Buffer.byteLength(JSON.stringify(rows)) <= maxBytes

  function write(rows: WatermarkRow[]) {
    const kept = fits(rows) ? rows : forgetItemKeys(rows)
    if (kept !== rows && !fits(kept)) throw new Error('a full watermark')
    return kept
  }

  /**
   * Accepts the account's whole change feed, and completes once it is remembered. So are `itemKeys`, which also get what was
   * remembered before.
   */
  async function validateSnapshot(
    ownerId: string,
    feed: Pick<SyncAnswer, 'changes'>,
    itemKeys?: ItemKeys,
  ): Promise<true> {
    return accept(async () => {
      const { seen, digested } = await digestFeed(ownerId, feed.changes, known)
      known = digested
      return (rows) => {
        moveOn(rows, ownerId, seen)
        if (itemKeys) exchangeItemKeys(rows, ownerId, itemKeys)
      }
    })
  }

  /** Remembers a record that the server has just stored. */
  async function acknowledgeRecord(ownerId: string, record: ItemRecord): Promise<true> {
    return accept(async () => {
      const change = { seq: 0, entityType: 'item', entityId: record.id, revision: record.revision, record } as const
      const { seen } = await digestFeed(ownerId, [change])
      return (rows) => addRecord(rows, ownerId, seen)
    })
  }

  async function accept(prepare: () => Promise<(rows: WatermarkRow[]) => void>): Promise<true> {
    await writer.prepareChange(prepare).catch(() => {
      throw unavailable()
    })
    return true
  }

  return {
    validateSnapshot,
    acknowledgeRecord,
    get faulted() {
      return writer.faulted
    },
    get pending() {
      return writer.pending
    },
  }
}

/**
 * A watermark for as long as the app runs. One that has stopped, because of older data or a full disk for example, is
 * replaced when it is next asked. Older data stays refused, since the file remembers.
 */
export function createRenewableFreshness(options: FreshnessOptions) {
  let watermark = createDesktopVaultFreshness(options)

  function running(): VaultFreshness {
    if (watermark.faulted) watermark = createDesktopVaultFreshness(options)
    return watermark
  }

  return {
    validateSnapshot: (...feed: Parameters<VaultFreshness['validateSnapshot']>) => running().validateSnapshot(...feed),
    acknowledgeRecord: (ownerId: string, record: ItemRecord) => running().acknowledgeRecord(ownerId, record),
  }
}

function unavailable() {
  return new Error('Vault freshness unavailable.')
}
