/*
 * Removes what the account service holds on one account, found by its id, by its address or by the
 * names of its rate limits, and does nothing if the account is already gone.
 */
import type { Database } from '../../database/open-database.ts'
import { query } from '../../database/query.ts'
import { voidProofs } from '../sign-in/proofs.ts'

const TABLES_BY_ACCOUNT = [
  'account_sessions',
  'account_known_networks',
  'account_two_step',
  'account_used_codes',
  'account_recovery_codes',
  'account_credential_finishes',
  'account_pending_signups',
]
/**
 * Pending sign-ups are in both lists, so a row goes whether it names the account or only the
 * address.
 */
const TABLES_BY_EMAIL = ['account_pending_signups', 'account_email_codes']

/** The account service's own step of an account's deletion. */
export function deleteAccountRecords(db: Database, accountId: string) {
  // The address must be read first, since it goes with the account's row.
  const account = query<{ email: string }>(db, 'SELECT email FROM accounts WHERE id = ?').get(accountId)
  if (!account) return
  const { email } = account

  for (const table of TABLES_BY_ACCOUNT) query(db, `DELETE FROM ${table} WHERE account_id = ?`).run(accountId)
  for (const table of TABLES_BY_EMAIL) query(db, `DELETE FROM ${table} WHERE email = ?`).run(email)
  for (const what of ['list', 'revoke']) {
    query(db, 'DELETE FROM account_rate_limits WHERE bucket = ?').run(`sessions:${what}:account:${accountId}`)
  }
  voidProofs(db, accountId)
  query(db, 'DELETE FROM accounts WHERE id = ?').run(accountId)
}
