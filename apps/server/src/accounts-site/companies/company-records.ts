/**
 * Who belongs to a company, and the record of what happened in it.
 *
 * The row of somebody who leaves stays. Every change of a membership raises its generation, which shows applications
 * that it has changed. A deleted company has no active member left, so nobody can tell it from one that never existed.
 */
import { randomUUID } from 'node:crypto'
import type { Database } from '../../database/open-database.ts'
import { query } from '../../database/query.ts'
import { AuthorityError } from '../common/authority-error.ts'

export const ROLES = ['owner', 'admin', 'member'] as const
/** The roles that may see and change who belongs to the company. */
export const LEADERS: readonly CompanyRole[] = ['owner', 'admin']

export type CompanyRole = (typeof ROLES)[number]

export interface Member {
  accountId: string
  role: CompanyRole
  generation: number
  joinedAt: number
}

interface CompanyEvent {
  orgId: string
  actor: string
  action:
    | 'created'
    | 'renamed'
    | 'deleted'
    | 'role_changed'
    | 'member_left'
    | 'member_removed'
    | 'invite_created'
    | 'invite_revoked'
    | 'invite_accepted'
    | 'deleted_with_account'
  /** The account or the invitation that the event is about. */
  target?: string
  at: number
}

/** How many companies a person may belong to. */
const MAX_ORGS = 50

const ACTIVE_MEMBERS = `
  SELECT account_id AS accountId, role, generation, joined_at AS joinedAt FROM org_memberships
  WHERE org_id = ? AND state = 'active'`

/** Somebody who joins again keeps the time when they first joined. */
const JOIN = `
  INSERT INTO org_memberships (org_id, account_id, role, state, generation, joined_at, updated_at)
  VALUES (?1, ?2, ?3, 'active', 1, ?4, ?4)
  ON CONFLICT (org_id, account_id) DO UPDATE SET
    role = excluded.role, state = 'active', generation = generation + 1, updated_at = excluded.updated_at
  RETURNING generation`

const END_MEMBERSHIP = `
  UPDATE org_memberships SET state = 'removed', generation = generation + 1, updated_at = ?
  WHERE org_id = ? AND account_id = ? AND state = 'active'`

export type CompanyRecords = ReturnType<typeof createCompanyRecords>

/** A caller that writes must have a transaction open. */
export function createCompanyRecords(db: Database) {
  const findMember = query<Member>(db, `${ACTIVE_MEMBERS} AND account_id = ?`)
  const findMembers = query<Member>(db, `${ACTIVE_MEMBERS} ORDER BY joined_at, account_id`)
  const countMemberships = query<{ count: number }>(
    db,
    "SELECT count(*) AS count FROM org_memberships WHERE account_id = ? AND state = 'active'",
  )
  const saveMembership = query<{ generation: number }>(db, JOIN)
  const endMembership = query(db, END_MEMBERSHIP)
  const revoke = query(
    db,
    'UPDATE org_invites SET revoked_at = ? WHERE id = ? AND org_id = ? AND accepted_at IS NULL AND revoked_at IS NULL',
  )
  const saveEvent = query(
    db,
    'INSERT INTO org_events (id, org_id, actor_account_id, action, target, at) VALUES (?, ?, ?, ?, ?, ?)',
  )

  const findActive = (orgId: string, accountId: string) => findMember.get(orgId, accountId)
  const members = (orgId: string): Member[] => findMembers.all(orgId).map((row) => ({ ...row }))

  /** Returns the account's membership. Throws when it has none of these roles. */
  function memberAs(roles: readonly CompanyRole[], orgId: string, accountId: string): Member {
    const member = findActive(orgId, accountId)
    if (!member) throw new AuthorityError('org_not_found')
    if (!roles.includes(member.role)) throw new AuthorityError('forbidden')
    return member
  }

  /** Throws when this member is the company's last owner. */
  function assertOwnerRemains(orgId: string, { accountId, role }: Member) {
    const isOtherOwner = (other: Member) => other.role === 'owner' && other.accountId !== accountId
    if (role === 'owner' && !members(orgId).some(isOtherOwner)) throw new AuthorityError('last_owner')
  }

  /** Returns the generation of the new membership. */
  function join(orgId: string, accountId: string, role: CompanyRole, at: number): number {
    if (countMemberships.get(accountId)!.count >= MAX_ORGS) throw new AuthorityError('org_limit')
    return saveMembership.get(orgId, accountId, role, at)!.generation
  }

  function leave(orgId: string, accountId: string, at: number) {
    endMembership.run(at, orgId, accountId)
  }

  /** Returns false when the invitation was already accepted or revoked, or never existed. */
  function revokeInvite(orgId: string, inviteId: string, actor: string, at: number): boolean {
    const revoked = revoke.run(at, inviteId, orgId).changes > 0
    if (revoked) record({ orgId, actor, action: 'invite_revoked', target: inviteId, at })
    return revoked
  }

  function record({ orgId, actor, action, target = '', at }: CompanyEvent) {
    saveEvent.run(randomUUID(), orgId, actor, action, target, at)
  }

  return { findActive, members, memberAs, assertOwnerRemains, join, leave, revokeInvite, record }
}
