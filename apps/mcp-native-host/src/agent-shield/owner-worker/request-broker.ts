/**
 * Decides what becomes of an agent's request, and has the owner's browser carry it out.
 *
 * A request runs once at most: its id is on the disk before the browser is asked. An agent makes one use at a time. When the
 * result of one is lost, the login may have been filled in, so the agent has to read its recent activity before the next.
 */
import { randomUUID } from 'node:crypto'
import { isPlainObject } from '@orvane-tavra/agent-broker/field-checks'
import {
  assertTavraBridgeParams,
  assertTavraBridgeResponse,
  TAVRA_MCP_BRIDGE_METHODS,
  TAVRA_MCP_BRIDGE_VERSION,
  type TavraBridgeRequest,
} from '@orvane-tavra/tavra-mcp/bridge'
import { type AgentReply, type AgentRequest, denied, isRequestId } from '../agent-requests.ts'
import { MAX_AGENT_REQUEST_BYTES, MAX_BROKER_RESPONSE_BYTES, NATIVE_IPC_VERSION } from '../native-ipc-frame.ts'
import type { PeerGate } from './peer-gate.ts'
import type { ReplayLedger } from './replay-ledger.ts'

export interface RequestBrokerOptions<Peer extends object> {
  peerGate: PeerGate<Peer>
  /** The link to the browser extension. */
  channel: { request(message: TavraBridgeRequest): Promise<unknown> }
  replayLedger: ReplayLedger
}

/** Nobody knows what became of an `unknown` use. */
type UseState = 'pending' | 'unknown'

const REFUSED = 'Native broker request refused'
/** The worker sends the reply within a message of its own, and the bound holds for all of it. */
const MAX_REPLY_BYTES = MAX_BROKER_RESPONSE_BYTES - 256
const FIELDS = ['version', 'requestId', 'method', 'params']

export function createIsolatedRequestBroker<Peer extends object>({
  peerGate,
  channel,
  replayLedger,
}: RequestBrokerOptions<Peer>) {
  const uses = new Map<string, UseState>()

  /**
   * Returns the answer for the agent. `input` is its request as JSON, and `signal` says that nobody waits any more. Every
   * failure means that the agent is refused: its message is not for the agent.
   */
  async function handle(peer: Peer, input: string, { signal }: { signal: AbortSignal }): Promise<AgentReply> {
    // Before anything of the request is read.
    const { agentId } = await peerGate.identityFor(peer).catch(() => {
      throw new Error('Native broker peer not authorised')
    })
    const { requestId, method, params } = readRequest(input)
    const checkedParams = assertTavraBridgeParams(method, params)
    if (!(await replayLedger.consume(agentId, requestId))) throw new Error(REFUSED)

    const isUse = method === 'useCredential'
    if (signal.aborted || (isUse && uses.has(agentId))) throw new Error(REFUSED)
    const loseUse = () => {
      if (isUse) uses.set(agentId, 'unknown')
    }
    if (isUse) uses.set(agentId, 'pending')
    signal.addEventListener('abort', loseUse)
    try {
      const answer = await ask({
        kind: 'orvane-tavra-mcp-request',
        version: TAVRA_MCP_BRIDGE_VERSION,
        id: `isolated-${randomUUID()}`,
        agentId,
        method,
        params: checkedParams,
      })
      // The agent has been told that it failed, so it has to look, however well it went.
      if (signal.aborted) throw new Error('Native broker call abandoned by the native parent')
      if (!answer.ok && answer.error.code === 'USE_RESULT_UNKNOWN') loseUse()
      else if (isUse && uses.get(agentId) === 'pending') uses.delete(agentId)
      if (!answer.ok) return denied(requestId)
      const reply = replyWith(requestId, answer.result)
      if (method === 'recentActivity' && uses.get(agentId) === 'unknown') uses.delete(agentId)
      return reply
    } catch (error) {
      loseUse()
      throw error
    } finally {
      signal.removeEventListener('abort', loseUse)
    }
  }

  async function ask(request: TavraBridgeRequest) {
    const response = await channel.request(request).catch(() => {
      throw new Error(
        request.method === 'useCredential'
          ? 'Native broker use result unknown; inspect recent activity before retrying'
          : 'Native broker channel unavailable',
      )
    })
    try {
      return assertTavraBridgeResponse(response, request.id, request.method)
    } catch {
      throw new Error('Native broker response refused')
    }
  }

  return Object.freeze({
    handle,
    /** Whether the agent has to read its recent activity before another use. */
    requiresActivity: (agentId: string) => uses.get(agentId) === 'unknown',
  })
}

function readRequest(input: string): AgentRequest {
  if (Buffer.byteLength(input) > MAX_AGENT_REQUEST_BYTES) throw new Error(REFUSED)
  const request: unknown = JSON.parse(input)
  if (!isAgentRequest(request)) throw new Error(REFUSED)
  return request
}

function isAgentRequest(value: unknown): value is AgentRequest {
  if (!isPlainObject(value) || !Object.keys(value).every((name) => FIELDS.includes(name))) return false
  const { version, requestId, method, params } = value
  const isKnown = TAVRA_MCP_BRIDGE_METHODS.some((known) => known === method)
  return version === NATIVE_IPC_VERSION && isRequestId(requestId) && isKnown && isPlainObject(params)
}

function replyWith(requestId: string, result: unknown): AgentReply {
  const reply = { version: NATIVE_IPC_VERSION, requestId, ok: true, result } as const
  if (Buffer.byteLength(JSON.stringify(reply)) > MAX_REPLY_BYTES) throw new Error(REFUSED)
  return reply
}
