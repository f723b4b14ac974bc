/*
 * Runs the deletion steps on a store in which Ada and Bob share things, and judges them by
 * `rowsNaming`, which gives the number of rows that name somebody for each table. Two tests first
 * fill the account id columns found in the schema itself, so a new table with such a column fails
 * them until a step empties it or the expected list names it. The others check what Bob keeps, a
 * repeated deletion and one that fails halfway.
 */
import type { SQLInputValue } from 'node:sqlite'
import { beforeEach, describe, expect, it } from 'vitest'
import { runSteps } from '../accounts/account-steps.ts'
import { query } from '../database/query.ts'
import { immediate } from '../database/transaction.ts'
import { sha256Hex } from '../lib/tokens.ts'
import type { CiphertextStore } from '../store/ciphertext-store.ts'
import { rowsNaming, twoFriends } from '../store/test/two-friends.ts'
import { accountSteps } from './all-account-steps.ts'

let store: CiphertextStore

beforeEach(() => {
  store = twoFriends()
})

/**
 * All steps share one transaction, as the test with the trigger needs: an error in any step undoes
 * those before it.
 */
const deleteAda = (deletedAt = 1000) =>
  immediate(store.db, () => runSteps(accountSteps.deletion, store.db, 'ada', deletedAt))
const tombstones = () => store.db.prepare('SELECT * FROM account_deletion_tombstones').all()

describe("an account's deletion", () => {
  it('leaves no row that names the account, only a digest of its id', () => {
    deleteAda()
    expect(rowsNaming(store, 'ada')).toEqual({})
    expect(tombstones()).toEqual([{ account_id_hash: sha256Hex('ada'), deleted_at: 1000 }])
  })

  it('reaches every table with a column for account ids, except for records that others keep', () => {
    fillColumnsForAccountIds('ada')
    deleteAda()
    // Companies keep the record of who belonged to them. A deletion across applications removes the id when it is done.
    expect(rowsNaming(store, 'ada'), 'tables that no step in api/all-account-steps.ts empties').toEqual({
      org_memberships: 1,
      org_events: 1,
      deletion_operations: 1,
    })
  })

  it('of only its vault data keeps nothing of what agents may use and have used', () => {
    fillColumnsForAccountIds('ada')
    store.deleteTavraData('ada', { operationId: 'op-1', deletedAt: 1000 })
    // Chosen by name, so a new table is covered here only if its name contains one of these words.
    const left = Object.keys(rowsNaming(store, 'ada')).filter((table) => /agent|machine|mcp|grant|tavra/.test(table))
    // An agent keeps its credential, and can still report how a use went.
    expect(left.sort(), 'tables that data-deletion/vault-data-steps.ts leaves').toEqual([
      'remote_mcp_allowed_clients',
      'remote_mcp_codes',
      'remote_mcp_tokens',
      'v1_agent_credentials',
      'v1_agent_grant_bindings',
      'v1_agent_uses',
      'v1_agents',
    ])
  })

  it('ends the uses that wait for a browser, and no others', () => {
    for (const owner of ['ada', 'bob']) {
      // Gives the values after the handle by position, so a column added to v1_agent_uses needs a
      // value here too. Both uses are alike except for handle and owner, so only the owner can
      // decide which relay goes.
      const use = `'${owner}', 'bot', '', '', 1, 1, '', '', '', 'USE', 'item', '', '', NULL, 'mcp', 0`
      store.db.exec(`
        INSERT INTO v1_agent_uses VALUES ('use of ${owner}', ${use}, NULL, NULL, NULL, 0, NULL, NULL);
        INSERT INTO remote_mcp_relays VALUES ('use of ${owner}', NULL, 'login.example', '${owner}')`)
    }
    deleteAda()
    expect(query(store.db, 'SELECT use_handle_hash FROM remote_mcp_relays').all()).toEqual([
      { use_handle_hash: 'use of bob' },
    ])
  })

  it("keeps everything that belongs to other people, and ends only the deleted account's access to it", () => {
    const before = rowsNaming(store, 'bob')
    deleteAda()
    // Bob's rows in these three tables come from what he and Ada share, and must all go. The
    // remaining tables must have the same counts as before.
    const { vault_memberships, vault_key_envelopes, item_shares, ...others } = before
    expect(rowsNaming(store, 'bob')).toEqual(others)
    // Proves that Bob had such rows to lose. Otherwise the comparison above would also pass on a
    // store without shares.
    expect([vault_memberships, vault_key_envelopes, item_shares]).toEqual([2, 2, 2])
  })

  it('keeps the time of the first deletion when it is repeated', () => {
    deleteAda()
    deleteAda(2000)
    expect(tombstones()).toMatchObject([{ deleted_at: 1000 }])
  })

  it('happens whole or not at all', () => {
    const before = rowsNaming(store, 'ada')
    // Fails the deletion only when it reaches the row in accounts. What earlier steps deleted must
    // then be back, and the tombstone gone.
    store.db.exec("CREATE TRIGGER keep BEFORE DELETE ON accounts BEGIN SELECT RAISE(ABORT, 'kept'); END")
    expect(deleteAda).toThrow('kept')
    expect(rowsNaming(store, 'ada')).toEqual(before)
    expect(tombstones()).toEqual([])
  })
})

interface Column {
  table: string
  name: string
  type: string
}

/** Adds a row for each column of any table that holds account ids. In that row, only this column names the account. */
function fillColumnsForAccountIds(accountId: string) {
  // Gives one row per column, with the columns of a table in their declared order. The INSERT
  // below relies on that order, since it names no columns.
  const columns = query<Column>(
    store.db,
    `SELECT tables.name AS "table", columns.name, columns.type
     FROM sqlite_schema AS tables, pragma_table_info(tables.name) AS columns WHERE tables.type = 'table'`,
  ).all()
  // The made-up values, such as 'row for user_id' in a column that allows only a few words, would
  // otherwise break CHECK constraints.
  store.db.exec('PRAGMA ignore_check_constraints = ON')
  // Belongs to no account. The row of an account that allowed it needs it.
  store.db.exec("INSERT INTO remote_mcp_clients VALUES ('row for account_id', 'App', '[]', 1, 1, NULL)")
  // Matches endings, so owner_user_id counts as well as account_id. A table with two such columns
  // gets two rows, which shows whether a deletion looks at both.
  for (const { table, name } of columns.filter((column) => /(account|user)_id$/.test(column.name))) {
    const others: Record<string, SQLInputValue> = {
      TEXT: `row for ${name}`,
      INTEGER: 1_000_000,
      BLOB: new Uint8Array(),
    }
    const row = columns.filter((column) => column.table === table)
    // For account_id in org_memberships, that column gets 'ada' while org_id gets 'row for
    // account_id'. JSON columns get an empty object, so that a step that parses them doesn't fail.
    const values = row.map((column) => {
      if (column.name === name) return accountId
      return column.name.endsWith('_json') ? '{}' : others[column.type]!
    })
    // OR REPLACE lets the new row take the place of one with the same key, where a plain INSERT
    // would fail.
    query(store.db, `INSERT OR REPLACE INTO ${table} VALUES (${row.map(() => '?')})`).run(...values)
  }
}
