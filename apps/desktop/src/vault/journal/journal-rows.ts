/**
 * The rows of the write journal: for each account at most one write, as it is sent to the server.
 *
 * A row holds ciphertext only. What is checked here is its form; whether the ciphertext opens is for the vault to say.
 */
import type { Envelope, ItemRecord } from '@orvane-tavra/web-core/records'
import { isRevision, isVaultId, plainRecord } from '../../lib/plain-records.ts'

export interface JournalRow {
  ownerId: string
  record: ItemRecord
  /** The revision that the write replaces, or null for a new item. */
  expectedRevision: number | null
  attemptId: string
}

const UUID = /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/
const ROW = ['ownerId', 'record', 'expectedRevision', 'attemptId']
const TOMBSTONE = ['kind', 'id', 'vaultId', 'userId', 'revision', 'deleted']
const LIVE_ITEM = [...TOMBSTONE, 'encryptedItemKey', 'encryptedPayload']
const ENVELOPE = ['version', 'algorithm', 'nonce', 'ciphertext']

const NONCE_BYTES = [12, 12] as const
const ITEM_KEY_BYTES = [48, 48] as const
const PAYLOAD_BYTES = [16, 196_608] as const

/** Returns a row built afresh, or null when it breaks a rule. */
export function journalRow(value: unknown): JournalRow | null {
  const row = plainRecord(value, { required: ROW })
  const record = row && itemRecord(row.record, row.ownerId)
  if (!record || !isAttemptId(row.attemptId)) return null
  const { expectedRevision, attemptId } = row
  const isCreation = expectedRevision === null && record.revision === 1 && !record.deleted
  const isNext = isRevision(expectedRevision) && record.revision === expectedRevision + 1
  if (!isCreation && !isNext) return null
  return { ownerId: record.userId, record, expectedRevision: isNext ? expectedRevision : null, attemptId }
}

export function isAttemptId(value: unknown): value is string {
  return typeof value === 'string' && UUID.test(value)
}

/** Returns the owner's item record built afresh, with its fields in one order, or null when it breaks a rule. */
export function itemRecord(value: unknown, ownerId: unknown): ItemRecord | null {
  const record = plainRecord(value, { required: TOMBSTONE, optional: LIVE_ITEM })
  if (record?.kind !== 'item' || record.userId !== ownerId) return null
  const { id, vaultId, userId, revision, deleted } = record
  if (!isVaultId(id) || !isVaultId(vaultId) || !isVaultId(userId) || !isRevision(revision)) return null

  const identity = { kind: 'item', id, vaultId, userId, revision } as const
  if (deleted === true) return Object.keys(record).length === TOMBSTONE.length ? { ...identity, deleted } : null
  const encryptedItemKey = envelope(record.encryptedItemKey, ITEM_KEY_BYTES)
  const encryptedPayload = envelope(record.encryptedPayload, PAYLOAD_BYTES)
  if (deleted !== false || !encryptedItemKey || !encryptedPayload) return null
  return { ...identity, deleted, encryptedItemKey, encryptedPayload }
}

function envelope(value: unknown, ciphertextBytes: readonly [number, number]): Envelope | null {
  const fields = plainRecord(value, { required: ENVELOPE })
  if (fields?.version !== 1 || fields.algorithm !== 1) return null
  const { nonce, ciphertext } = fields
  if (!isBase64(nonce, NONCE_BYTES) || !isBase64(ciphertext, ciphertextBytes)) return null
  return { version: 1, algorithm: 1, nonce, ciphertext }
}

/** Whether a text is the one way to write some bytes in Base64. */
function isBase64(value: unknown, [min, max]: readonly [number, number]): value is string {
  if (typeof value !== 'string' || value.length > Math.ceil(max / 3) * 4) return false
  const bytes = Buffer.from(value, 'base64')
  return bytes.length >= min && bytes.length <= max && bytes.toString('base64') === value
}
