import { expect, it } from 'vitest'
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
