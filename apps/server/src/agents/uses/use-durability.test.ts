/*
 * Kills a separate process in the middle of its uses, eight times over the same database file, and
 * looks for half made uses after each kill. The storm prints the digest of a handle only once
 * `use` has returned, so each printed line must have its row in the database. The queries in
 * `HALVES` compare the tables with each other and must find nothing, and the chain of receipts
 * must verify from end to end.
 */
import { generateKeyPairSync } from 'node:crypto'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { query } from '../../database/query.ts'
import { CiphertextStore } from '../../store/ciphertext-store.ts'
import { AgentCredentials } from '../access/credentials/agent-credentials.ts'
import { verifyAccountChain } from '../evidence/receipts/receipt-chain.ts'
import { ADA, adaWithAgents } from './test/ada-with-agents.ts'
import { startStorm } from './test/start-storm.ts'

/**
 * One pair serves all rounds, since the receipts of earlier rounds stay in the chain and are
 * verified again with the same public key. PEM text can be handed to the storm as an argument.
 */
const keys = generateKeyPairSync('ed25519', {
  privateKeyEncoding: { type: 'pkcs8', format: 'pem' },
  publicKeyEncoding: { type: 'spki', format: 'pem' },
})

/** Each of these finds what a half made use would leave. */
const HALVES = {
  'grants whose count is not that of their uses': `
    SELECT id FROM vault_access_grants AS used
    WHERE used_count <> (SELECT count(*) FROM v1_agent_uses WHERE grant_id = used.id)`,
  'days whose spending is not that of their uses': `
    SELECT day FROM tavra_account_grant_meter WHERE spent_cents <> (SELECT sum(spend_cents) FROM v1_agent_uses)`,
  'uses that are not in the log': `
    SELECT handle_hash FROM v1_agent_uses WHERE NOT EXISTS (
      SELECT 1 FROM vault_agent_audit WHERE event_type = 'execution.started' AND vault_agent_audit.grant_id =
        v1_agent_uses.grant_id AND json_extract(record_json, '$.useOrdinal') = use_ordinal)`,
  'receipts of uses that were not made or have no result': `
    SELECT id FROM vault_agent_receipts WHERE status <> 'denied' AND NOT EXISTS (
      SELECT 1 FROM v1_agent_uses WHERE v1_agent_uses.grant_id = vault_agent_receipts.grant_id
        AND use_ordinal = json_extract(record_json, '$.useOrdinal') AND result_status = status)`,
  'results without a receipt': `
    SELECT handle_hash FROM v1_agent_uses WHERE result_status NOT NULL AND NOT EXISTS (
      SELECT 1 FROM vault_agent_receipts WHERE vault_agent_receipts.grant_id = v1_agent_uses.grant_id
        AND json_extract(record_json, '$.useOrdinal') = use_ordinal)`,
}

/**
 * A program of its own, because SIGKILL has to end the process that makes the uses and not the
 * test.
 */
const STORM = join(import.meta.dirname, 'test/use-storm.ts')

it('a server that is killed in a storm of uses has made each of them wholly or not at all', async () => {
  const directory = mkdtempSync(join(tmpdir(), 'uses-'))
  onTestFinished(() => rmSync(directory, { recursive: true }))
  const path = join(directory, 'vault.sqlite')
  const { store, giveGrant } = adaWithAgents({ path })
  // Issued without Ada's test clock, just as the storm builds its own `AgentCredentials`, so both
  // go by the same default clock.
  const { credential } = new AgentCredentials(store.db).issue(ADA, { agentId: 'bot', label: 'Storm', channel: 'cli' })
  // Far above what the storm should reach: it doesn't catch a refusal of its ordinary uses, so a
  // limit would end it before the kill.
  store.accountGrantCaps.setLimits('ada', { version: 1, dailySpendLimitCents: 1_000_000, agentUsesPerMinute: 10_000 })
  // The cent makes each use move the day's spending too, which one of the queries compares. The
  // list of hosts gets the storm's use without a destination refused.
  const costly = { spendPerUseCents: 1, unmetered: undefined, maxUses: 100_000, allowedHosts: ['api.example.com'] }
  for (let count = 1; count <= 3; count++) giveGrant(costly)
  store.close()

  const answered: string[] = []
  for (let round = 1; round <= 8; round++) {
    const storm = await startStorm(STORM, path, keys.privateKey, credential)
    await storm.kill()
    // Read after `kill` has waited for the stream to close, so no printed line is missed. A line
    // cut off by the kill is left out.
    answered.push(...storm.answered())

    const reopened = new CiphertextStore(path)
    for (const [about, sql] of Object.entries(HALVES)) expect(query(reopened.db, sql).all(), about).toEqual([])
    const uses = query<{ handle_hash: string }>(reopened.db, 'SELECT handle_hash FROM v1_agent_uses').all()
    const made = new Set(uses.map(({ handle_hash }) => handle_hash))
    // The answers of all rounds are kept, so a use that is lost in a later round is found as well.
    // The reverse is allowed: a kill between the commit and the print leaves a use that nobody was
    // told of.
    expect(answered.filter((handle) => !made.has(handle))).toEqual([])
    const receipts = query(reopened.db, 'SELECT id FROM vault_agent_receipts').all()
    const chain = verifyAccountChain(reopened, 'ada', keys.publicKey)
    // Comparing the counts catches a receipt that is stored but isn't reached by the chain.
    expect(chain).toMatchObject({ ok: true, checked: receipts.length })
    reopened.close()
  }
})
