/** The answers of the companion: how it makes them, and how the program that has asked reads them. */

import { isOpaqueId, isPlainObject } from '@orvane-tavra/agent-broker'
import { z } from 'zod'
import { OrvaneTavraMcpError } from '../errors.ts'
import {
  assertTavraBridgeRequest,
  TAVRA_MCP_BRIDGE_VERSION,
  type TavraBridgeMethod,
  type TavraBridgeParams,
  type TavraBridgeRequest,
} from './bridge-requests.ts'
import { sanitizeTavraBridgeResult, type TavraBridgeResults } from './bridge-results.ts'
import { jsonBytes } from './json-bytes.ts'

export const MAX_BRIDGE_BYTES = 262_144

const envelope = {
  kind: z.literal('orvane-tavra-mcp-response'),
  version: z.literal(TAVRA_MCP_BRIDGE_VERSION),
  id: z.string(),
}
const Failure = z.object({ code: textCutTo(80), message: textCutTo(500) })
type BridgeFailure = z.output<typeof Failure>

const ResponseMessage = z.discriminatedUnion('ok', [
  z.object({ ...envelope, ok: z.literal(true), result: z.unknown().optional() }),
  z.object({ ...envelope, ok: z.literal(false), error: Failure }),
])

export type TavraBridgeResponse = {
  kind: 'orvane-tavra-mcp-response'
  version: typeof TAVRA_MCP_BRIDGE_VERSION
  /** The request's, or "invalid-request" where that had none. */
  id: string
} & ({ ok: true; result: TavraBridgeResults[TavraBridgeMethod] } | { ok: false; error: BridgeFailure })

/** What a response says, once it has been checked. */
export type TavraBridgeAnswer<Method extends TavraBridgeMethod> =
  { ok: true; result: TavraBridgeResults[Method] } | { ok: false; error: BridgeFailure }

/** Answers the companion's requests. Its results are projected afterwards, so they may hold more than agents may see. */
export type TavraBridgeService = {
  [Method in TavraBridgeMethod]: (params: TavraBridgeParams[Method]) => unknown
}

export interface TavraBridgeHello {
  kind: 'orvane-tavra-mcp-hello'
  version: typeof TAVRA_MCP_BRIDGE_VERSION
  agentIds: string[]
  unlocked: boolean
}

/** Reads the response to a request. An error that it carries is returned, and not thrown. */
export function assertTavraBridgeResponse<Method extends TavraBridgeMethod>(
  response: unknown,
  expectedId: string,
  method?: Method,
): TavraBridgeAnswer<Method> {
  const { data: answer } = ResponseMessage.safeParse(response)
  if (answer?.id !== expectedId) throw protocolError('Invalid Orvane Tavra bridge response')
  if (!answer.ok) return { ok: false, error: answer.error }
  if (!method) throw protocolError('Bridge response method is required')
  const result = sanitizeTavraBridgeResult(method, answer.result)
  assertSize(result)
  return { ok: true, result }
}

/** Answers one request with the service of the agent that it was made for. Every failure becomes a response too. */
export async function dispatchTavraBridgeRequest(
  service: TavraBridgeService,
  message: unknown,
): Promise<TavraBridgeResponse> {
  const response = { kind: 'orvane-tavra-mcp-response', version: TAVRA_MCP_BRIDGE_VERSION } as const
  let id = 'invalid-request'
  try {
    if (isPlainObject(message) && isOpaqueId(message.id)) id = message.id
    const request = assertTavraBridgeRequest(message)
    const result = sanitizeTavraBridgeResult(request.method, await callService(service, request))
    const success = { ...response, id, ok: true, result } as const
    // The native host takes no longer message and would end, so the limit holds for all of it.
    assertSize(success)
    return success
  } catch (error) {
    return { ...response, id, ok: false, error: wordsForAgent(error) }
  }
}

/** Tells the native host which agents the companion serves, and whether the vault is open. */
export function tavraBridgeHello({
  agentIds,
  unlocked,
}: Pick<TavraBridgeHello, 'agentIds' | 'unlocked'>): TavraBridgeHello {
  const distinct = Array.isArray(agentIds) ? [...new Set(agentIds)] : []
  if (distinct.length === 0 || !distinct.every(isOpaqueId)) throw new Error('agentIds are invalid')
  const version = TAVRA_MCP_BRIDGE_VERSION
  return { kind: 'orvane-tavra-mcp-hello', version, agentIds: distinct, unlocked: Boolean(unlocked) }
}

function callService(service: TavraBridgeService, { method, params }: TavraBridgeRequest): unknown {
  const given = method === 'profile' || method === 'listWebMcpTools' ? [] : [params]
  // They were made by the rule of this very method.
  return service[method](...(given as [never]))
}

/** Any other error's own message may hold what must not leave the companion. */
function wordsForAgent(error: unknown): BridgeFailure {
  return error instanceof OrvaneTavraMcpError
    ? { code: error.code, message: error.message }
    : { code: 'TAVRA_MCP_BRIDGE_ERROR', message: 'Orvane Tavra could not complete this request' }
}

function assertSize(value: unknown): void {
  if (jsonBytes(value) > MAX_BRIDGE_BYTES) {
    throw new OrvaneTavraMcpError('BRIDGE_RESULT_TOO_LARGE', 'Orvane Tavra returned too much bridge data')
  }
}

/** The end can fall into the middle of a character. Strict readers of JSON refuse such a half, so it is replaced. */
function textCutTo(length: number) {
  return z.string().transform((text) => text.slice(0, length).toWellFormed())
}

function protocolError(message: string): OrvaneTavraMcpError {
  return new OrvaneTavraMcpError('BRIDGE_PROTOCOL_ERROR', message)
}
