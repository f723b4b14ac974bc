import type { Database } from '../open-database.ts'

/**
 * Keeps the identifier under which an account's password was registered. Accounts and sign-ups without one were
 * registered under the account's id.
 *
 * Counts of attempts no longer name the e-mail address. Those that do are never read again. Every count is deleted some
 * time after its end, so the index holds them all.
 */
export function addOpaqueIdentifiers(db: Database) {
  db.exec(`
    ALTER TABLE accounts ADD COLUMN opaque_identifier TEXT;
    ALTER TABLE account_pending_signups ADD COLUMN opaque_identifier TEXT;

    DELETE FROM account_rate_limits WHERE bucket GLOB 'login:email:*' OR bucket GLOB 'signup:email:*';
    DROP INDEX idx_account_rate_limits_address;
    CREATE INDEX idx_account_rate_limits_end ON account_rate_limits (window_start + window_ms);
  `)
}
