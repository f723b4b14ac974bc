/** Sends requests to a server. It runs in a thread of its own, so that sending them doesn't slow the server down. */
import { once } from 'node:events'
import { Agent } from 'node:http'
import { parentPort } from 'node:worker_threads'
import { type Sent, send } from './send.ts'

export interface Load extends Pick<Sent, 'port' | 'headers'> {
  /** Their headers take the place of those of the load. */
  requests: (Pick<Sent, 'method' | 'path' | 'body' | 'isForbidden'> & Partial<Pick<Sent, 'headers'>>)[]
  /** How many requests are under way at the same time. */
  callers: number
  /** Goes on when the server refuses a request or breaks it off. */
  takesFailures?: boolean
  /** Opens a new connection for each request, as some proxies do. */
  opensConnections?: boolean
}

/** In milliseconds. */
export interface LoadTimes {
  total: number
  /** How long each request took. */
  waits: number[]
}

parentPort?.on('message', async ({ requests, callers, takesFailures, opensConnections, ...common }: Load) => {
  const agent = new Agent({ keepAlive: !opensConnections, maxSockets: callers })
  const startedAt = performance.now()
  const waits: number[] = []
  let next = 0
  async function call() {
    while (next < requests.length) {
      const sentAt = performance.now()
      try {
        const response = await send({ agent, ...common, ...requests[next++]! })
        await once(response.resume(), 'end')
      } catch (error) {
        if (!takesFailures) throw error
      }
      waits.push(performance.now() - sentAt)
    }
  }
  await Promise.all(Array.from({ length: callers }, call))
  agent.destroy()
  parentPort?.postMessage({ total: performance.now() - startedAt, waits } satisfies LoadTimes)
})
