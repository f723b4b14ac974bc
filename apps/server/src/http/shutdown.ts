import type { Server } from 'node:http'

export interface Worker {
  stop(): void
  /** Completes when the work that was under way is done. */
  drain?(): Promise<unknown>
}

/** How long open requests may still take. */
const LAST_REQUESTS_MS = 8000

interface ShutdownOptions {
  servers: readonly Server[]
  workers: readonly Worker[]
  process?: {
    once(signal: 'SIGTERM' | 'SIGINT', handler: () => void): unknown
    exit(status: number): void
    exitCode?: number | string | null
  }
  log?: (message: string, error?: unknown) => void
  timeoutMs?: number
  forceExitMs?: number
}

/**
 * Stops everything in order on the first SIGTERM or SIGINT, and returns the function that does it.
 *
 * A second signal of the same kind finds no handler any more and ends the process at once. Both time limits together
 * stay below the 10 seconds after which supervisors kill a process, so that work that can't finish is reported as a
 * failure.
 */
export function installGracefulShutdown({
  servers,
  workers,
  process = globalThis.process,
  log = console.error,
  timeoutMs = LAST_REQUESTS_MS,
  forceExitMs = 1000,
}: ShutdownOptions): () => Promise<void> {
  const limitsHold = [timeoutMs, forceExitMs].every((limit) => Number.isSafeInteger(limit) && limit >= 1)
  if (!Array.isArray(servers) || servers.length === 0 || !Array.isArray(workers) || !limitsHold) {
    throw new TypeError('shutdown needs servers and workers')
  }

  let stopping: Promise<void> | undefined
  function stop() {
    stopping ??= shutDown()
    return stopping
  }
  process.once('SIGTERM', stop)
  process.once('SIGINT', stop)
  return stop

  async function shutDown() {
    const failures: unknown[] = []
    async function attempt(step: () => unknown) {
      try {
        await step()
      } catch (error) {
        failures.push(error)
      }
    }

    // Both timers keep the process alive on purpose: work that never ends must not look like success.
    let lastTimer: NodeJS.Timeout | undefined
    const deadline = setTimeout(() => {
      log('Orvane Tavra graceful shutdown timed out')
      for (const server of servers) void attempt(() => server.closeAllConnections())
      lastTimer = setTimeout(() => process.exit(1), forceExitMs)
    }, timeoutMs)

    for (const worker of workers) void attempt(() => worker.stop())
    await Promise.all(servers.map((server) => attempt(() => closeServer(server))))
    await Promise.all(workers.map((worker) => attempt(() => worker.drain?.())))

    clearTimeout(deadline)
    for (const failure of failures) log('Orvane Tavra graceful shutdown failed', failure)
    if (lastTimer) {
      // The process now ends by itself. The last timer ends it only if something still keeps it alive.
      process.exitCode = 1
      lastTimer.unref()
    } else {
      process.exit(failures.length > 0 ? 1 : 0)
    }
  }
}

/**
 * Closes the servers once their open requests are answered. Requests that take too long are broken off, so that no
 * client can keep a server from closing.
 */
export async function closeServers(servers: readonly Server[]): Promise<void> {
  const deadline = setTimeout(() => {
    for (const server of servers) server.closeAllConnections()
  }, LAST_REQUESTS_MS)
  await Promise.all(servers.map(closeServer)).finally(() => clearTimeout(deadline))
}

/**
 * Accepts no new connections, and completes when every open request is answered. A server that isn't listening is
 * closed too, since another server may hand it requests: what waits for its end must hear of it.
 */
export function closeServer(server: Server): Promise<void> {
  return new Promise((resolve, reject) => {
    server.close((error?: NodeJS.ErrnoException) => {
      if (error && error.code !== 'ERR_SERVER_NOT_RUNNING') reject(error)
      else resolve()
    })
  })
}
