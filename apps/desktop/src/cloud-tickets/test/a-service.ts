/** A service of cloud tickets with a real relay and real TLS. Only the vault server and the admissions are played. */
import { randomBytes } from 'node:crypto'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { onTestFinished, vi } from 'vitest'
import type { CloudTicketPolicy } from '../admission/cloud-ticket-policy.ts'
import { type CloudTicketServiceOptions, createCloudTicketService } from '../cloud-ticket-service.ts'
import { createStopEpochReader } from '../stop-epoch/stop-epoch-reader.ts'
import type { TicketAdmission } from '../ticket-admission.ts'
import { aRelay } from './a-relay.ts'
import { callThrough } from './an-agent.ts'

export const policy = { provider: 'openai', itemId: 'key' } as CloudTicketPolicy
const DAY_MS = 86_400_000

type Answer = (request: IncomingMessage, response: ServerResponse) => unknown

/** An admission that answers whatever `answer` does. */
export function anAdmission({ epoch = () => 0, lastsMs = DAY_MS }: { epoch?: () => number; lastsMs?: number } = {}) {
  const live = new Set<string>()
  const admission = {
    live,
    answer: vi.fn<Answer>((_request, response) => response.end('hello')),
    register: vi.fn(async () => {
      const id = randomBytes(8).toString('hex')
      live.add(id)
      return { id, bearer: randomBytes(32).toString('base64url'), epoch: epoch(), expiresAt: Date.now() + lastsMs }
    }),
    async handle(incoming: IncomingMessage, response: ServerResponse) {
      await admission.answer(incoming, response)
      if (!response.closed) await new Promise((done) => response.once('close', done))
    },
    revoke: vi.fn((id: string, _reason?: string) => live.delete(id)),
    discard: vi.fn(async (id: string) => live.delete(id)),
    settle: vi.fn(),
    endAll: vi.fn((_reason: string) => live.clear()),
    abortAll: vi.fn(),
    resume: vi.fn(),
    isLive: (id: string) => live.has(id),
  } satisfies TicketAdmission<unknown> & Record<string, unknown>
  return admission
}

/** A vault server that knows only the stop epoch and relay routes. */
export function aVaultServer() {
  const routes = new Set<string>()
  const state = { epoch: 0, isAway: false }
  const answer = async <Answer>(make: () => Answer) => {
    if (state.isAway) throw new Error('Vault operation unavailable.')
    return make()
  }
  return {
    state,
    routes,
    stopEpoch: vi.fn(() => answer(() => ({ version: 1 as const, epoch: state.epoch }))),
    stopEpochWait: vi.fn(async ({ since, signal }: { since: number; signal?: AbortSignal }) => {
      await vi.waitUntil(() => state.epoch > since || state.isAway || signal?.aborted, { timeout: 25_000 })
      return answer(() => ({ version: 1 as const, epoch: state.epoch }))
    }),
    createRelayRoute: vi.fn(({ expiresAt }: { expiresAt: unknown }) =>
      answer(() => {
        const routeId = randomBytes(16).toString('hex')
        routes.add(routeId)
        return { routeId, token: randomBytes(32).toString('base64url'), expiresAt: String(expiresAt) }
      }),
    ),
    deleteRelayRoute: vi.fn((id: string) =>
      answer(() => {
        routes.delete(id)
        return { version: 1 as const, deleted: true as const }
      }),
    ),
    deleteRelayRoutesForInstall: vi.fn(() =>
      answer(() => {
        const deleted = routes.size
        routes.clear()
        return { version: 1 as const, deleted }
      }),
    ),
  }
}

export async function aService(changes: Partial<CloudTicketServiceOptions<unknown>> = {}) {
  const relay = await aRelay()
  const server = aVaultServer()
  const admission = anAdmission({ epoch: () => server.state.epoch })
  const copied: string[] = []
  const vault = { isUnlocked: true }
  const service = createCloudTicketService({
    relayHost: relay.host,
    server,
    stopEpoch: createStopEpochReader(server),
    admission,
    copyProtected: async (text) => void copied.push(text),
    installId: async () => 'install',
    isUnlocked: () => vault.isUnlocked,
    WebSocketImpl: relay.WebSocketImpl,
    ...changes,
  })
  onTestFinished(service.close)

  /** Calls as the agent that has the latest ticket, or another one. */
  const call = (ticket = copied.at(-1)!) => callThrough(relay, ticket)

  return { service, relay, server, admission, copied, vault, call }
}
