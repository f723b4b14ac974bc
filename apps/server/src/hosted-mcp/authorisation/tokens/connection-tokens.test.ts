import { expect, it } from 'vitest'
import { openDatabase } from '../../../database/open-database.ts'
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
    const tokens = createConnectionTokens(db, Date.now, address)
    expect(tokens.findAccess(access_token)).toMatchObject({ audience: 'https://vault.example/mcp' })
  }
  db.close()
})

it('a token that a client spent just before an upgrade can be used again with the same key', () => {
  using db = openDatabase()
  upgradeSchema(db, SCHEMA_STEPS.slice(0, 6))
  db.exec(`INSERT INTO remote_mcp_tokens VALUES
    ('${sha256Hex('spent')}', 'refresh', 'app', 'ada', 'one', 2000, NULL, 1000, 'https://vault.example/mcp', 'key')`)
  upgradeSchema(db)
  const tokens = createConnectionTokens(db, () => 1500, 'https://vault.example/mcp')
  expect([tokens.spendRefresh('spent', 'other'), tokens.spendRefresh('spent', 'key')]).toEqual([false, true])
})
