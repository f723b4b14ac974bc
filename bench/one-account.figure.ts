/** How long others wait while the worst account sends all requests that there are, and is deleted. */
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { Worker } from 'node:worker_threads'
import { anAccountService } from '../apps/server/src/accounts/test/an-account-service.ts'
import { aSigner } from '../apps/server/src/agents/evidence/receipts/test/sample-receipts.ts'
import { LongLogError } from '../apps/server/src/data-deletion/long-logs.ts'
import { CiphertextStore } from '../apps/server/src/store/ciphertext-store.ts'
import { anItem, aVault } from '../apps/server/src/store/test/records.ts'
import { startTestServer } from '../apps/server/test/test-server.ts'
import type { Figure } from './compare.ts'
import { CSRF_KEY, everyRequest, ORIGIN } from './every-request.ts'
import type { Load, LoadTimes } from './load.worker.ts'
import { AGENT, fillWorstAccount, ONE } from './worst-account.ts'

const CALLERS = 100
const REQUESTS = 3000
const GIGABYTE = 1_000_000_000

/** Sends requests from a thread of its own. `waits` completes when all are answered. */
function send(load: Load) {
  const worker = new Worker(new URL('./load.worker.ts', import.meta.url))
  worker.postMessage(load)
  const stop = () => worker.terminate()
  const waits = once(worker, 'message').then(async ([times]) => {
    await stop()
    return (times as LoadTimes).waits
  })
  return { waits, stop }
}

async function startServer(folder: string) {
  const store = new CiphertextStore(join(folder, 'vault.sqlite'))
  const accounts = anAccountService({ store })
  const hosted = { remoteMcp: true, publicOrigin: 'https://vault.example' }
  const v1 = { origin: ORIGIN, csrfKey: CSRF_KEY }
  const auth = { mode: 'accounts', accounts: accounts.service, devOutbox: accounts.outbox, v1, ...hosted } as const
  const options = { receiptSigner: aSigner(), webOrigin: ORIGIN, cloudTickets: true }
  const server = await startTestServer({ store, auth, ...options })
  return { server, store, accounts }
}

async function deleteVaultData(store: CiphertextStore, accountId: string) {
  for (;;) {
    try {
      return store.deleteTavraData(accountId, { operationId: 'deletion', deletedAt: Date.now() })
    } catch (error) {
      if (!(error instanceof LongLogError)) throw error
      await wait(50)
    }
  }
}

/** Returns how many milliseconds 99 in 100 requests of somebody else take, and the most memory that the process uses. */
async function sufferFromWorstAccount() {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-tavra-bench-'))
  const { server, store, accounts } = await startServer(folder)
  const { accountId: userId, sessionToken: session } = await accounts.signUp('mallory@example.org')
  const owner = { accountId: userId, fresh: true }
  const { agentCredentials } = accounts.service
  const { credential: agent } = agentCredentials.issue(owner, { agentId: AGENT, label: 'Laptop', channel: 'cli' })
  store.db.exec(`UPDATE v1_agents SET agent_uid = '${ONE}'; UPDATE v1_agent_credentials SET agent_uid = '${ONE}'`)
  fillWorstAccount(store, userId, accounts.clock.now())

  const ada = await accounts.signUp('ada@example.org')
  store.putVault(ada.accountId, 'home', aVault({ id: 'home', userId: ada.accountId }))
  const common = { port: server.port, headers: { authorization: `Bearer ${ada.sessionToken}` }, callers: 1 }
  const own = Array.from({ length: REQUESTS }, (_, n) => {
    if (n % 2) return { method: 'GET', path: '/api/sync' }
    const record = anItem({ id: `own-${n}`, userId: ada.accountId, vaultId: 'home' })
    return { method: 'PUT', path: `/api/items/${record.id}`, body: JSON.stringify({ record }) }
  })
  const part = (n: number) =>
    send({ ...common, requests: own.slice((n * REQUESTS) / 3, ((n + 1) * REQUESTS) / 3) }).waits

  let mostMemory = 0
  const watch = setInterval(() => {
    mostMemory = Math.max(mostMemory, process.memoryUsage().rss)
  }, 100)
  const { requests, last } = everyRequest({ userId, session, agent })
  const worst = { port: server.port, headers: {}, callers: CALLERS, takesFailures: true }
  const mallory = send({ ...worst, requests: Array(100).fill(requests).flat() })
  const waits = await part(0)
  await mallory.stop()
  const end = send({ ...worst, requests: last })
  waits.push(...(await part(1)))
  await end.stop()
  const deletion = deleteVaultData(store, userId)
  waits.push(...(await part(2)))
  await deletion

  clearInterval(watch)
  accounts.service.close()
  await server.stop()
  rmSync(folder, { recursive: true })
  waits.sort((a, b) => a - b)
  return { waitMs: waits[Math.floor(0.99 * waits.length)]!, mostMemory }
}

/** Both figures are of one run, which takes a minute. */
let suffered: ReturnType<typeof sufferFromWorstAccount> | undefined
function measure() {
  suffered ??= sufferFromWorstAccount()
  return suffered
}

export const figures: Figure[] = [
  {
    name: 'how long 99 in 100 saves and syncs wait while one huge account does its worst and is deleted, to 100 ms',
    limit: 1,
    measure: async () => (await measure()).waitMs / 100,
  },
  {
    name: 'the memory of the server and of its callers while one huge account does its worst, to a gigabyte',
    limit: 1.5,
    measure: async () => (await measure()).mostMemory / GIGABYTE,
  },
]
