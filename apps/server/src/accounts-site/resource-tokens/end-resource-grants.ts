/** What becomes of people's consents when they sign out everywhere, get new credentials or delete their account. */
import type { Database } from '../../database/open-database.ts'
import { query } from '../../database/query.ts'
import { createFamilies } from './families.ts'

export function endResourceGrants(db: Database, accountId: string, now: number) {
  const families = createFamilies(db)
  for (const { family_id } of families.ofAccount(accountId)) families.revoke(family_id, now)
  deleteCodes(db, accountId)
}

export function deleteResourceGrants(db: Database, accountId: string) {
  const families = createFamilies(db)
  for (const { family_id } of families.ofAccount(accountId)) families.remove(family_id)
  deleteCodes(db, accountId)
}

/** A code that nobody has exchanged yet is a consent too. */
function deleteCodes(db: Database, accountId: string) {
  query(db, 'DELETE FROM oauth_resource_codes WHERE account_id = ?').run(accountId)
}
