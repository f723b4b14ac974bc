/** What may be asked of the companion: these methods, each with the arguments of its tool. Anything else is refused. */

import { isOpaqueId, isPlainObject } from '@orvane-tavra/agent-broker'
import type { z } from 'zod'
import { OrvaneTavraMcpError } from '../errors.ts'
import { assertPurpose, assertUse, invalidInput, parseInput, requestedLimit, requestedOrigin } from '../input-rules.ts'
import {
  ListAccessInput,
  NoInput,
  RecentActivityInput,
  RequestAccessInput,
  RevokeAccessInput,
  UseCredentialInput,
} from '../tools/tool-inputs.ts'
import { withoutAbsent } from '../without-absent.ts'

export const TAVRA_MCP_BRIDGE_VERSION = 1

type Given = Record<string, unknown>

/** A use beside the unlocked vault. Requests for access and the sites of uses are known to the hosted endpoint alone. */
const UseInput = UseCredentialInput.pick({ grantId: true, itemId: true, operationHandle: true })
const NewUse = UseInput.pick({ grantId: true, itemId: true }).required()
const ResumedUse = UseInput.pick({ operationHandle: true }).required()

const PARAMS = {
  profile: (given: Given) => parseParams(NoInput, given, 'profile takes no arguments'),
  listWebMcpTools: (given: Given) => parseParams(NoInput, given, 'listWebMcpTools takes no arguments'),
  listAccess: (given: Given) => parseParams(ListAccessInput, given, 'listAccess accepts only includeInactive'),

  requestAccess(given: Given) {
    const refusal = 'requestAccess accepts only site, purpose, and operation'
    const { site, purpose, operation } = namedParams(RequestAccessInput, given, refusal)
    assertUse(operation)
    const origin = requestedOrigin(site)
    assertPurpose(purpose)
    return { site: origin, purpose, operation }
  },

  useCredential(given: Given) {
    const use = namedParams(UseInput, given, 'useCredential contains unsupported arguments')
    const resumes = 'operationHandle' in use
    const startsAnew = 'grantId' in use || 'itemId' in use
    if (resumes === startsAnew) {
      throw invalidInput('useCredential requires either operationHandle or grantId + itemId')
    }
    return resumes
      ? parseInput(ResumedUse, use, 'operationHandle is invalid')
      : parseInput(NewUse, use, 'grantId and itemId are required')
  },

  recentActivity(given: Given) {
    const { limit } = namedParams(RecentActivityInput, given, 'recentActivity accepts only limit')
    return withoutAbsent({ limit: requestedLimit(limit) })
  },

  revokeAccess: (given: Given) => parseParams(RevokeAccessInput, given, 'revokeAccess requires grantId'),
}

export type TavraBridgeMethod = keyof typeof PARAMS
export const TAVRA_MCP_BRIDGE_METHODS = Object.freeze(Object.keys(PARAMS) as TavraBridgeMethod[])

/** The parameters of each method, as they travel on. */
export type TavraBridgeParams = { [Method in TavraBridgeMethod]: ReturnType<(typeof PARAMS)[Method]> }

export interface TavraBridgeRequest<Method extends TavraBridgeMethod = TavraBridgeMethod> {
  kind: 'orvane-tavra-mcp-request'
  version: typeof TAVRA_MCP_BRIDGE_VERSION
  id: string
  /** For whom the call is made: one of the agents that the owner's computer serves. */
  agentId: string
  method: Method
  params: TavraBridgeParams[Method]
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
  return PARAMS[method](params) as TavraBridgeParams[Method]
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

function parseParams<Input extends z.ZodObject>(input: Input, given: Given, refusal: string) {
  return parseInput(input, namedParams(input, given, refusal), refusal)
}

/** Returns the parameters that have a value: null counts as absent. Refuses one that the tool doesn't have. */
function namedParams(input: z.ZodObject, given: Given, refusal: string): Given {
  if (Object.keys(given).some((name) => !Object.hasOwn(input.shape, name))) throw invalidInput(refusal)
  return withoutAbsent(given)
}
