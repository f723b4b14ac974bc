import { once } from 'node:events'
import { createServer, type RequestListener, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { json } from 'node:stream/consumers'
import { Worker } from 'node:worker_threads'
import { corsHeadersFor } from '../apps/server/src/http/answers.ts'
import { createOrvaneTavraServer } from '../apps/server/src/server.ts'
import { CiphertextStore } from '../apps/server/src/store/ciphertext-store.ts'
import { anItem, aVault } from '../apps/server/src/store/test/records.ts'
import { type Figure, longestTaskDuring, median } from './compare.ts'
import type { Load, LoadTimes } from './load.worker.ts'

const TOKEN = 'token-of-the-bench'
/** Those of every answer. Sending them takes a twentieth of a request. */
const HEADERS = {
  ...corsHeadersFor('http://localhost:4173'),
  'content-type': 'application/json; charset=utf-8',
  'cache-control': 'no-store',
}
const headers = { authorization: `Bearer ${TOKEN}`, 'x-orvane-tavra-user': 'ada' }

/** Sends the same requests to our server and to `floor`, a bare handler that does only what is necessary, in turns. */
async function compare(
  store: CiphertextStore,
  floor: RequestListener,
  loadOf: (turn: number) => Pick<Load, 'callers' | 'requests'>,
) {
  const worker = new Worker(new URL('./load.worker.ts', import.meta.url))
  const ours = createOrvaneTavraServer(store, { auth: { mode: 'dev-token', token: TOKEN } })
  const bare = createServer(floor)
  let turn = 0
  const timeOf = async (server: Server) => {
    const { port } = server.address() as AddressInfo
    worker.postMessage({ port, headers, ...loadOf(turn++) } satisfies Load)
    const [times] = await once(worker, 'message')
    return (times as LoadTimes).total
  }
  for (const server of [ours, bare]) await once(server.listen(0, '127.0.0.1'), 'listening')

  const ratios: number[] = []
  for (let round = 0; round < 26; round++) {
    const [first, second] = round % 2 ? [ours, bare] : [bare, ours]
    const times = new Map([[first, await timeOf(first)]]).set(second, await timeOf(second))
    // The first rounds warm both up.
    if (round > 1) ratios.push(times.get(ours)! / times.get(bare)!)
  }
  // Measured separately, since measuring it keeps the thread busy.
  const longestTaskMs = await longestTaskDuring(() => timeOf(ours))

  await worker.terminate()
  for (const server of [ours, bare]) server.close().closeAllConnections()
  store.close()
  return { ratio: median(ratios), longestTaskMs }
}

/** 16 callers store new items. The floor parses each body, runs the same transaction and sends the same answer. */
function putItems() {
  const store = new CiphertextStore()
  store.putVault('ada', 'ada-home', aVault())
  return compare(
    store,
    async (request, response) => {
      const { record } = (await json(request)) as { record: ReturnType<typeof anItem> }
      const answer = JSON.stringify(store.putItem('ada', record.id, record))
      response.writeHead(200, HEADERS).end(answer, 'latin1')
    },
    (turn) => {
      const requests = Array.from({ length: 3000 }, (_, i) => {
        const id = `item-${turn}-${i}`
        return { method: 'PUT', path: `/api/items/${id}`, body: JSON.stringify({ record: anItem({ id }) }) }
      })
      return { callers: 16, requests }
    },
  )
}

/** One device reads 10,000 items in three versions each. The floor writes them in one piece. */
function readFeed() {
  const store = new CiphertextStore()
  store.putVault('ada', 'ada-home', aVault())
  for (let revision = 1; revision <= 3; revision++) {
    for (let i = 0; i < 10_000; i++) {
      store.putItem('ada', `item-${i}`, anItem({ id: `item-${i}`, revision }), revision - 1)
    }
  }
  return compare(
    store,
    (_request, response) => response.end([...store.syncText('ada')].join('')),
    () => ({ callers: 1, requests: [{ method: 'GET', path: '/api/sync' }] }),
  )
}

let longestWaitMs = Number.NaN

export const figures: Figure[] = [
  {
    name: 'store items for 16 callers, to a bare handler with the same transaction',
    // A dozen small checks: who calls, whose turn it is, whether the record has its form. None takes a fiftieth.
    limit: 1.35,
    measure: async () => (await putItems()).ratio,
  },
  {
    name: 'answer a feed of 30,000 changes, to writing it in one piece',
    limit: 1.2,
    async measure() {
      const { ratio, longestTaskMs } = await readFeed()
      longestWaitMs = longestTaskMs
      return ratio
    },
  },
  { name: 'how long others wait meanwhile, to 100 ms', limit: 1, measure: async () => longestWaitMs / 100 },
]
