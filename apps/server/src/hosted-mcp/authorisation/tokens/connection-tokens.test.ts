/*
 * Puts token rows into the state that an older database has them in, then checks what the current
 * token code makes of them. Two tests build the schema up to an early step, insert rows and
 * upgrade, while the first clears a column under the current schema.
 */
import { expect, it } from 'vitest'
import { openDatabase } from '../../../database/open-database.ts'
import { query } from '../../../database/query.ts'
import { SCHEMA_STEPS, upgradeSchema } from '../../../database/schema/schema-steps.ts'
import { sha256Hex } from '../../../lib/tokens.ts'
import { CiphertextStore } from '../../../store/ciphertext-store.ts'
import { createConnectionTokens } from './connection-tokens.ts'

it('a token from before there was a choice of resources stays with the address of its time', () => {
  const { db } = new CiphertextStore()
  const binding = { client_id: 'app', account_id: 'ada', credential_id: 'one', audience: '', cnf_jkt: null }
  const { access_token } = createConnectionTokens(db, Date.now, '').issue(binding)
  db.exec('UPDATE remote_mcp_tokens SET audience = NULL')
  for (const address of ['https://vault.example/mcp', 'https://moved.example/mcp']) {
    // The first round fills in the missing audience with its address. The second finds no NULL
    // left to fill, so the row keeps the first address.
    const tokens = createConnectionTokens(db, Date.now, address)
    expect(tokens.findAccess(access_token)).toMatchObject({ audience: 'https://vault.example/mcp' })
  }
  db.close()
})

it('a token that a client spent just before an upgrade can be used again with the same key', () => {
  using db = openDatabase()
  upgradeSchema(db, SCHEMA_STEPS.slice(0, 6))
  // Names no columns, so the values have to fit the table just as the first six steps leave it.
  db.exec(`INSERT INTO remote_mcp_tokens VALUES
    ('${sha256Hex('spent')}', 'refresh', 'app', 'ada', 'one', 2000, NULL, 1000, 'https://vault.example/mcp', 'key')`)
  upgradeSchema(db)
  const tokens = createConnectionTokens(db, () => 1500, 'https://vault.example/mcp')
  // Spent at 1000 and asked at 1500, the token is well within the 30,000 ms for reuse, so the key
  // alone decides. The refused call comes first and changes nothing for the second.
  expect([tokens.spendRefresh('spent', 'other'), tokens.spendRefresh('spent', 'key')]).toEqual([false, true])
})

it('of the tokens that a connection had before an upgrade, one goes on', () => {
  using db = openDatabase()
  upgradeSchema(db, SCHEMA_STEPS.slice(0, 11))
  const insert = query(
    db,
    `INSERT INTO remote_mcp_tokens (token_hash, kind, client_id, account_id, credential_id, expires_at)
     VALUES (?, 'refresh', 'app', 'ada', ?, 90000)`,
  )
  for (const [token, credentialId] of Object.entries({ own: 'one', thiefs: 'one', other: 'two' })) {
    insert.run(sha256Hex(token), credentialId)
  }
  upgradeSchema(db)
  let now = 1000
  const tokens = createConnectionTokens(db, () => now, 'https://vault.example/mcp')
  expect(tokens.spendRefresh('own', null)).toBe(true)
  // Spending `own` at 1000 marks its whole chain. At 31,001 reuse reaches back to 1001, one
  // millisecond too late for `thiefs`, while `other` is used for the first time.
  now += 30_001
  expect([tokens.spendRefresh('thiefs', null), tokens.spendRefresh('other', null)]).toEqual([false, true])
})
