import type { Database } from '../open-database.ts'

/**
 * Keeps a digest of the OPAQUE server setup with which people sign in, so that a server with another one can notice it. The
 * next start fills it in.
 */
export function createServerSetupTable(db: Database) {
  db.exec(`
    CREATE TABLE account_server_setup (
      id     INTEGER PRIMARY KEY CHECK (id = 1),
      digest TEXT NOT NULL
    ) STRICT;
  `)
}
