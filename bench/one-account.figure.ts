/** How long others wait while one account, which has as much as it can have, does its worst. */
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Worker } from 'node:worker_threads'
import { aGrant } from '../apps/server/src/agents/test/records.ts'
import { createLeftoverDeletion } from '../apps/server/src/data-deletion/leftover-deletion.ts'
import { query } from '../apps/server/src/database/query.ts'
import { immediate } from '../apps/server/src/database/transaction.ts'
import { startHostedServer } from '../apps/server/src/hosted-mcp/test/hosted-server.ts'
import { CiphertextStore } from '../apps/server/src/store/ciphertext-store.ts'
import { anItem, aVault } from '../apps/server/src/store/test/records.ts'
import type { Figure } from './compare.ts'
import type { Load, LoadTimes } from './load.worker.ts'

const LONG_ITEMS = 400
const SHORT_ITEMS = 100_000
const GRANTS = 29_000
const REQUESTS = 3000

/** Stores items and their changes without a transaction for each. */
function fillVault({ db }: CiphertextStore, userId: string) {
  const { encryptedPayload } = anItem()
  const long = { ...encryptedPayload, ciphertext: 'c2VhbGVk'.repeat(100_000) }
  const saveChange = query(
    db,
    `INSERT INTO sync_changes (user_id, entity_type, entity_id, revision, record_json, created_at)
     VALUES (?, 'item', ?, 1, ?, '')`,
  )
  const saveItem = query(db, "INSERT INTO vault_items VALUES (?, 'large', ?, 1, ?, ?, '', 0)")
  immediate(db, () => {
    for (let n = 0; n < LONG_ITEMS + SHORT_ITEMS; n++) {
      const item = anItem({ id: `item-${n}`, userId, vaultId: 'large' })
      const record = JSON.stringify(n < LONG_ITEMS ? { ...item, encryptedPayload: long } : item)
      saveItem.run(item.id, userId, record, saveChange.run(userId, item.id, record).lastInsertRowid)
    }
  })
}

function giveGrants(store: CiphertextStore, ownerUserId: string) {
  immediate(store.db, () => {
    for (let n = 0; n < GRANTS; n++) {
      store.putAgentGrant(
        ownerUserId,
        aGrant({ id: `grant-${n}`, ownerUserId, target: { type: 'item', id: `item-${n}` } }),
      )
    }
  })
}

/** Sends requests from a thread of its own. `waits` completes when all are answered. */
function send(port: number, sessionToken: string, callers: number, requests: Load['requests']) {
  const worker = new Worker(new URL('./load.worker.ts', import.meta.url))
  worker.postMessage({ port, headers: { authorization: `Bearer ${sessionToken}` }, callers, requests } satisfies Load)
  const stop = () => worker.terminate()
  const waits = once(worker, 'message').then(async ([times]) => {
    await stop()
    return (times as LoadTimes).waits
  })
  return { waits, stop }
}

async function waitBeside(folder: string): Promise<number> {
  const store = new CiphertextStore(join(folder, 'vault.sqlite'))
  const server = await startHostedServer({}, store)
  const port = Number(new URL(server.url).port)
  const { accountId, sessionToken } = await server.accounts.signUp('mallory@example.org')
  store.putVault(accountId, 'large', aVault({ id: 'large', userId: accountId }))
  fillVault(store, accountId)
  giveGrants(store, accountId)
  const leftoverDeletion = createLeftoverDeletion(store.db).start()

  const plan = {
    vault: aVault({ id: 'large', userId: accountId, revision: 2 }),
    items: [],
    memberships: [],
    envelopes: [],
  }
  const worst = [
    { method: 'PUT', path: '/api/sharing/vaults/large/rotate', body: JSON.stringify({ plan }), isForbidden: true },
    { method: 'GET', path: '/api/agent/grants' },
    { method: 'GET', path: '/api/sync' },
  ]
  const mallory = send(port, sessionToken, 4, Array(1000).fill(worst).flat())
  const requests = Array.from({ length: REQUESTS }, (_, n) => {
    if (n % 2) return { method: 'GET', path: '/api/sync' }
    const record = anItem({ id: `own-${n}`, userId: server.accountId, vaultId: 'home' })
    return { method: 'PUT', path: `/api/items/${record.id}`, body: JSON.stringify({ record }) }
  })
  const half = requests.length / 2
  const beside = await send(port, server.sessionToken, 1, requests.slice(0, half)).waits
  await mallory.stop()
  store.deleteTavraData(accountId, { operationId: 'deletion', deletedAt: Date.now() })
  const afterDeletion = await send(port, server.sessionToken, 1, requests.slice(half)).waits

  leftoverDeletion.stop()
  await server.stop()
  const waits = [...beside, ...afterDeletion].sort((a, b) => a - b)
  return waits[Math.floor(0.99 * waits.length)]!
}

export const figures: Figure[] = [
  {
    name: 'how long 99 in 100 saves and syncs wait while one huge account does its worst and is deleted, to 100 ms',
    limit: 1,
    async measure() {
      const folder = mkdtempSync(join(tmpdir(), 'orvane-tavra-bench-'))
      try {
        return (await waitBeside(folder)) / 100
      } finally {
        rmSync(folder, { recursive: true })
      }
    },
  },
]
