/**
 * What the rooms of the server do when something happens to an account.
 *
 * The steps of a list run in its order, inside the event's own transaction: all of it happens or none.
 */
import { endCompanyMemberships } from '../accounts-site/companies/account-steps.ts'
import { deleteDelegations, endDelegations } from '../accounts-site/delegation/account-steps.ts'
import { deleteOpenIdGrants } from '../accounts-site/openid/account-steps.ts'
import { deleteResourceGrants, endResourceGrants } from '../accounts-site/resource-tokens/account-steps.ts'
import type { Database } from '../database/open.ts'
import { deleteStoredAccount } from '../store/account-deletion.ts'
import { deleteAccountRecords } from './deletion/account-records.ts'

export type AccountStep = (db: Database, accountId: string, now: number) => void

/** One or more sessions of the account have ended. A step ends what hung on a session that is no longer live. */
export const sessionEndSteps: readonly AccountStep[] = [endDelegations]

/** The person has signed out everywhere, or has new credentials. A step ends what they had let in beside sessions. */
export const accessEndSteps: readonly AccountStep[] = [endResourceGrants]

/**
 * The account is deleted. A step deletes every row that names it, but for the record that companies keep of who belonged
 * to them; the account itself goes last.
 */
export const accountDeletionSteps: readonly AccountStep[] = [
  deleteStoredAccount,
  deleteDelegations,
  deleteOpenIdGrants,
  deleteResourceGrants,
  endCompanyMemberships,
  deleteAccountRecords,
]

export function runSteps(steps: readonly AccountStep[], db: Database, accountId: string, now: number) {
  for (const step of steps) step(db, accountId, now)
}
