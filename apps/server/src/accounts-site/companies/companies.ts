/** The companies themselves: one person founds a company, and any owner can rename or delete it. */
import { randomBytes } from 'node:crypto'
import type { AccountService } from '../../accounts/account-service.ts'
import { query } from '../../database/query.ts'
import { immediate } from '../../database/transaction.ts'
import { ValidationError } from '../../validate/checks.ts'
import { type CompanyRecords, type CompanyRole, LEADERS } from './company-records.ts'

interface CompanySummary {
  id: string
  name: string
  role: CompanyRole
}

interface PendingInvite {
  id: string
  email: string
  role: CompanyRole
  createdAt: number
  expiresAt: number
}

/**
 * Counted after trimming, in UTF-16 units, so a character outside the basic plane takes two of the
 * 80.
 */
const MAX_NAME_LENGTH = 80

const COMPANIES_OF_ACCOUNT = `
  SELECT orgs.id, name, role FROM org_memberships JOIN orgs ON orgs.id = org_id
  WHERE account_id = ? AND state = 'active' AND deleted_at IS NULL ORDER BY orgs.id`

/**
 * The comparison with `expires_at` is strict, so an invitation drops out of the list at the very
 * millisecond it expires.
 */
const PENDING_INVITES = `
  SELECT id, email, role, created_at AS createdAt, expires_at AS expiresAt FROM org_invites
  WHERE org_id = ? AND accepted_at IS NULL AND revoked_at IS NULL AND expires_at > ? ORDER BY created_at, id`

export function createCompanies(accounts: AccountService, records: CompanyRecords) {
  const { db, now } = accounts
  const findOfAccount = query<CompanySummary>(db, COMPANIES_OF_ACCOUNT)
  const findName = query<{ name: string }>(db, 'SELECT name FROM orgs WHERE id = ?')
  const findPendingInvites = query<PendingInvite>(db, PENDING_INVITES)
  const save = query(db, 'INSERT INTO orgs (id, name, created_at) VALUES (?, ?, ?)')
  const saveName = query(db, 'UPDATE orgs SET name = ? WHERE id = ?')
  const markDeleted = query(db, 'UPDATE orgs SET deleted_at = ? WHERE id = ?')
  const revokeInvites = query(
    db,
    'UPDATE org_invites SET revoked_at = ? WHERE org_id = ? AND accepted_at IS NULL AND revoked_at IS NULL',
  )

  function list(account: string): CompanySummary[] {
    return findOfAccount.all(account).map((row) => ({ ...row }))
  }

  // Checks the name before a transaction is opened. `records.join` can still throw `org_limit`
  // after the company row is inserted, so the row, the owner's membership and the event have to
  // share one transaction.
  function create(account: string, name: unknown): CompanySummary {
    const given = companyName(name)
    return immediate(db, () => {
      const at = now()
      const id = `org_${randomBytes(16).toString('hex')}`
      save.run(id, given, at)
      records.join(id, account, 'owner', at)
      records.record({ orgId: id, actor: account, action: 'created', target: account, at })
      return { id, name: given, role: 'owner' }
    })
  }

  // Outsiders get `org_not_found` and plain members `forbidden` before anything else is read. The
  // active membership found here is also why `findName` can be taken to return a row.
  function detail(org: string, account: string) {
    const { role } = records.memberAs(LEADERS, org, account)
    const members = records.members(org).map(({ accountId, ...membership }) => ({
      accountId,
      email: accounts.emailOf(accountId) ?? null,
      ...membership,
    }))
    const invites = findPendingInvites.all(org, now()).map((row) => ({ ...row }))
    return { id: org, name: findName.get(org)!.name, role, members, invites }
  }

  function rename(org: string, account: string, name: unknown) {
    const given = companyName(name)
    return immediate(db, () => {
      records.memberAs(['owner'], org, account)
      saveName.run(given, org)
      records.record({ orgId: org, actor: account, action: 'renamed', at: now() })
      return { id: org, name: given }
    })
  }

  function end(org: string, account: string) {
    // The owner check has to come before the memberships end, since afterwards the actor has no
    // active one and would get `org_not_found`. That is also what a second deletion gets.
    return immediate(db, () => {
      records.memberAs(['owner'], org, account)
      const at = now()
      markDeleted.run(at, org)
      // `members` returns a finished array, so ending memberships doesn't disturb the loop. Each
      // one goes through `leave`, which raises its generation.
      for (const { accountId } of records.members(org)) records.leave(org, accountId, at)
      revokeInvites.run(at, org)
      records.record({ orgId: org, actor: account, action: 'deleted', at })
      return { ok: true }
    })
  }

  // `delete` is a reserved word and can't name a function declaration, hence `end` inside and
  // `delete` outside.
  return { list, create, detail, rename, delete: end }
}

/**
 * Anything but a string becomes an empty name and fails the length check. 80 letters between two
 * spaces are 82 characters as given, but 80 after trimming, and pass.
 */
function companyName(value: unknown): string {
  const name = typeof value === 'string' ? value.trim() : ''
  // SQLite takes a zero character for the end of a text.
  if (name.length === 0 || name.length > MAX_NAME_LENGTH || name.includes('\0')) {
    throw new ValidationError('a company name has 1 to 80 characters')
  }
  return name
}
