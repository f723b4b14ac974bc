/** A service of cloud tickets with a real relay and real TLS. Only the vault server and the admissions are played. */
import { createHash, randomBytes, X509Certificate } from 'node:crypto'
import { type IncomingMessage, request, type ServerResponse } from 'node:http'
import { connect, type TLSSocket } from 'node:tls'
import { relayStream } from '@orvane-tavra/tavra-agent/relay-stream'
import { parseTicket } from '@orvane-tavra/tavra-agent/ticket'
import { onTestFinished, vi } from 'vitest'
import type { CloudTicketPolicy } from '../admission/cloud-ticket-policy.ts'
import { type CloudTicketServiceOptions, createCloudTicketService } from '../cloud-ticket-service.ts'
import { createStopEpochReader } from '../stop-epoch/stop-epoch-reader.ts'
import type { TicketAdmission } from '../ticket-admission.ts'
import { aRelay } from './a-relay.ts'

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
    revoke: vi.fn((id: string) => live.delete(id)),
    discard: vi.fn(async (id: string) => live.delete(id)),
    settle: vi.fn(),
    endAll: vi.fn(() => live.clear()),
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

  /** Comes in as the agent that has the latest ticket, or another one. */
  async function enter(text = copied.at(-1)!): Promise<TLSSocket> {
    const { routeId, pin } = parseTicket(text)
    const stream = relayStream(relay.openAgentSocket(routeId))
    const session = connect({ socket: stream, rejectUnauthorized: false, minVersion: 'TLSv1.3' })
    session.on('error', () => {})
    await new Promise((done, fail) => {
      session.once('secureConnect', done)
      stream.once('error', fail)
      session.once('close', () => fail(new Error('the session was closed')))
    })
    const { publicKey } = new X509Certificate(session.getPeerCertificate().raw)
    const shown = createHash('sha256')
      .update(publicKey.export({ type: 'spki', format: 'der' }))
      .digest()
    if (!shown.equals(pin)) throw new Error('another key than the one in the ticket')
    return session
  }

  async function call(text?: string, headers: Record<string, string> = {}): Promise<IncomingMessage> {
    const session = await enter(text)
    return new Promise((done, fail) => {
      const sent = request({ createConnection: () => session, headers: { connection: 'close', ...headers } }, done)
      sent.on('error', fail).end()
    })
  }

  return { service, relay, server, admission, copied, vault, enter, call }
}

export async function textOf(answer: IncomingMessage): Promise<string> {
  return Buffer.concat(await answer.toArray()).toString()
}
