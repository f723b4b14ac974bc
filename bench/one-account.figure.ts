/** How long others wait while the worst accounts send all requests that there are, and one of them is deleted. */
import { fork } from 'node:child_process'
import { once } from 'node:events'
import { fileURLToPath } from 'node:url'
import { Worker } from 'node:worker_threads'
import { anItem } from '../apps/server/src/store/test/records.ts'
import type { Figure } from './compare.ts'
import { everyRequest } from './every-request.ts'
import type { Load, LoadTimes } from './load.worker.ts'
import type { Started } from './worst-accounts.process.ts'

const CALLERS = 100
const REQUESTS = 4000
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

async function startServer(accounts: number) {
  const file = fileURLToPath(new URL('./worst-accounts.process.ts', import.meta.url))
  const child = fork(file, [String(accounts)], { execArgv: ['--max-old-space-size=1024'] })
  const [started] = (await once(child, 'message')) as [Started]
  const gone = once(child, 'exit').then(() => {
    throw new Error('the server is gone')
  })
  gone.catch(() => {})

  async function end(): Promise<number> {
    child.send('end')
    const [mostMemory] = await once(child, 'message')
    return mostMemory
  }
  return { ...started, gone, end, deleteOne: () => child.send('delete') }
}

/** Returns how long somebody else's requests take, in milliseconds, and the most memory that the server uses. */
async function sufferFrom(accounts: number) {
  const { port, worst, ada, gone, deleteOne, end } = await startServer(accounts)
  const own = Array.from({ length: REQUESTS }, (_, n) => {
    if (n % 2) return { method: 'GET', path: '/api/sync' }
    const record = anItem({ id: `own-${n}`, userId: ada.userId, vaultId: 'home' })
    return { method: 'PUT', path: `/api/items/${record.id}`, body: JSON.stringify({ record }) }
  })
  const headers = { authorization: `Bearer ${ada.session}` }
  const part = async (n: number, opensConnections = false) => {
    const requests = own.slice((n * REQUESTS) / 4, ((n + 1) * REQUESTS) / 4)
    return Promise.race([send({ port, headers, callers: 1, opensConnections, requests }).waits, gone])
  }

  const all = worst.map(everyRequest)
  const flood = (requests: Load['requests'], opensConnections = false) =>
    send({ port, headers: {}, callers: CALLERS, takesFailures: true, opensConnections, requests })
  const requests = Array(100)
    .fill(all.flatMap((each) => each.requests))
    .flat()
  const waits: number[] = []
  for (const opensConnections of [false, true]) {
    const flooding = flood(requests, opensConnections)
    waits.push(...(await part(Number(opensConnections), opensConnections)))
    await flooding.stop()
  }
  const ending = flood(all[0]!.last)
  const last = await part(2)
  await ending.stop()
  deleteOne()
  last.push(...(await part(3)))
  waits.push(...last)
  waits.sort((a, b) => a - b)
  return { waitMs: waits[Math.floor(0.99 * waits.length)]!, longestAtEndMs: Math.max(...last), mostMemory: await end() }
}

/** All figures of so many accounts are of one run, which takes a minute. */
const suffered = new Map<number, ReturnType<typeof sufferFrom>>()
function measure(accounts: number) {
  const run = suffered.get(accounts) ?? sufferFrom(accounts)
  suffered.set(accounts, run)
  return run
}

export const figures: Figure[] = [
  [1, 'one huge account does its worst'],
  [10, 'ten huge accounts do their worst'],
].flatMap(([accounts, what]): Figure[] => [
  {
    name: `how long 99 in 100 saves and syncs wait while ${what}, to 100 ms`,
    limit: 1,
    measure: async () => (await measure(Number(accounts))).waitMs / 100,
  },
  {
    name: `the longest wait while ${what}, then stops its agents and is deleted, to half a second`,
    limit: 1,
    measure: async () => (await measure(Number(accounts))).longestAtEndMs / 500,
  },
  {
    name: `the memory of the server while ${what}, to a gigabyte`,
    limit: 1.5,
    measure: async () => (await measure(Number(accounts))).mostMemory / GIGABYTE,
  },
])
