/*
 * Measures how long one account waits while the server makes a checkpoint of another account's
 * 100,000 receipts. The server runs in this thread on a database file, so work that holds the
 * event loop delays every other request. The load comes from a worker thread, which keeps its own
 * time while this one is busy. Rounds of requests repeat until the checkpoint is answered, and the
 * slowest request of them all becomes the figure.
 */
import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Worker } from 'node:worker_threads'
import { anAccountService } from '../apps/server/src/accounts/test/an-account-service.ts'
import { createReceiptWriter } from '../apps/server/src/agents/evidence/receipts/receipt-writer.ts'
import { aReceipt, aSigner } from '../apps/server/src/agents/evidence/receipts/test/sample-receipts.ts'
import { immediate } from '../apps/server/src/database/transaction.ts'
import { createOrvaneTavraServer } from '../apps/server/src/server.ts'
import { CiphertextStore } from '../apps/server/src/store/ciphertext-store.ts'
import type { Figure } from './compare.ts'
import type { Load, LoadTimes } from './load.worker.ts'

const RECEIPTS = 100_000

/** Bob reads his vault again and again while Ada's checkpoint is made. Returns how long his slowest request took. */
async function longestWaitMs(): Promise<number> {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-tavra-bench-'))
  const store = new CiphertextStore(join(folder, 'vault.sqlite'))
  const { service, signUp, close } = anAccountService({ store })
  const [ada, bob] = [await signUp('ada@example.org'), await signUp('bob@example.org')]

  // The writer and the server get the same signer, so the checkpoint is signed by the one that
  // signed the receipts.
  const receiptSigner = aSigner()
  const write = createReceiptWriter({ receipts: store, signer: receiptSigner })
  // One transaction around all writes means one commit; a commit for each of the 100,000 receipts
  // would make the setup far slower.
  immediate(store.db, () => {
    for (let count = 0; count < RECEIPTS; count++) write(aReceipt(randomUUID(), { ownerUserId: ada.accountId }))
  })

  const server = createOrvaneTavraServer(store, { auth: { mode: 'accounts', accounts: service }, receiptSigner })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const { port } = server.address() as AddressInfo
  const worker = new Worker(new URL('./load.worker.ts', import.meta.url))
  const headers = { authorization: `Bearer ${bob.sessionToken}` }
  // A round is 20 requests, shared by two callers.
  const requests = Array.from({ length: 20 }, () => ({ method: 'GET', path: '/api/sync' }))
  async function readAsBob() {
    worker.postMessage({ port, headers, callers: 2, requests } satisfies Load)
    const [times] = await once(worker, 'message')
    return Math.max(...(times as LoadTimes).waits)
  }

  // This round's result is dropped: it pays for the start of the worker and the first requests,
  // which would otherwise count as waiting.
  await readAsBob()
  let isAnswered = false
  const checkpoint = fetch(`http://127.0.0.1:${port}/api/v1/agent-use/checkpoint`, {
    headers: { authorization: `Bearer ${ada.sessionToken}` },
  }).finally(() => {
    // Set on failure too, or the loop below would never end. The error itself comes out where
    // `checkpoint` is awaited.
    isAnswered = true
  })
  let longest = 0
  // The flag is read only between rounds, so at least one round runs, and the last one counts in
  // full even if the answer arrives in its midst.
  while (!isAnswered) longest = Math.max(longest, await readAsBob())
  const { size } = (await (await checkpoint).json()) as { size?: number }
  // A checkpoint of fewer receipts would be quicker to make and flatter the figure.
  if (size !== RECEIPTS) throw new Error('the checkpoint is not that of all receipts')

  await worker.terminate()
  // Connections that are kept alive would hold the server open, so they are closed by force before
  // the store and its folder go.
  server.close().closeAllConnections()
  close()
  rmSync(folder, { recursive: true })
  return longest
}

export const figures: Figure[] = [
  {
    name: 'how long others wait while the checkpoint of 100,000 receipts is made, to 100 ms',
    limit: 1,
    // In units of 100 ms: a longest wait of 80 ms gives 0.8 and keeps the limit, 250 ms gives 2.5
    // and breaks it.
    measure: async () => (await longestWaitMs()) / 100,
  },
]
