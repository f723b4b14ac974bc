/*
 * Fills databases the way earlier releases left them, runs `upgradeSchema` and checks what became
 * of rows, indexes and triggers. Old rows go in before the upgrade, while the tables still have
 * their old columns; what the new schema must accept or refuse is tried after it. Some results are
 * read through the server's own modules, so a row that was kept must also be usable. Each test has
 * its own database in memory.
 */
import { beforeEach, describe, expect, it } from 'vitest'
import { createRegisteredClients } from '../../../hosted-mcp/authorisation/registered-clients.ts'
import { createPendingFills } from '../../../hosted-mcp/uses/pending-fills.ts'
import { vaultOfTarget } from '../../../records/targets.ts'
import { type Database, openDatabase } from '../../open-database.ts'
import { query } from '../../query.ts'
import { createFirstTables } from '../first-tables.ts'
import { upgradeSchema } from '../schema-steps.ts'
import { ACCOUNTS, AGENTS, VAULTS } from '../test/earlier-releases.ts'
import { GRANT_TABLES } from './grant-tables.ts'

const NEVER = Number.MAX_SAFE_INTEGER
/**
 * Leaves out `agent_uid`, so it fits the table before the upgrade and gives null for that column
 * after it. The values to bind are the credential's id, the agent's name, `expires_at`,
 * `stop_epoch_at_issue`, `revoked_at` and `overlap_until`.
 */
const ADD_CREDENTIAL = `
  INSERT INTO v1_agent_credentials (credential_id, account_id, agent_id, label, secret_hash, created_at, expires_at,
    stop_epoch_at_issue, revoked_at, channel, overlap_until)
  VALUES (?, 'ada', ?, 'Laptop', x'00', 1, ?, ?, ?, 'cli', ?)`

describe('a database whose credentials belong to no install yet', () => {
  let db: Database
  // The upgrade is left to the tests, so that they can add old rows first.
  beforeEach(() => {
    db = openDatabase()
    db.exec(VAULTS + ACCOUNTS + AGENTS)
  })

  it('gets one for each name, which is current where a credential still works', () => {
    // Each of the others differs from `live` in what ends it: `revoked_at`, `expires_at` or
    // `overlap_until` is 5, long past, or the stop epoch is 0 instead of 1. `dead` shares its name
    // with `live`, so one working credential must be enough to keep an install current.
    const add = query(db, ADD_CREDENTIAL)
    add.run('live', 'worker', NEVER, 1, null, null)
    add.run('dead', 'worker', NEVER, 1, 5, null)
    add.run('revoked', 'a', NEVER, 1, 5, null)
    add.run('expired', 'b', 5, 1, null, null)
    add.run('replaced', 'c', NEVER, 1, null, 5)
    add.run('stopped', 'd', NEVER, 0, null, null)
    upgradeSchema(db)

    // The join compares account and name as well as `agent_uid`, so a credential that was given
    // another agent's install would be missing from the result.
    const installs = query<Record<string, unknown>>(
      db,
      `SELECT agent_id, retired_at IS NULL AS current, group_concat(credential_id ORDER BY credential_id) AS credentials
       FROM v1_agents JOIN v1_agent_credentials USING (agent_uid, account_id, agent_id) GROUP BY agent_uid`,
    ).all()
    // The groups have no order by name that could be relied on, hence the sort.
    expect(installs.sort((a, b) => (String(a.agent_id) < String(b.agent_id) ? -1 : 1))).toEqual([
      { agent_id: 'a', current: 0, credentials: 'revoked' },
      { agent_id: 'b', current: 0, credentials: 'expired' },
      { agent_id: 'c', current: 0, credentials: 'replaced' },
      { agent_id: 'd', current: 0, credentials: 'stopped' },
      { agent_id: 'worker', current: 1, credentials: 'dead,live' },
    ])
    const uids = query<{ agent_uid: string }>(db, 'SELECT agent_uid FROM v1_agents').all()
    // Would pass without any rows, but the check above has already found five installs.
    for (const { agent_uid } of uids) expect(agent_uid).toMatch(/^agt_[a-z2-7]{26}$/)
  })

  it('takes no further credential without an install', () => {
    upgradeSchema(db)
    // The column was added to an existing table and may be null by its definition. Only the
    // trigger refuses this row, hence its message.
    const add = () => query(db, ADD_CREDENTIAL).run('new', 'worker', NEVER, 1, null, null)
    expect(add).toThrow('agent_uid is required')
  })

  it('keeps what waits for the browser of an owner', () => {
    db.exec(`
      CREATE TABLE remote_mcp_relays (use_handle_hash TEXT PRIMARY KEY, relay_hash TEXT) STRICT;
      INSERT INTO remote_mcp_relays VALUES ('handle', NULL)`)
    // The relay has no `account_id` yet. The upgrade finds it through the use with the same handle
    // digest.
    upgradeSchema(db)
    const fills = createPendingFills(db)
    const take = (accountId: string) => fills.take(accountId, 0, () => true)
    // Bob asks first: he must get nothing, and his asking must not take away what waits for Ada.
    expect([take('bob'), take('ada')]).toEqual([[], [expect.objectContaining({ authorisedHost: null })]])
  })

  it('keeps its uses, and lets versions of a passport share a grant', () => {
    upgradeSchema(db)
    expect(query(db, 'SELECT * FROM v1_agent_uses').all()).toMatchObject([
      { handle_hash: 'handle', spend_cents: 0, intent_hash: null, cap_approval_id: null },
    ])
    // Fails if a grant may still stand only once in the table. Two rows afterwards show that the
    // rebuild also copied the earlier one.
    db.exec("INSERT INTO v1_agent_passport_grants VALUES ('ada', 'install', 2, 'item:login:USE', 'grant')")
    expect(query(db, 'SELECT passport_version FROM v1_agent_passport_grants').all()).toHaveLength(2)
  })
})

it('indexes that had fewer columns in earlier releases get all of them', () => {
  const indexesOf = (db: Database) =>
    query(
      db,
      "SELECT name, sql FROM sqlite_schema WHERE type = 'index' AND tbl_name LIKE 'vault_a%' ORDER BY name",
    ).all()
  // `using` closes both databases at the end of the test, even when a check fails.
  using newest = openDatabase()
  upgradeSchema(newest)
  using db = openDatabase()
  // Puts shorter indexes under the current names. `CREATE INDEX IF NOT EXISTS` goes by the name
  // alone, so they would stay as they are if the upgrade didn't drop them first.
  db.exec(`${GRANT_TABLES}
    DROP INDEX idx_vault_approvals_owner_status;
    CREATE INDEX idx_vault_approvals_owner_status ON vault_agent_approvals (owner_user_id, status);
    DROP INDEX idx_vault_approvals_binding;
    CREATE INDEX idx_vault_approvals_binding ON vault_agent_approvals
      (owner_user_id, grant_id, grant_revision, run_id, operation, target_type, target_id);
    DROP INDEX idx_vault_agent_audit_owner_seq;
    CREATE INDEX idx_vault_agent_audit_owner_seq ON vault_agent_audit (owner_user_id, seq)`)
  upgradeSchema(db)
  // Compares the SQL text that SQLite keeps of each index, so a missing column or another order of
  // columns shows.
  expect(indexesOf(db)).toEqual(indexesOf(newest))
})

it('a credential never loses its install', () => {
  using db = openDatabase()
  db.exec(VAULTS + ACCOUNTS)
  upgradeSchema(db)
  // Foreign keys are enforced, so the account `ada` must exist. The install `agt_1` needn't: no
  // foreign key leads to it.
  db.exec(`
    INSERT INTO v1_agent_credentials VALUES
      ('one', 'ada', 'worker', 'Laptop', x'00', 1, 2, 0, NULL, 'cli', NULL, NULL, NULL, NULL, 'agt_1')`)
  // A BEFORE trigger runs ahead of the check for NOT NULL, so the message is the same whether or
  // not the column's definition allows null.
  expect(() => db.exec('UPDATE v1_agent_credentials SET agent_uid = NULL')).toThrow('agent_uid is required')
})

it('knows which vaults and items were deleted before the upgrade', () => {
  using db = openDatabase()
  createFirstTables(db)
  // Covers the flag as false, true and absent. For `login`, `json_extract` gives null, which
  // doesn't equal 1, so `deleted` keeps its default of 0. `note` lies in a vault that still
  // exists, so only its own flag can hide it.
  db.exec(`
    INSERT INTO vaults VALUES ('home', 'ada', 1, '{"deleted":false}', 1, ''), ('old', 'ada', 2, '{"deleted":true}', 2, '');
    INSERT INTO vault_items VALUES ('login', 'home', 'ada', 1, '{}', 3, ''),
      ('note', 'home', 'ada', 2, '{"deleted":true}', 4, '')`)
  upgradeSchema(db)
  const isFound = (type: string, id: string) => vaultOfTarget(db, 'ada', type, id) !== null
  expect([isFound('vault', 'home'), isFound('vault', 'old')]).toEqual([true, false])
  expect([isFound('item', 'login'), isFound('item', 'note')]).toEqual([true, false])
})

it('hosted connections of earlier releases go on, and no handle of a use stays in plain text', () => {
  using db = openDatabase()
  db.exec(`${VAULTS}${ACCOUNTS}
    CREATE TABLE remote_mcp_tokens (token_hash TEXT PRIMARY KEY, kind TEXT NOT NULL, client_id TEXT NOT NULL,
      account_id TEXT NOT NULL, credential_id TEXT NOT NULL, expires_at INTEGER NOT NULL, revoked_at INTEGER,
      rotated_at INTEGER) STRICT;
    CREATE TABLE remote_mcp_operations (operation_id TEXT PRIMARY KEY, account_id TEXT NOT NULL,
      credential_id TEXT NOT NULL, grant_id TEXT NOT NULL, target_id TEXT NOT NULL, run_id TEXT NOT NULL,
      approval_id TEXT, use_handle TEXT, created_at INTEGER NOT NULL) STRICT;
    CREATE TABLE remote_mcp_clients (client_id TEXT PRIMARY KEY, client_name TEXT NOT NULL, redirect_uris TEXT NOT NULL,
      created_at INTEGER NOT NULL) STRICT;
    INSERT INTO remote_mcp_clients VALUES ('client', 'App', '[]', 1);
    INSERT INTO remote_mcp_tokens VALUES ('hash', 'refresh', 'client', 'ada', 'one', 9, NULL, NULL),
      ('other', 'access', 'client', 'ada', 'one', 9, NULL, NULL),
      ('third', 'refresh', 'https://app.example/client.json', 'ada', 'two', 9, NULL, NULL);
    INSERT INTO remote_mcp_operations VALUES ('first', 'ada', 'one', 'grant', 'login', 'run', NULL, 'a handle', 1)`)
  upgradeSchema(db)
  // For arrays, `toMatchObject` also compares the length, so this fails if a token was lost.
  expect(query(db, 'SELECT * FROM remote_mcp_tokens').all()).toMatchObject(
    Array(3).fill({ audience: null, cnf_jkt: null }),
  )
  // Two tokens of `client` for the same account make one row. The third token's client isn't in
  // `remote_mcp_clients`, so the join leaves it out.
  expect(query(db, 'SELECT client_id, account_id FROM remote_mcp_allowed_clients').all()).toEqual([
    { client_id: 'client', account_id: 'ada' },
  ])
  // By the real clock this client was last used in 1970, as the upgrade copies `created_at`, here
  // 1, to `last_used_at`. It must be found all the same.
  expect(createRegisteredClients(db, Date.now).find('client')).toMatchObject({ name: 'App' })
  const [operation] = query(db, 'SELECT * FROM remote_mcp_operations').all()
  // The old handle isn't turned into a digest: its column is dropped and the new one stays null.
  // `toMatchObject` ignores further fields, so the next check is needed to see that the old column
  // is gone.
  expect(operation).toMatchObject({ use_handle_hash: null, cap_approval_id: null, destination_host: null })
  expect(operation).not.toHaveProperty('use_handle')
})
