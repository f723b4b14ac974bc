/**
 * Changes of who belongs to a company, and as what.
 *
 * Admins may change everything but owners. A company always keeps its last owner.
 */
import type { AccountService } from '../../accounts/account-service.ts'
import { query } from '../../database/query.ts'
import { immediate } from '../../database/transaction.ts'
import { AuthorityError } from '../common/authority-error.ts'
import { type CompanyRecords, type CompanyRole, LEADERS, ROLES } from './company-records.ts'

/**
 * Has no condition on `state`, so the caller must first have found an active membership.
 */
const SET_ROLE = `
  UPDATE org_memberships SET role = ?, generation = generation + 1, updated_at = ? WHERE org_id = ? AND account_id = ?`

export function createMembers({ db, now }: AccountService, records: CompanyRecords) {
  const setRole = query(db, SET_ROLE)

  function change(org: string, actor: string, target: string, role: unknown) {
    return immediate(db, () => {
      const { role: actorRole } = records.memberAs(LEADERS, org, actor)
      // `ROLES` holds every role, so this only checks that the target belongs to the company.
      const member = records.memberAs(ROLES, org, target)
      // Covers both directions: taking the role from an owner and giving it to somebody. Either
      // needs an owner as actor.
      const concernsOwner = member.role === 'owner' || role === 'owner'
      if (!isRole(role) || (concernsOwner && actorRole !== 'owner')) throw new AuthorityError('forbidden')
      // Making somebody an owner can't leave the company without one, so the check is needed only
      // for the other roles.
      if (role !== 'owner') records.assertOwnerRemains(org, member)

      const at = now()
      setRole.run(role, at, org, target)
      records.record({ orgId: org, actor, action: 'role_changed', target, at })
      // The generation was read in this same transaction, so adding one gives what the update
      // stored. Setting the role that somebody already has raises it too.
      return { accountId: target, role, generation: member.generation + 1 }
    })
  }

  /** People in any role may remove themselves: that is how they leave. */
  function remove(org: string, actor: string, target: string) {
    return immediate(db, () => {
      const leaves = actor === target
      // Leaving is open to every role, while removing somebody else takes an owner or admin.
      const { role: actorRole } = records.memberAs(leaves ? ROLES : LEADERS, org, actor)
      const member = records.memberAs(ROLES, org, target)
      if (member.role === 'owner' && actorRole !== 'owner') throw new AuthorityError('forbidden')
      // Applies to leaving as well, so a last owner can't go even when nobody else belongs to the
      // company.
      records.assertOwnerRemains(org, member)

      const at = now()
      records.leave(org, target, at)
      records.record({ orgId: org, actor, action: leaves ? 'member_left' : 'member_removed', target, at })
      return { ok: true }
    })
  }

  return { change, remove }
}

/**
 * Takes a value of any type, since the role comes unchecked from the request body. `includes`
 * compares strictly, so only the exact strings pass.
 */
function isRole(value: unknown): value is CompanyRole {
  return ROLES.includes(value as CompanyRole)
}
