/** What may be asked of the companion: seven methods, each with its own parameters. Anything else is refused. */

import { isOpaqueId, isPlainObject } from '@orvane-tavra/agent-broker'
import { OrvaneTavraMcpError } from '../errors.ts'
import { assertPurpose, requestedOrigin } from '../input-rules.ts'

export const TAVRA_MCP_BRIDGE_VERSION = 1

export const TAVRA_MCP_BRIDGE_METHODS = Object.freeze([
  'profile',
  'listWebMcpTools',
  'listAccess',
  'requestAccess',
  'useCredential',
  'recentActivity',
  'revokeAccess',
] as const)
export type TavraBridgeMethod = (typeof TAVRA_MCP_BRIDGE_METHODS)[number]

/** The parameters of each method, as they travel on. */
export interface TavraBridgeParams {
  profile: Record<string, never>
  listWebMcpTools: Record<string, never>
  listAccess: { includeInactive?: boolean }
  /** `site` is an origin. */
  requestAccess: { site: string; purpose: string; operation: 'use' }
  useCredential: { operationHandle: string } | { grantId: string; itemId: string }
  recentActivity: { limit?: number }
  revokeAccess: { grantId: string }
}

export interface TavraBridgeRequest<Method extends TavraBridgeMethod = TavraBridgeMethod> {
  kind: 'orvane-tavra-mcp-request'
  version: typeof TAVRA_MCP_BRIDGE_VERSION
  id: string
  /** For whom the call is made: one of the agents that the owner's computer serves. */
  agentId: string
  method: Method
  params: TavraBridgeParams[Method]
}

type Given = Record<string, unknown>

/** A parameter that is null counts as absent. */
const PARAM_RULES: { [Method in TavraBridgeMethod]: (given: Given) => TavraBridgeParams[Method] } = {
  profile(given) {
    assertOnly([], given, 'profile takes no arguments')
    return {}
  },

  listWebMcpTools(given) {
    assertOnly([], given, 'listWebMcpTools takes no arguments')
    return {}
  },

  listAccess(given) {
    const refusal = 'listAccess accepts only includeInactive'
    assertOnly(['includeInactive'], given, refusal)
    const { includeInactive } = given
    if (isAbsent(includeInactive)) return {}
    if (typeof includeInactive !== 'boolean') throw invalidInput(refusal)
    return { includeInactive }
  },

  requestAccess(given) {
    assertOnly(['site', 'purpose', 'operation'], given, 'requestAccess accepts only site, purpose, and operation')
    const { site, purpose, operation } = given
    if (operation !== 'use') throw invalidInput('operation must be "use"')
    const origin = requestedOrigin(site)
    assertPurpose(purpose)
    return { site: origin, purpose, operation }
  },

  useCredential(given) {
    assertOnly(['grantId', 'itemId', 'operationHandle'], given, 'useCredential contains unsupported arguments')
    const { grantId, itemId, operationHandle } = given
    const resumes = !isAbsent(operationHandle)
    const startsAnew = !isAbsent(grantId) || !isAbsent(itemId)
    if (resumes === startsAnew) {
      throw invalidInput('useCredential requires either operationHandle or grantId + itemId')
    }
    if (resumes) {
      if (!isOpaqueId(operationHandle)) throw invalidInput('operationHandle is invalid')
      return { operationHandle }
    }
    if (!isOpaqueId(grantId) || !isOpaqueId(itemId)) throw invalidInput('grantId and itemId are required')
    return { grantId, itemId }
  },

  recentActivity(given) {
    assertOnly(['limit'], given, 'recentActivity accepts only limit')
    const { limit } = given
    if (isAbsent(limit)) return {}
    if (typeof limit !== 'number' || !Number.isInteger(limit) || limit < 1 || limit > 100) {
      throw invalidInput('limit must be an integer from 1 to 100')
    }
    return { limit }
  },

  revokeAccess(given) {
    const refusal = 'revokeAccess requires grantId'
    assertOnly(['grantId'], given, refusal)
    const { grantId } = given
    if (!isOpaqueId(grantId)) throw invalidInput(refusal)
    return { grantId }
  },
}

/** Returns the parameters that may travel on, as a new object. */
export function assertTavraBridgeParams<Method extends TavraBridgeMethod>(
  method: Method,
  params: unknown = {},
): TavraBridgeParams[Method] {
  if (!isBridgeMethod(method)) {
    throw new OrvaneTavraMcpError('BRIDGE_METHOD_DENIED', 'Unsupported Orvane Tavra bridge method')
  }
  if (!isPlainObject(params)) throw invalidInput('Orvane Tavra bridge params must be an object')
  return PARAM_RULES[method](params)
}

export function assertTavraBridgeRequest(message: unknown): TavraBridgeRequest {
  const { kind, version, id, agentId, method, params }: Given = isPlainObject(message) ? message : {}
  if (kind !== 'orvane-tavra-mcp-request' || version !== TAVRA_MCP_BRIDGE_VERSION) {
    throw new OrvaneTavraMcpError('BRIDGE_PROTOCOL_ERROR', 'Invalid Orvane Tavra bridge request')
  }
  if (!isOpaqueId(id) || !isOpaqueId(agentId) || !isBridgeMethod(method)) {
    throw new OrvaneTavraMcpError('BRIDGE_PROTOCOL_ERROR', 'Invalid Orvane Tavra bridge request identity')
  }
  return { kind, version, id, agentId, method, params: assertTavraBridgeParams(method, params ?? {}) }
}

export function isBridgeMethod(value: unknown): value is TavraBridgeMethod {
  return TAVRA_MCP_BRIDGE_METHODS.some((method) => method === value)
}

function assertOnly(accepted: string[], given: Given, refusal: string): void {
  if (Object.keys(given).some((name) => !accepted.includes(name))) throw invalidInput(refusal)
}

function isAbsent(value: unknown): value is null | undefined {
  return value === null || value === undefined
}

function invalidInput(message: string): OrvaneTavraMcpError {
  return new OrvaneTavraMcpError('INVALID_INPUT', message)
}
