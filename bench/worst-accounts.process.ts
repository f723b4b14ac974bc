/** The vault server with some of the worst accounts there are, in a process of its own: it gets no more than a gigabyte. */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { anAccountService } from '../apps/server/src/accounts/test/an-account-service.ts'
import { aSigner } from '../apps/server/src/agents/evidence/receipts/test/sample-receipts.ts'
import { createConnectionTokens } from '../apps/server/src/hosted-mcp/authorisation/tokens/connection-tokens.ts'
import { CiphertextStore } from '../apps/server/src/store/ciphertext-store.ts'
import { aVault } from '../apps/server/src/store/test/records.ts'
import { startTestServer } from '../apps/server/test/test-server.ts'
import { CSRF_KEY, ORIGIN, type WorstCallers } from './every-request.ts'
import { AGENT, fillWorstAccount } from './worst-account.ts'

export interface Started {
  port: number
  worst: WorstCallers[]
  /** The session of somebody else. */
  ada: { userId: string; session: string }
}

/**
 * Connection tokens are issued for /mcp below this origin, and the server starts with the same
 * origin, so the two stay in step.
 */
const PUBLIC_ORIGIN = 'https://vault.example'
const HOUR_MS = 60 * 60_000

const folder = mkdtempSync(join(tmpdir(), 'orvane-tavra-bench-'))
const store = new CiphertextStore(join(folder, 'vault.sqlite'))
const accounts = anAccountService({ store, now: Date.now })
const tokens = createConnectionTokens(store.db, Date.now, `${PUBLIC_ORIGIN}/mcp`)

/** The first one has as much as possible, and the others a tenth of its vaults and its log. */
async function aWorstAccount(n: number): Promise<WorstCallers> {
  // Padding n to twelve digits keeps the shape of a UUID and gives each account its own id: n = 3
  // ends in 000000000003.
  const one = `11111111-1111-4111-8111-${String(n).padStart(12, '0')}`
  const { accountId: userId, sessionToken: session } = await accounts.signUp(`mallory-${n}@example.org`)
  const owner = { accountId: userId, fresh: true }
  const agent = accounts.service.agentCredentials.issue(owner, { agentId: AGENT, label: 'Laptop', channel: 'cli' })
  // Issuing takes no agent_uid, so the known id is written over what these tables hold for the
  // account. The credential inserted below carries the same id.
  for (const table of ['v1_agents', 'v1_agent_credentials']) {
    store.db.prepare(`UPDATE ${table} SET agent_uid = ? WHERE account_id = ?`).run(one, userId)
  }
  const connect = `
    INSERT INTO v1_agent_credentials (credential_id, account_id, agent_id, agent_uid, label, secret_hash, created_at,
      expires_at, stop_epoch_at_issue, channel)
    VALUES (?, ?, ?, ?, 'App', x'', 0, ?, 0, 'mcp')`
  const credentialId = `app-${one}`
  // Written straight into the table with an empty secret hash, and valid for an hour from now. The
  // token issued next names this row by its credentialId.
  store.db.prepare(connect).run(credentialId, userId, AGENT, one, Date.now() + HOUR_MS)
  const { access_token: connection } = tokens.issue({
    ...{ client_id: 'client', account_id: userId, credential_id: credentialId },
    ...{ audience: `${PUBLIC_ORIGIN}/mcp`, cnf_jkt: null },
  })
  const part = n === 0 ? 1 : 0.1
  fillWorstAccount(store, { userId, one, part, now: Date.now() })
  return { userId, one, part, session, agent: agent.credential, connection }
}

const worst: WorstCallers[] = []
// Without an argument Number gives NaN, the comparison is false at once, and worst stays empty.
for (let n = 0; n < Number(process.argv[2]); n++) worst.push(await aWorstAccount(n))
const ada = await accounts.signUp('ada@example.org')
store.putVault(ada.accountId, 'home', aVault({ id: 'home', userId: ada.accountId }))

const v1 = { origin: ORIGIN, csrfKey: CSRF_KEY }
const hosted = { remoteMcp: true, publicOrigin: PUBLIC_ORIGIN }
const auth = { mode: 'accounts', accounts: accounts.service, devOutbox: accounts.outbox, v1, ...hosted } as const
const server = await startTestServer({ store, auth, receiptSigner: aSigner(), webOrigin: ORIGIN, cloudTickets: true })

let mostMemory = 0
// A peak shorter than 50 ms can slip between two samples. Unref keeps the timer alone from holding
// the process open.
setInterval(() => {
  mostMemory = Math.max(mostMemory, process.memoryUsage.rss())
}, 50).unref()

// 'delete' removes the full-sized account and sends nothing back. The other message is answered
// with the highest resident size sampled so far, in bytes.
process.on('message', (wanted: 'delete' | 'memory') => {
  if (wanted === 'delete') accounts.service.deleteAccount(worst[0]!.userId)
  else process.send!(mostMemory)
})
// Exits explicitly, because the listening server would keep the process alive after its parent has
// gone.
process.on('disconnect', () => {
  rmSync(folder, { recursive: true })
  process.exit()
})
// Goes out last, when the accounts are filled, the server has started and both listeners are in
// place, so the parent can act on it at once.
process.send!({ port: server.port, worst, ada: { userId: ada.accountId, session: ada.sessionToken } } satisfies Started)
