import { hasTable } from '../../../database/has-table.ts'
import type { Database } from '../../../database/open-database.ts'
import { query } from '../../../database/query.ts'
import { type ReceiptSigner, verifyAttestation } from './receipt-signer.ts'

const NEWEST_CHAINED = `
  SELECT record_json FROM vault_agent_receipt_chain AS chain JOIN vault_agent_receipts ON id = receipt_id
  ORDER BY chain.rowid DESC LIMIT 20`

/**
 * Whether the logs in a database go on under this key. A receipt under another one would make the log of its account unsound
 * for good. The database may come from an earlier release.
 */
export function signsKnownReceipts(db: Database, { publicKeyInfo }: ReceiptSigner): boolean {
  if (!hasTable(db, 'vault_agent_receipt_chain')) return true
  const newest = query<{ record_json: string }>(db, NEWEST_CHAINED).all()
  // One is enough, since others may be damaged.
  return newest.length === 0 || newest.some(({ record_json }) => isSignedBy(publicKeyInfo.publicKey, record_json))
}

function isSignedBy(publicKey: string, recordJson: string): boolean {
  try {
    return verifyAttestation(JSON.parse(recordJson).attestation, publicKey)
  } catch {
    return false
  }
}
