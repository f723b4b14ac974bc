import type { AccountSteps } from '../accounts/account-steps.ts'
import { deleteAccountRecords } from '../accounts/deletion/delete-account-records.ts'
import { endCompanyMemberships, refuseLastOwner } from '../accounts-site/companies/leave-companies.ts'
import { deleteDelegations, endDelegations } from '../accounts-site/delegation/end-delegations.ts'
import { isBeingDeleted } from '../accounts-site/deletion/pending-deletion.ts'
import { deleteOpenIdGrants } from '../accounts-site/openid/delete-openid-grants.ts'
import { deleteResourceGrants, endResourceGrants } from '../accounts-site/resource-tokens/end-resource-grants.ts'
import { deleteAgents } from '../agents/access/delete-access.ts'
import { rememberDeletedAccount } from '../data-deletion/deleted-accounts.ts'
import { deleteLogOfDeleted } from '../data-deletion/long-logs.ts'
import { vaultDataSteps } from '../data-deletion/vault-data-steps.ts'
import { deleteConnections } from '../hosted-mcp/delete-connections.ts'
import { deleteMemberships } from '../memberships/app-memberships.ts'
import { deleteTokenCounts } from '../token-issuer/daily-counts.ts'

/** What each room does when something happens to an account. */
export const accountSteps: AccountSteps = {
  isBeingDeleted,
  sessionEnd: [endDelegations],
  accessEnd: [endResourceGrants],
  beforeDeletion: [refuseLastOwner],
  deletion: [
    ...vaultDataSteps,
    deleteLogOfDeleted,
    deleteTokenCounts,
    deleteMemberships,
    rememberDeletedAccount,
    deleteConnections,
    deleteAgents,
    deleteDelegations,
    deleteOpenIdGrants,
    deleteResourceGrants,
    endCompanyMemberships,
    deleteAccountRecords,
  ],
}
