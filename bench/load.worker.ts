/** Sends requests to a server. It runs in a thread of its own, so that sending them doesn't slow the server down. */
import { Agent, request } from 'node:http'
import { parentPort } from 'node:worker_threads'

export interface Load {
  port: number
  method: string
  headers: Record<string, string>
  requests: { path: string; body?: string }[]
  /** How many requests are under way at the same time. */
  callers: number
}

/** In milliseconds. */
export interface LoadTimes {
  total: number
  /** How long the slowest request took. */
  longest: number
}

parentPort?.on('message', async ({ requests, callers, ...common }: Load) => {
  const agent = new Agent({ keepAlive: true, maxSockets: callers })
  const startedAt = performance.now()
  let next = 0
  let longest = 0
  async function call() {
    while (next < requests.length) {
      const sentAt = performance.now()
      await send({ agent, ...common, ...requests[next++]! })
      longest = Math.max(longest, performance.now() - sentAt)
    }
  }
  await Promise.all(Array.from({ length: callers }, call))
  agent.destroy()
  parentPort?.postMessage({ total: performance.now() - startedAt, longest } satisfies LoadTimes)
})

function send({
  body,
  ...options
}: Omit<Load, 'requests' | 'callers'> & { agent: Agent; path: string; body?: string }) {
  return new Promise<void>((resolve, reject) => {
    const sent = request({ host: '127.0.0.1', ...options }, (response) => {
      if (response.statusCode !== 200) reject(new Error(`HTTP ${response.statusCode}`))
      response.resume().on('end', resolve)
    })
    sent.on('error', reject).end(body)
  })
}
