import type { Database } from '../database/open-database.ts'
import { query } from '../database/query.ts'
import { OperationConflictError } from '../lib/refusals.ts'
import { sha256Hex } from '../lib/tokens.ts'

/** Twice as long as an intent is valid, so that no valid intent is ever forgotten. */
const REMEMBERED_MS = 120_000

/** Remembers which deletion each signed intent was used for. One intent never serves two deletions. */
export function createDeletionIntentUses(db: Database) {
  const forgetOld = query(db, 'DELETE FROM deletion_intent_uses WHERE used_at < ?')
  const find = query<{ operation_id: string }>(db, 'SELECT operation_id FROM deletion_intent_uses WHERE jti_hash = ?')
  const insert = query(db, 'INSERT INTO deletion_intent_uses (jti_hash, operation_id, used_at) VALUES (?, ?, ?)')

  /** Records the use of the intent with the id `jti`. Using it again for the same deletion is a retry and passes. */
  function use(jti: string, operationId: string, now: number) {
    const jtiHash = sha256Hex(jti)
    forgetOld.run(now - REMEMBERED_MS)
    const earlier = find.get(jtiHash)
    if (!earlier) insert.run(jtiHash, operationId, now)
    else if (earlier.operation_id !== operationId) throw new OperationConflictError()
  }

  return { use }
}
