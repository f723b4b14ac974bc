import { isOpaqueId } from '@orvane-tavra/agent-broker'
import { type McpErrorCode, OrvaneTavraMcpError, USE_RESULT_UNKNOWN } from '../errors.ts'
import { secureRandomUuid } from '../secure-random-uuid.ts'
import type {
  ListAccessInput,
  RecentActivityInput,
  RequestAccessInput,
  RevokeAccessInput,
  UseCredentialInput,
} from '../tools/tool-inputs.ts'
import type { ToolService } from '../tools/tool-service.ts'
import {
  assertTavraBridgeParams,
  assertTavraBridgeResponse,
  TAVRA_MCP_BRIDGE_VERSION,
  type TavraBridgeMethod,
  type TavraBridgeRequest,
  type TavraBridgeResults,
} from './bridge.ts'

export interface BridgeProxyOptions {
  /** Delivers a request to the companion, and returns its response as it came. */
  request: (message: TavraBridgeRequest) => Promise<unknown>
  /** The agent for which all calls are made. */
  agentId: string
  idFactory?: () => string
}

/** Answers one agent's tool calls by asking the companion, which has the vault open. */
export class OrvaneTavraBridgeProxyService implements ToolService {
  readonly #request
  readonly #agentId
  readonly #idFactory

  constructor({ request, agentId, idFactory = secureRandomUuid }: BridgeProxyOptions) {
    if (typeof request !== 'function') throw new Error('request is required')
    if (!isOpaqueId(agentId)) throw new Error('agentId is required')
    if (typeof idFactory !== 'function') throw new Error('idFactory is required')
    this.#request = request
    this.#agentId = agentId
    this.#idFactory = idFactory
  }

  profile() {
    return this.#call('profile')
  }

  listWebMcpTools() {
    return this.#call('listWebMcpTools')
  }

  listAccess(input?: ListAccessInput) {
    return this.#call('listAccess', input)
  }

  requestAccess(input?: RequestAccessInput) {
    return this.#call('requestAccess', input)
  }

  /** The request key stays here: over the bridge, each call has an id of its own. */
  useCredential({ requestKey, ...input }: UseCredentialInput & { requestKey?: string } = {}) {
    return this.#call('useCredential', input)
  }

  recentActivity(input?: RecentActivityInput) {
    return this.#call('recentActivity', input)
  }

  revokeAccess(input?: RevokeAccessInput) {
    return this.#call('revokeAccess', input)
  }

  async #call<Method extends TavraBridgeMethod>(method: Method, input?: object): Promise<TavraBridgeResults[Method]> {
    const params = assertTavraBridgeParams(method, input)
    const id = `mcp-bridge-${this.#idFactory()}`
    const response = await this.#deliver({
      kind: 'orvane-tavra-mcp-request',
      version: TAVRA_MCP_BRIDGE_VERSION,
      id,
      agentId: this.#agentId,
      method,
      params,
    })
    const answer = assertTavraBridgeResponse(response, id, method)
    if (answer.ok) return answer.result
    // The companion can be newer than this program, and know other codes.
    throw new OrvaneTavraMcpError(answer.error.code as McpErrorCode, answer.error.message)
  }

  async #deliver(message: TavraBridgeRequest): Promise<unknown> {
    try {
      return await this.#request(message)
    } catch (error) {
      // The request may have arrived, and the credential may have been used.
      if (message.method === 'useCredential') throw new OrvaneTavraMcpError('USE_RESULT_UNKNOWN', USE_RESULT_UNKNOWN)
      throw error
    }
  }
}
