import type { Database } from '../../database/open-database.ts'
import { query } from '../../database/query.ts'
import type { CompanyRole } from './company-records.ts'

/** What an application learns about a person's company. The generation rises with every change of the membership. */
export interface CompanyClaim {
  id: string
  role: CompanyRole
  generation: number
}

const ACTIVE_MEMBERSHIPS = `
  SELECT org_id AS id, role, generation FROM org_memberships JOIN orgs ON orgs.id = org_id
  WHERE account_id = ? AND state = 'active' AND deleted_at IS NULL ORDER BY org_id`

/** Returns a function that lists the companies of an account, in the order of their ids. */
export function createCompanyClaims(db: Database) {
  const findActive = query<CompanyClaim>(db, ACTIVE_MEMBERSHIPS)
  return (accountId: string): CompanyClaim[] => findActive.all(accountId).map((row) => ({ ...row }))
}
