import type { Database } from '../open-database.ts'

/**
 * What the server remembers against people who guess passwords and codes.
 *
 * `account_used_codes` holds the period of the newest authenticator code that has signed an account in.
 *
 * `account_known_networks` holds the networks from which people have signed in lately. `network_hash` can't be turned
 * back into an address without a secret that isn't in the database.
 *
 * Of a mailed code the server keeps, as JSON lists, all addresses that asked for it and the address of each wrong guess.
 */
export function createGuessTables(db: Database) {
  db.exec(`
    CREATE TABLE account_used_codes (
      account_id TEXT PRIMARY KEY,
      period     INTEGER NOT NULL
    ) STRICT;

    CREATE TABLE account_known_networks (
      account_id   TEXT NOT NULL,
      network_hash TEXT NOT NULL,
      expires_at   INTEGER NOT NULL,
      PRIMARY KEY (account_id, network_hash)
    ) STRICT;
    CREATE INDEX idx_account_known_networks_expiry ON account_known_networks (expires_at);

    ALTER TABLE account_email_codes ADD COLUMN asked_by TEXT NOT NULL DEFAULT '[]';
    ALTER TABLE account_email_codes ADD COLUMN guessed_by TEXT NOT NULL DEFAULT '[]';
    ALTER TABLE account_email_codes DROP COLUMN attempts;
  `)
}
