/** Receipts as agents get them: each agent its own, and nothing by which it could count what the others do. */
import type { Database } from '../../../database/open-database.ts'
import { sharedQuery } from '../../../database/query.ts'
import type { Steps } from '../../../lib/steps.ts'
import { type ReceiptRecord, receiptLimit } from './receipt-store.ts'

/** How many receipts are read at once. That takes a millisecond or two. */
const PART = 200

/** The index of the table holds this very expression. */
const FIND_NEXT = `
  SELECT rowid, created_at, grant_id, record_json FROM vault_agent_receipts
  WHERE owner_user_id = ? AND iif(json_valid(record_json), json_extract(record_json, '$.agentId'), NULL) = ?
    AND (created_at, rowid) < (?, ?)
  ORDER BY created_at DESC, rowid DESC LIMIT ${PART}`

interface ReceiptRow {
  rowid: number
  created_at: string
  grant_id: string
  record_json: string
}

interface AskedReceipts {
  agentId: string
  limit?: unknown
  /** Whether a grant of the agent's name is its own. The limit is for receipts of these. */
  ownsGrant: (grantId: string) => boolean
}

/**
 * Returns the receipt without its place in the account's chain, which counts the uses of all agents, and without the
 * signature, by which an agent could find out whether it has guessed the place.
 */
export function receiptForAgent(receipt: ReceiptRecord): ReceiptRecord {
  const { sequence, previousDigest, attestation, ...seen } = receipt
  return seen
}

/** Returns the agent's newest receipts. */
export function* readOwnReceipts(
  db: Database,
  ownerUserId: string,
  { agentId, limit, ownsGrant }: AskedReceipts,
): Steps<ReceiptRecord[]> {
  const findNext = sharedQuery<ReceiptRow>(db, FIND_NEXT)
  const receipts: ReceiptRecord[] = []
  const most = receiptLimit(limit)
  // Every time comes before this text.
  let last: Pick<ReceiptRow, 'created_at' | 'rowid'> | undefined = { created_at: 'now', rowid: 0 }
  while (receipts.length < most && last) {
    const rows = findNext.all(ownerUserId, agentId, last.created_at, last.rowid)
    const own = rows.filter(({ grant_id }) => ownsGrant(grant_id)).slice(0, most - receipts.length)
    receipts.push(...own.map(({ record_json }) => receiptForAgent(JSON.parse(record_json))))
    last = rows[PART - 1]
    yield
  }
  return receipts
}
