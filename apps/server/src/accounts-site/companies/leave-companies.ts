/**
 * What becomes of companies when an account is deleted.
 *
 * A company with other members must keep an owner. So the caller that deletes an account checks `isLastOwner` first, in
 * the same transaction and before it writes anything.
 */
import { deleteCounts } from '../../accounts/rate-limits.ts'
import type { Database } from '../../database/open-database.ts'
import { query } from '../../database/query.ts'
import { AuthError } from '../../http/auth-error.ts'
import { createCompanyClaims } from './company-claims.ts'
import { createCompanyRecords } from './company-records.ts'

const LAST_OWNER = 'You are the last owner of a company with other members. Make one of them an owner first.'

interface InviteRow {
  id: string
  org_id: string
}

/** Whether other people belong to a company that nobody but this account owns. */
export function isLastOwner(db: Database, accountId: string): boolean {
  const { members } = createCompanyRecords(db)
  return createCompanyClaims(db)(accountId).some(({ id, role }) => {
    const others = members(id).filter((member) => member.accountId !== accountId)
    return role === 'owner' && others.length > 0 && others.every((other) => other.role !== 'owner')
  })
}

/** Refuses to delete an account on which a company depends. */
export function refuseLastOwner(db: Database, accountId: string) {
  if (isLastOwner(db, accountId)) throw new AuthError(LAST_OWNER, 409, 'last_owner')
}

/** Ends every membership of the account, and deletes each company that has no other member. */
export function endCompanyMemberships(db: Database, accountId: string, now: number) {
  const records = createCompanyRecords(db)
  const invitesOfCompany = query<InviteRow>(db, 'SELECT id, org_id FROM org_invites WHERE org_id = ?')
  const invitesSent = query<InviteRow>(db, 'SELECT id, org_id FROM org_invites WHERE invited_by = ?')
  const revokeAll = (invites: InviteRow[]) => {
    for (const { id, org_id } of invites) records.revokeInvite(org_id, id, accountId, now)
  }
  const event = { actor: accountId, target: accountId, at: now }

  for (const { id: orgId } of createCompanyClaims(db)(accountId)) {
    if (records.members(orgId).length === 1) {
      query(db, 'UPDATE orgs SET deleted_at = ? WHERE id = ?').run(now, orgId)
      revokeAll(invitesOfCompany.all(orgId))
      records.record({ orgId, action: 'deleted_with_account', ...event })
    }
    records.leave(orgId, accountId, now)
    records.record({ orgId, action: 'member_removed', ...event })
  }
  revokeAll(invitesSent.all(accountId))
  deleteCounts(db, `org:*:${accountId}`)
}
