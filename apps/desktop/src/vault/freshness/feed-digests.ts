/** What a change feed says of each record, in the form in which the watermark remembers it. */
import { createHash } from 'node:crypto'
import { canonicalJson } from '@orvane-tavra/agent-broker'
import type { SyncChange } from '@orvane-tavra/web-core/records'
import { giveWay } from '../../lib/give-way.ts'
import { isRevision } from '../../lib/plain-records.ts'
import { withTexts } from '../feed-bounds.ts'
import { isAltered, isWatermarkId, type SeenRecord, type SeenRecords } from './watermark-rows.ts'

const ENTITY_TYPES = ['userKeyBundle', 'vault', 'item']
const MAX_LEVELS = 32
/** The longest honest record, a key bundle with ten passkeys, has some 130. */
const MAX_PARTS = 1000

/** Each record's text and what was made of it. Most records are the same in the next feed, and aren't digested again. */
export type KnownRecords = ReadonlyMap<string, { text: string; entry: SeenRecord }>

/** Returns the newest revision of each record. Throws when the feed contradicts itself or holds records of somebody else. */
export async function digestFeed(ownerId: string, changes: readonly SyncChange[], known: KnownRecords = new Map()) {
  if (!isWatermarkId(ownerId)) throw new Error('no owner')
  const seen: SeenRecords = {}
  const digested = new Map<string, { text: string; entry: SeenRecord }>()

  for (const [change, text] of withTexts(changes)) {
    assertOwnRecord(change, ownerId)
    const { entityType, entityId, revision, record } = change
    const key = `${entityType}:${entityId}`
    const last = known.get(key)
    const entry = last?.text === text ? last.entry : { revision, hash: digestOf(record) }
    const earlier = seen[key]
    if (earlier && (revision < earlier.revision || isAltered(earlier, entry))) throw new Error('a feed that goes back')
    seen[key] = entry
    digested.set(key, { text, entry })
    await giveWay()
  }
  return { seen, digested }
}

function assertOwnRecord({ entityType, entityId, revision, record }: SyncChange, ownerId: string) {
  if (!ENTITY_TYPES.includes(entityType) || !isWatermarkId(entityId)) throw new Error('an unknown record')
  const recordId = entityType === 'userKeyBundle' ? ownerId : record.id
  if (recordId !== entityId || record.userId !== ownerId) throw new Error('another record')
  if (!isRevision(revision) || record.revision !== revision) throw new Error('another revision')
}

function digestOf(record: SyncChange['record']): string {
  // To sort a hundred thousand members would hold up the main process.
  if (partsIn(record) > MAX_PARTS) throw new Error('a record of too many parts')
  return createHash('sha256').update(canonicalJson(record)).digest('hex')
}

/** Counts a value and all values in it. */
function partsIn(value: unknown, levels = MAX_LEVELS): number {
  if (typeof value !== 'object' || value === null) return 1
  if (levels === 0) throw new Error('a record too deep')
  return Object.values(value).reduce((parts: number, inner) => parts + partsIn(inner, levels - 1), 1)
}
