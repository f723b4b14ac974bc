/** How long others wait while the worst accounts send all requests that there are, and one of them is deleted. */
import { fork } from 'node:child_process'
import { once } from 'node:events'
import { setTimeout as wait } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { Worker } from 'node:worker_threads'
import { anItem } from '../apps/server/src/store/test/records.ts'
import type { Figure } from './compare.ts'
import { everyRequest } from './every-request.ts'
import type { Load, LoadTimes } from './load.worker.ts'
import type { Started } from './worst-accounts.process.ts'

const CALLERS = 100
/** How many of the other person's requests are sent at a time. */
const PART = 200
const GIGABYTE = 1_000_000_000

/** Sends requests from a thread of its own, and returns how long each took. */
async function send(load: Load): Promise<number[]> {
  const worker = new Worker(new URL('./load.worker.ts', import.meta.url))
  worker.postMessage(load)
  const [times] = (await once(worker, 'message')) as [LoadTimes]
  await worker.terminate()
  return times.waits
}

async function startServer(accounts: number) {
  const file = fileURLToPath(new URL('./worst-accounts.process.ts', import.meta.url))
  const child = fork(file, [String(accounts)], { execArgv: ['--max-old-space-size=1024'] })
  const [started] = (await once(child, 'message')) as [Started]

  async function end(): Promise<number> {
    child.send('memory')
    const [mostMemory] = await once(child, 'message')
    child.disconnect()
    return mostMemory
  }
  return { ...started, end, deleteOne: () => child.send('delete') }
}

/** Returns how long somebody else's requests take, in milliseconds, and the most memory that the server uses. */
async function sufferFrom(accounts: number) {
  const { port, worst, ada, deleteOne, end } = await startServer(accounts)
  let saved = 0
  const own = () =>
    Array.from({ length: PART }, (_, n) => {
      if (n % 2) return { method: 'GET', path: '/api/sync' }
      const record = anItem({ id: `own-${saved++}`, userId: ada.userId, vaultId: 'home' })
      return { method: 'PUT', path: `/api/items/${record.id}`, body: JSON.stringify({ record }) }
    })

  /** Sends requests over connections that are kept, and as many over a new one for each. */
  async function overBoth(load: () => Omit<Load, 'port'>): Promise<number[]> {
    const all = [false, true].map((opensConnections) => send({ ...load(), port, opensConnections }))
    return (await Promise.all(all)).flat()
  }

  async function waitsDuring(others: Promise<unknown>): Promise<number[]> {
    const waits: number[] = []
    let isDone = false
    const noteEnd = () => {
      isDone = true
    }
    others.then(noteEnd, noteEnd)
    const headers = { authorization: `Bearer ${ada.session}` }
    while (!isDone) waits.push(...(await overBoth(() => ({ headers, callers: 1, requests: own() }))))
    return waits
  }

  const all = worst.map(everyRequest)
  const flood = (requests: Load['requests']) =>
    overBoth(() => ({ headers: {}, callers: CALLERS / 2, takesFailures: true, requests }))
  const waits = await waitsDuring(flood(all.flatMap(({ requests }) => requests)))
  const atEnd = await waitsDuring(flood(all[0]!.last))
  deleteOne()
  atEnd.push(...(await waitsDuring(wait(1000))))
  waits.push(...atEnd)
  waits.sort((a, b) => a - b)
  return {
    waitMs: waits[Math.floor(0.99 * waits.length)]!,
    longestAtEndMs: Math.max(...atEnd),
    mostMemory: await end(),
  }
}

/** All figures of so many accounts are of one run, which takes minutes. */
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
