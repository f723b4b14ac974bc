/** What a change feed says of each record, in the form in which the watermark remembers it. */
import { createHash } from 'node:crypto'
import { canonicalJson } from '@orvane-tavra/agent-broker'
import type { SyncChange } from '@orvane-tavra/web-core/records'
import { boundedTexts } from '../feed-bounds.ts'
import { giveWay } from '../give-way.ts'
import { isRevision } from '../plain-records.ts'
import { isAltered, isWatermarkId, type SeenRecord, type SeenRecords } from './watermark-rows.ts'

const ENTITY_TYPES = ['userKeyBundle', 'vault', 'item']
const MAX_LEVELS = 32

/** Each record's text and what was made of it. Most records are the same in the next feed, and aren't digested again. */
export type KnownRecords = ReadonlyMap<string, { text: string; entry: SeenRecord }>

/** Returns the newest revision of each record. Throws when the feed contradicts itself or holds records of somebody else. */
export async function digestFeed(ownerId: string, changes: readonly SyncChange[], known: KnownRecords = new Map()) {
  if (!isWatermarkId(ownerId)) throw new Error('no owner')
  const textOf = boundedTexts(changes)
  const seen: SeenRecords = {}
  const digested = new Map<string, { text: string; entry: SeenRecord }>()

  for (const change of changes) {
    assertOwnRecord(change, ownerId)
    const { entityType, entityId, revision, record } = change
    const text = textOf(record)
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
  if (isDeeperThan(MAX_LEVELS, record)) throw new Error('a record too deep')
  return createHash('sha256').update(canonicalJson(record)).digest('hex')
}

function isDeeperThan(levels: number, value: unknown): boolean {
  if (typeof value !== 'object' || value === null) return false
  return levels === 0 || Object.values(value).some((inner) => isDeeperThan(levels - 1, inner))
}
