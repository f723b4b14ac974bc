import type { Database } from '../../../database/open-database.ts'
import { sharedQuery } from '../../../database/query.ts'

/** Returns whether the account accepts only uses for which the agent has signed an intent. */
export function accountSignedOnly(db: Database, accountId: string): boolean {
  const row = sharedQuery<{ signed_only: number }>(
    db,
    'SELECT signed_only FROM tavra_use_intent_settings WHERE account_id = ?',
  ).get(accountId)
  return row?.signed_only === 1
}
