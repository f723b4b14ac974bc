import type { Database } from '../open-database.ts'

/**
 * What the server remembers against people who guess codes.
 *
 * `account_used_codes` holds the period of the newest authenticator code that has signed an account in. Of a mailed
 * code the server keeps the address that asked for it, and the address of each wrong guess as a JSON list.
 */
export function createGuessTables(db: Database) {
  db.exec(`
    CREATE TABLE account_used_codes (
      account_id TEXT PRIMARY KEY,
      period     INTEGER NOT NULL
    ) STRICT;
    ALTER TABLE account_email_codes ADD COLUMN asked_by TEXT NOT NULL DEFAULT '';
    ALTER TABLE account_email_codes ADD COLUMN guessed_by TEXT NOT NULL DEFAULT '[]';
    ALTER TABLE account_email_codes DROP COLUMN attempts;
  `)
}
