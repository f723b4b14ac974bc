import type { Database } from '../open-database.ts'
import { addMissingColumns } from './missing-columns.ts'

/**
 * The routes by which a relay knows an owner's computer. Only a digest of a route's token is kept. Times are in
 * milliseconds. `install_id` names the desktop app that made the route.
 *
 * A server of an earlier release may have made the table itself, without the installs.
 */
export function createRelayRouteTable(db: Database) {
  addMissingColumns(db, [['relay_routes', 'install_id', 'TEXT']])
  db.exec(`
    CREATE TABLE IF NOT EXISTS relay_routes (
      route_id   TEXT PRIMARY KEY,
      token_hash TEXT NOT NULL UNIQUE,
      account_id TEXT NOT NULL REFERENCES accounts(id) ON DELETE CASCADE,
      created_at INTEGER NOT NULL,
      expires_at INTEGER NOT NULL,
      install_id TEXT
    ) STRICT;
    CREATE INDEX IF NOT EXISTS idx_relay_routes_account ON relay_routes (account_id, expires_at);
    CREATE INDEX IF NOT EXISTS idx_relay_routes_install ON relay_routes (account_id, install_id);
  `)
}
