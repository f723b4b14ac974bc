/**
 * The receipts of an account's agents, and the chain of the signed ones.
 *
 * Each link of the chain says in its signed part which place it has (1, 2, 3 …) and what the digest of the link before
 * it is. So it shows when a receipt before the last was taken out, changed or put in between, unless somebody who has the
 * signing key signs every later one again. The head isn't signed: whoever can write to the database can delete the newest
 * links and set it back, also without the key. Only a checkpoint from before shows either. The place is given out in the
 * transaction that writes the receipt. The server deletes links only with all of the account's vault data.
 */
import { randomBytes } from 'node:crypto'
import { type Attestation, isReceiptDigest } from '@orvane-tavra/agent-broker'
import { countRecord } from '../../../database/daily-growth.ts'
import type { Database } from '../../../database/open-database.ts'
import { query } from '../../../database/query.ts'
import { savepoint } from '../../../database/transaction.ts'
import { AccessDeniedError, RevisionConflictError } from '../../../lib/refusals.ts'
import { isIdTaken } from '../../access/available-id.ts'

/** A receipt as it is stored. What else it says depends on what it is about. */
export interface ReceiptRecord {
  kind: 'vaultExecutionReceipt'
  id: string
  grantId: string
  ownerUserId: string
  agentId: string
  runId: string
  status: 'succeeded' | 'failed' | 'denied'
  createdAt: string
  [more: string]: unknown
}

export interface ChainedReceipt extends ReceiptRecord {
  attestation: Attestation
}

/** What a receipt must commit to so that it is the next link. */
export interface ChainPlace {
  sequence: number
  /** Null for the first link. */
  previousDigest: string | null
}

export interface ChainRow {
  sequence: number
  receiptId: string
  digest: string
}

export interface ChainLink extends ChainRow {
  /** Null when the receipt isn't there any more, or is no JSON any more. */
  receipt: ReceiptRecord | null
}

export interface ChainHead {
  sequence: number
  digest: string
}

export interface LogHead {
  /** Names this chain. Null before its first link. */
  logId: string | null
  head: ChainHead | null
}

export interface ReceiptLog extends LogHead {
  chain: ChainLink[]
}

/** Part of a chain: the links after one place and up to another, and no more of them than `atMost`. */
export interface LinkRange {
  after: number
  upTo: number
  atMost: number
}

export type ReceiptStore = ReturnType<typeof createReceiptStore>

/** The receipts as the store has them. */
export interface AgentReceipts {
  saveAgentReceipt: ReceiptStore['save']
  saveChainedAgentReceipt: ReceiptStore['saveChained']
  getAgentReceiptText: ReceiptStore['getText']
  getUseReceipt: ReceiptStore['getOfUse']
  listAgentReceipts: ReceiptStore['list']
  readReceiptLogEnd: ReceiptStore['readLogEnd']
  listReceiptLinks: ReceiptStore['listLinks']
}

const DEFAULT_LIMIT = 100
const MAX_LIMIT = 500

const INSERT = `
  INSERT INTO vault_agent_receipts (id, owner_user_id, grant_id, run_id, status, record_json, created_at)
  VALUES (?, ?, ?, ?, ?, ?, ?)`

const SAVE_HEAD = `
  INSERT INTO vault_agent_receipt_heads (account_id, sequence, digest, log_id) VALUES (?, ?, ?, ?)
  ON CONFLICT (account_id) DO UPDATE SET sequence = excluded.sequence, digest = excluded.digest`

const FIND_CHAIN = `
  SELECT sequence, receipt_id, digest FROM vault_agent_receipt_chain
  WHERE account_id = ? AND sequence <= ? ORDER BY sequence`

const FIND_CHAINED = `
  SELECT chain.sequence, chain.receipt_id, chain.digest, receipt.record_json
  FROM vault_agent_receipt_chain AS chain
  LEFT JOIN vault_agent_receipts AS receipt
    ON receipt.id = chain.receipt_id AND receipt.owner_user_id = chain.account_id
  WHERE chain.account_id = ? AND chain.sequence > ? AND chain.sequence <= ? ORDER BY chain.sequence LIMIT ?`

/** The index of the table holds this very expression. */
const FIND_NEWEST_OF_AGENT = `
  SELECT record_json FROM vault_agent_receipts
  WHERE owner_user_id = ? AND iif(json_valid(record_json), json_extract(record_json, '$.agentId'), NULL) = ?
  ORDER BY created_at DESC, rowid DESC LIMIT ?`

// A damaged receipt of another use must not hide this one.
const FIND_OF_USE = `
  SELECT record_json FROM vault_agent_receipts
  WHERE owner_user_id = ? AND grant_id = ? AND run_id = ?
    AND iif(json_valid(record_json), json_extract(record_json, '$.useOrdinal'), NULL) = ?`

/** A use that was counted. No two uses of a grant have the same ordinal. */
export interface CountedUse {
  grantId: string
  runId: string
  useOrdinal: number
}

interface LinkRow {
  sequence: number
  receipt_id: string
  digest: string
}

export function createReceiptStore(db: Database) {
  const insert = query(db, INSERT)
  const find = query<{ record_json: string }>(
    db,
    'SELECT record_json FROM vault_agent_receipts WHERE id = ? AND owner_user_id = ?',
  )
  const newest = query<{ record_json: string }>(
    db,
    'SELECT record_json FROM vault_agent_receipts WHERE owner_user_id = ? ORDER BY created_at DESC, rowid DESC LIMIT ?',
  )
  const newestOfAgent = query<{ record_json: string }>(db, FIND_NEWEST_OF_AGENT)
  const findOfUse = query<{ record_json: string }>(db, FIND_OF_USE)
  const findHead = query<{ sequence: number; digest: string; log_id: string }>(
    db,
    'SELECT sequence, digest, log_id FROM vault_agent_receipt_heads WHERE account_id = ?',
  )
  const findLastPlace = query<{ sequence: number | null }>(
    db,
    'SELECT max(sequence) AS sequence FROM vault_agent_receipt_chain WHERE account_id = ?',
  )
  const saveHead = query(db, SAVE_HEAD)
  const addLink = query(
    db,
    'INSERT INTO vault_agent_receipt_chain (account_id, sequence, receipt_id, digest) VALUES (?, ?, ?, ?)',
  )
  const findChain = query<LinkRow>(db, FIND_CHAIN)
  const findChained = query<LinkRow & { record_json: string | null }>(db, FIND_CHAINED)

  /** Stores a receipt outside the chain. `storedBy` is who has caused it, by default the agent that it names. */
  function save<Saved extends ReceiptRecord>(ownerUserId: string, record: Saved, storedBy = record.agentId) {
    if (record.ownerUserId !== ownerUserId) throw new AccessDeniedError()
    if (isIdTaken(db, 'vault_agent_receipts', record.id, ownerUserId)) throw new RevisionConflictError(0)
    const { id, grantId, runId, status, createdAt } = record
    // Clients may write times in several ways. In this one, texts compare as the times do.
    const sortableTime = new Date(createdAt).toISOString()
    const recordJson = JSON.stringify(record)
    insert.run(id, ownerUserId, grantId, runId, status, recordJson, sortableTime)
    countRecord(db, ownerUserId, storedBy, recordJson)
    return { record }
  }

  /** Stores the receipt that `build` has signed for the next place. Only in the transaction of what it is about. */
  function saveChained<Saved extends ChainedReceipt>(ownerUserId: string, build: (place: ChainPlace) => Saved) {
    if (!db.isTransaction) throw new Error('RECEIPT_CHAIN_TRANSACTION_REQUIRED')
    const head = findHead.get(ownerUserId)
    const sequence = (head?.sequence ?? 0) + 1
    const previousDigest = head?.digest ?? null
    const record = build({ sequence, previousDigest })

    const { envelope, integrity } = record.attestation
    const { digest } = integrity
    const isNextLink = envelope.sequence === sequence && envelope.previousDigest === previousDigest
    if (!isNextLink || !isReceiptDigest(digest)) throw new Error('RECEIPT_CHAIN_LINK_MISMATCH')

    save(ownerUserId, record)
    addLink.run(ownerUserId, sequence, record.id, digest)
    saveHead.run(ownerUserId, sequence, digest, head?.log_id ?? randomBytes(16).toString('hex'))
    return { record, sequence, digest }
  }

  /** Returns the chain with its head as they are at one moment. */
  function readLog(ownerUserId: string): ReceiptLog {
    // Where no transaction is open, a savepoint begins one, and it takes no write lock.
    return savepoint(db, () => ({ ...readHead(ownerUserId), chain: listChained(ownerUserId) }))
  }

  /** Returns where the chain ends at one moment, for a reader who then takes it in parts. */
  function readLogEnd(ownerUserId: string): LogHead & { lastSequence: number } {
    return savepoint(db, () => ({
      ...readHead(ownerUserId),
      // The same as the head's, unless somebody changed the database file.
      lastSequence: findLastPlace.get(ownerUserId)?.sequence ?? 0,
    }))
  }

  function readHead(ownerUserId: string): LogHead {
    const head = findHead.get(ownerUserId)
    if (!head) return { logId: null, head: null }
    return { logId: head.log_id, head: { sequence: head.sequence, digest: head.digest } }
  }

  function listChain(ownerUserId: string, upTo = Number.MAX_SAFE_INTEGER): ChainRow[] {
    return findChain.all(ownerUserId, upTo).map(chainRow)
  }

  function listChained(ownerUserId: string, upTo = Number.MAX_SAFE_INTEGER): ChainLink[] {
    return listLinks(ownerUserId, { after: 0, upTo, atMost: -1 })
  }

  function listLinks(ownerUserId: string, { after, upTo, atMost }: LinkRange): ChainLink[] {
    return Array.from(findChained.iterate(ownerUserId, after, upTo, atMost), (row) => ({
      ...chainRow(row),
      receipt: readableReceipt(row.record_json),
    }))
  }

  /** Returns the JSON text of a receipt as it is stored, or null. */
  function getText(ownerUserId: string, receiptId: string): string | null {
    return find.get(receiptId, ownerUserId)?.record_json ?? null
  }

  /** Returns null while the use has no result. */
  function getOfUse(ownerUserId: string, { grantId, runId, useOrdinal }: CountedUse): ReceiptRecord | null {
    const row = findOfUse.get(ownerUserId, grantId, runId, useOrdinal)
    return row ? JSON.parse(row.record_json) : null
  }

  /** Returns the newest receipts, of all agents or of those with one name. */
  function list(ownerUserId: string, limit?: unknown, agentId?: string): ReceiptRecord[] {
    const atMost = receiptLimit(limit)
    const rows =
      agentId === undefined ? newest.all(ownerUserId, atMost) : newestOfAgent.all(ownerUserId, agentId, atMost)
    return rows.map(({ record_json }) => JSON.parse(record_json))
  }

  return { save, saveChained, getText, getOfUse, readLog, readLogEnd, listChain, listChained, listLinks, list }
}

/** Returns how many receipts a list may have at most. */
export function receiptLimit(limit: unknown): number {
  const wanted = Math.trunc(Number(limit) || DEFAULT_LIMIT)
  return Math.min(Math.max(wanted, 1), MAX_LIMIT)
}

function chainRow({ sequence, receipt_id, digest }: LinkRow): ChainRow {
  return { sequence, receiptId: receipt_id, digest }
}

function readableReceipt(json: string | null): ReceiptRecord | null {
  try {
    return json && JSON.parse(json)
  } catch {
    return null
  }
}
