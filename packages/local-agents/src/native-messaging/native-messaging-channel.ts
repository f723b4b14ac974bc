/**
 * The native host's link to the browser extension that holds the unlocked vault.
 *
 * The extension speaks first and names the agents that it allows. The host answers with those that it serves, and the
 * extension confirms them. From then on the host sends requests, and the extension answers each with its id, in any order.
 * A closed channel never opens again.
 *
 * Of the requests the channel knows one thing: when the answer to a use is lost, the credential may have been used, so the
 * use never counts as merely failed.
 */
import type { Readable } from 'node:stream'
import { OrvaneTavraMcpError } from '@orvane-tavra/tavra-mcp/errors'
import { MCP_CLIENT_ID, MCP_CLIENT_NAME } from '../ids/agent-ids.ts'
import { createFrameReader, encodeFrame } from './frames.ts'

export { encodeFrame, MAX_MESSAGE_BYTES } from './frames.ts'

export interface ChannelAgent {
  readonly id: string
  readonly name: string
}

/** What the extension has confirmed. */
export interface ChannelHello {
  agentIds: string[]
  agents: ChannelAgent[]
  /** Whether the owner's vault is open. */
  unlocked: boolean
}

export interface ChannelRequest {
  id: string
  agentId: string
  method: string
}

export interface ChannelOptions {
  input?: Pick<Readable, 'on'>
  /** Gets each frame in one write. */
  output?: { write(frame: Buffer): unknown }
  /** The agents that the extension has to allow and to confirm. */
  expectedAgentIds: readonly string[]
  /** Every agent that may send requests, with the name that the owner sees. */
  agents?: readonly ChannelAgent[]
  requestTimeoutMs?: number
  timer?: (run: () => void, ms: number) => NodeJS.Timeout
  clearTimer?: (timer: NodeJS.Timeout) => void
}

interface PendingRequest {
  method: string
  resolve: (response: unknown) => void
  reject: (error: unknown) => void
  stopWaiting: () => void
}

export class NativeMessagingChannel {
  /** Called when the extension has confirmed the agents, and again when the vault was locked or unlocked. */
  onHello: ((hello: ChannelHello) => void) | undefined
  /** Called with the cause when the channel has closed because of what the extension sent. */
  onRefusal: ((cause: Error) => void) | undefined
  #connected = false
  #closed = false
  readonly #messagesIn = createFrameReader()
  readonly #pending = new Map<string, PendingRequest>()
  readonly #output
  readonly #expectedAgentIds: string[]
  readonly #agents: ChannelAgent[]
  readonly #afterTimeout: (run: () => void) => () => void

  constructor({
    input = process.stdin,
    output = process.stdout,
    expectedAgentIds,
    agents,
    requestTimeoutMs = 30_000,
    timer = setTimeout,
    clearTimer = clearTimeout,
  }: ChannelOptions) {
    const expected = sortedAgentIds(expectedAgentIds)
    if (!expected) throw new TypeError('expectedAgentIds are required')
    this.#expectedAgentIds = expected
    this.#agents = agents === undefined ? expected.map((id) => ({ id, name: id })) : checkedAgents(agents)
    this.#output = output
    this.#afterTimeout = (run) => {
      const started = timer(run, requestTimeoutMs)
      return () => clearTimer(started)
    }
    input.on('data', (chunk: Buffer) => this.#receive(chunk))
    input.on('end', () => this.close(new Error('native messaging input ended')))
    input.on('error', (error) => this.close(error))
  }

  get ready(): boolean {
    return this.#connected && !this.#closed
  }

  /** Returns the extension's whole response. Of it, only the id has been looked at. */
  async request(message: ChannelRequest): Promise<unknown> {
    const { id, agentId, method } = message
    if (!this.ready) {
      throw new OrvaneTavraMcpError('BRIDGE_UNAVAILABLE', 'Orvane Tavra browser companion is not connected')
    }
    if (typeof id !== 'string' || id === '' || this.#pending.has(id)) {
      throw new OrvaneTavraMcpError('BRIDGE_PROTOCOL_ERROR', 'Orvane Tavra bridge request id is invalid')
    }
    if (!this.#agents.some((agent) => agent.id === agentId)) {
      const refusal = 'That Orvane Tavra agent identity is not configured by the native host'
      throw new OrvaneTavraMcpError('AGENT_ID_DENIED', refusal)
    }

    const { promise, resolve, reject } = Promise.withResolvers<unknown>()
    const stopWaiting = this.#afterTimeout(() => {
      const failure = new OrvaneTavraMcpError('BRIDGE_TIMEOUT', 'Orvane Tavra browser companion did not respond')
      this.#giveUp(id, 'lost the result', failure)
    })
    this.#pending.set(id, { method, resolve, reject, stopWaiting })
    try {
      this.#send(message)
    } catch (error) {
      this.#take(id)?.reject(error)
    }
    return promise
  }

  /** Gives up every request that waits for its response. The streams stay as they are. */
  close(cause: Error = new Error('native messaging channel closed')): void {
    this.#closed = true
    const failure = cause.message || 'Orvane Tavra browser companion disconnected'
    for (const id of this.#pending.keys()) {
      const unavailable = new OrvaneTavraMcpError('BRIDGE_UNAVAILABLE', failure)
      this.#giveUp(id, 'disconnected before returning the result', unavailable)
    }
  }

  #receive(chunk: Buffer) {
    if (this.#closed) return
    try {
      for (const message of this.#messagesIn(chunk)) {
        this.#handle(Object(message))
        // `onHello` may have closed the channel.
        if (this.#closed) return
      }
    } catch (error) {
      this.close(error as Error)
      this.onRefusal?.(error as Error)
    }
  }

  /** Ignores messages of other kinds and versions. */
  #handle(message: Record<string, unknown>) {
    const { kind, version, id } = message
    if (kind === 'orvane-tavra-mcp-response' && typeof id === 'string') {
      this.#take(id)?.resolve(message)
    } else if (kind === 'orvane-tavra-mcp-extension-ready' && version === 1) {
      this.#greet(message.allowedAgentIds)
    } else if (kind === 'orvane-tavra-mcp-hello' && version === 1) {
      this.#connect(message.agentIds, message.unlocked)
    }
  }

  #greet(allowed: unknown) {
    if (!Array.isArray(allowed) || !this.#expectedAgentIds.every((id) => allowed.includes(id))) {
      throw new Error('Orvane Tavra extension does not allow every configured MCP agent identity')
    }
    const agentIds = this.#expectedAgentIds
    this.#send({ kind: 'orvane-tavra-mcp-host-hello', version: 1, agentIds, agents: this.#agents })
  }

  #connect(confirmed: unknown, unlocked: unknown) {
    const agentIds = sortedAgentIds(confirmed)
    if (agentIds?.join() !== this.#expectedAgentIds.join() || typeof unlocked !== 'boolean') {
      throw new Error('invalid Orvane Tavra bridge hello')
    }
    this.#connected = true
    this.onHello?.({ agentIds, agents: structuredClone(this.#agents), unlocked })
  }

  #send(message: unknown) {
    this.#output.write(encodeFrame(message))
  }

  /** Returns a request that waits for its response, and lets it wait no longer. */
  #take(id: string): PendingRequest | undefined {
    const request = this.#pending.get(id)
    request?.stopWaiting()
    this.#pending.delete(id)
    return request
  }

  /** Ends the wait for a response. Nobody knows then whether the extension has made a use. */
  #giveUp(id: string, whatHappened: string, failure: OrvaneTavraMcpError) {
    const request = this.#take(id)
    if (request?.method !== 'useCredential') return request?.reject(failure)
    const warning = `Orvane Tavra may already have used this credential, but the native bridge ${whatHappened}. Inspect tavra_recent_activity before any retry.`
    request.reject(new OrvaneTavraMcpError('USE_RESULT_UNKNOWN', warning))
  }
}

/** Returns the ids, each once and in one order, or null unless there are some and all are valid. */
function sortedAgentIds(value: unknown): string[] | null {
  if (!Array.isArray(value) || value.length === 0 || !value.every(isAgentId)) return null
  return [...new Set(value)].sort()
}

function checkedAgents(agents: unknown): ChannelAgent[] {
  if (!Array.isArray(agents) || agents.length === 0 || !agents.every(isAgent)) {
    throw new TypeError('agents are required')
  }
  if (new Set(agents.map(({ id }) => id)).size < agents.length) throw new TypeError('agent ids must be unique')
  return agents.map(({ id, name }) => ({ id, name }))
}

function isAgent(value: unknown): value is ChannelAgent {
  const { id, name } = Object(value)
  return isAgentId(id) && typeof name === 'string' && MCP_CLIENT_NAME.test(name)
}

function isAgentId(value: unknown): value is string {
  return typeof value === 'string' && MCP_CLIENT_ID.test(value)
}
