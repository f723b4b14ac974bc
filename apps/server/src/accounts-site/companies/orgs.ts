import type { AccountService } from '../../accounts/account-service.ts'
import { createCompanies } from './companies.ts'
import { createCompanyRecords } from './company-records.ts'
import { createInvitations } from './invitations.ts'
import { createMembers } from './members.ts'

export type Orgs = ReturnType<typeof createOrgs>

/**
 * Companies: people who belong together, each as owner, admin or member.
 *
 * Somebody who doesn't belong to a company can't tell it from one that doesn't exist.
 */
export function createOrgs(accounts: AccountService) {
  const records = createCompanyRecords(accounts.db)
  const invitations = createInvitations(accounts, records)
  accounts.registerHourlySweep(invitations.purgeEndedInvites)
  return { ...createCompanies(accounts, records), ...createMembers(accounts, records), ...invitations }
}
