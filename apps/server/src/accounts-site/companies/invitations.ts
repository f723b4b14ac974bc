/**
 * Invitations to a company.
 *
 * The token is mailed and only its digest is stored. Only the person with the invited address can use the token, once
 * and within a week.
 */
import { randomUUID } from 'node:crypto'
import type { AccountService } from '../../accounts/account-service.ts'
import { MailOutage } from '../../accounts/mail/mailer.ts'
import { assertPlainAddress } from '../../accounts/sign-in/email-address.ts'
import { query } from '../../database/query.ts'
import { immediate } from '../../database/transaction.ts'
import { randomToken, sha256Hex } from '../../lib/tokens.ts'
import { assertOneOf, ValidationError } from '../../validate/checks.ts'
import { AuthorityError } from '../common/authority-error.ts'
import { acceptBuckets, countAttempt, sendBuckets } from './attempt-limits.ts'
import { type CompanyRecords, LEADERS } from './company-records.ts'

/** Who accepts, and from where. */
export interface Acceptance {
  account: string
  /** The account's email address. */
  email: string
  token: unknown
  ip: string
}

interface InviteRow {
  id: string
  org_id: string
  email: string
  role: 'admin' | 'member'
}

const DAY = 24 * 60 * 60_000
const INVITE_TTL = 7 * DAY
/** How long an invitation is kept after it has ended. */
const INVITE_RETENTION = 30 * DAY

const MAX_EMAIL_LENGTH = 254
const EMAIL = /^[^\s@]+@[^\s@]+\.[^\s@]+$/
const MAX_TOKEN_LENGTH = 100

const FIND_PENDING = `
  SELECT org_invites.id, org_id, email, role FROM org_invites JOIN orgs ON orgs.id = org_id
  WHERE token_hash = ? AND accepted_at IS NULL AND revoked_at IS NULL AND expires_at > ? AND deleted_at IS NULL`

export function createInvitations(accounts: AccountService, records: CompanyRecords) {
  const { db, now, mailer } = accounts
  const save = query(
    db,
    `INSERT INTO org_invites (id, org_id, email, role, token_hash, invited_by, created_at, expires_at)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
  )
  const findPending = query<InviteRow>(db, FIND_PENDING)
  const markAccepted = query(db, 'UPDATE org_invites SET accepted_at = ? WHERE id = ?')
  const deleteEnded = query(db, 'DELETE FROM org_invites WHERE coalesce(accepted_at, revoked_at, expires_at) <= ?')

  /** Stores an invitation and mails it, or revokes it when the mail fails. `origin` is the accounts site's. */
  async function invite(org: string, actor: string, email: unknown, role: unknown, origin: string) {
    const to = inviteeAddress(email)
    assertOneOf(role, ['admin', 'member'], 'people are invited as admin or member')
    // The role is also checked before the attempt is counted, so that outsiders can't use up the company's limit.
    records.memberAs(LEADERS, org, actor)
    const buckets = sendBuckets(org, actor)
    const countedAt = now()
    countAttempt(accounts, buckets)

    const id = randomUUID()
    const token = randomToken()
    immediate(db, () => {
      records.memberAs(LEADERS, org, actor)
      const at = now()
      save.run(id, org, to, role, sha256Hex(token), actor, at, at + INVITE_TTL)
      records.record({ orgId: org, actor, action: 'invite_created', target: id, at })
    })

    try {
      await mailer.send({
        to,
        subject: 'Orvane Account company invitation',
        text: `You have been invited to join a company. Sign in to accept: ${origin}/companies/join#${token}`,
      })
    } catch (error) {
      immediate(db, () => {
        records.revokeInvite(org, id, actor, now())
        // Nobody gets mail, which is no fault of whoever invites.
        if (error instanceof MailOutage)
          accounts.takeBackOne(
            buckets.map(([name]) => name),
            countedAt,
          )
      })
      throw error
    }
    return { ok: true }
  }

  function cancelInvite(org: string, actor: string, inviteId: string) {
    return immediate(db, () => {
      records.memberAs(LEADERS, org, actor)
      if (!records.revokeInvite(org, inviteId, actor, now())) throw new AuthorityError('org_not_found')
      return { ok: true }
    })
  }

  function accept({ account, email, token, ip }: Acceptance) {
    countAttempt(accounts, acceptBuckets(account, ip))
    if (typeof token !== 'string' || token.length > MAX_TOKEN_LENGTH) throw new ValidationError('a token is needed')

    return immediate(db, () => {
      const at = now()
      const invitation = findPending.get(sha256Hex(token), at)
      if (!invitation) throw new AuthorityError('org_not_found')
      const { id, org_id: orgId, role } = invitation
      if (invitation.email !== email.toLowerCase()) throw new AuthorityError('invite_email_mismatch')
      if (records.findActive(orgId, account)) throw new AuthorityError('already_member')

      const generation = records.join(orgId, account, role, at)
      markAccepted.run(at, id)
      records.record({ orgId, actor: account, action: 'invite_accepted', target: id, at })
      return { ok: true, orgId, role, generation }
    })
  }

  /** Returns how many invitations were deleted. */
  const purgeEndedInvites = (at: number): number => deleteEnded.run(at - INVITE_RETENTION).changes

  return { invite, cancelInvite, accept, purgeEndedInvites }
}

/** Returns the address in lower case and otherwise exactly as typed, since the token is mailed to it. */
function inviteeAddress(value: unknown): string {
  if (typeof value !== 'string' || value.length > MAX_EMAIL_LENGTH || !EMAIL.test(value)) {
    throw new ValidationError('enter a valid email address')
  }
  const email = value.toLowerCase()
  assertPlainAddress(email)
  return email
}
