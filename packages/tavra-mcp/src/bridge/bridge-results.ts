/**
 * What may come back over the bridge.
 *
 * Each result is built anew from the members that are named here. Whatever else the other end has put in, a secret among it,
 * goes no further.
 */

import { isOpaqueId, isPlainObject } from '@orvane-tavra/agent-broker'
import type {
  ListAccessResult,
  Profile,
  RecentActivityResult,
  RequestAccessResult,
  RevokeAccessResult,
  UseCredentialResult,
  UseOutput,
} from '../tools/tool-results.ts'
import { safeApproval, safeAudit, safeGrant, safeReceipt } from './bridge-records.ts'
import { isBridgeMethod, type TavraBridgeMethod } from './bridge-requests.ts'
import { invalidResult } from './invalid-result.ts'
import { safeWebMcpDiscovery, type WebMcpDiscovery } from './webmcp-discovery.ts'

export interface TavraBridgeResults {
  profile: Profile
  listWebMcpTools: WebMcpDiscovery
  listAccess: ListAccessResult
  requestAccess: RequestAccessResult
  useCredential: UseCredentialResult
  recentActivity: RecentActivityResult
  revokeAccess: RevokeAccessResult
}

type Given = Record<string, unknown>

const RESULT_RULES: { [Method in TavraBridgeMethod]: (given: Given) => TavraBridgeResults[Method] } = {
  profile: safeProfile,
  listWebMcpTools: safeWebMcpDiscovery,
  listAccess: ({ grants }) => ({ grants: listOf(safeGrant, grants) }),
  requestAccess: safeAccessAnswer,
  useCredential: safeUse,
  recentActivity: ({ auditEvents, executionReceipts }) => ({
    auditEvents: listOf(safeAudit, auditEvents),
    executionReceipts: listOf(safeReceipt, executionReceipts),
  }),
  revokeAccess: ({ grant }) => ({ revoked: true, grant: safeGrant(grant) }),
}

/** Returns the result of a method as it may be passed on, as a new object. */
export function sanitizeTavraBridgeResult<Method extends TavraBridgeMethod>(
  method: Method,
  result: unknown,
): TavraBridgeResults[Method] {
  // The WebMCP discovery has a refusal of its own for what isn't an object.
  if (!isBridgeMethod(method) || (!isPlainObject(result) && method !== 'listWebMcpTools')) {
    throw invalidResult('Orvane Tavra returned an invalid bridge result')
  }
  return RESULT_RULES[method](isPlainObject(result) ? result : {})
}

function safeProfile({ id, name, email, nickname }: Given): Profile {
  if (!isFilledText(id, 200)) throw invalidResult('Orvane Tavra profile is invalid')
  return {
    id,
    ...(isFilledText(name, 200) && { name }),
    ...(isFilledText(email, 320) && { email }),
    ...(isFilledText(nickname, 200) && { nickname }),
  }
}

function safeAccessAnswer({ status, requestId, grantId }: Given): RequestAccessResult {
  if (status === 'pending' && isOpaqueId(requestId)) return { status, requestId }
  if (status === 'already_granted' && isOpaqueId(grantId)) return { status, grantId }
  throw invalidResult('Orvane Tavra access-request result is invalid')
}

function safeUse({ status, operationHandle, handleExpiresAt, approval, output, receipt }: Given): UseCredentialResult {
  if (status === 'succeeded') return { status, output: safeUseOutput(output), receipt: safeReceipt(receipt) }
  if (status !== 'awaiting_approval') throw invalidResult('Orvane Tavra credential-use result is invalid')
  if (!isOpaqueId(operationHandle)) throw invalidResult('Orvane Tavra approval handle is invalid')
  return {
    status,
    operationHandle,
    handleExpiresAt: isFilledText(handleExpiresAt, 500) ? handleExpiresAt : '',
    approval: safeApproval(approval),
  }
}

function safeUseOutput(output: unknown): UseOutput {
  if (!isPlainObject(output)) return { used: true, kind: 'unknown' }
  const { used, kind, origin, service, status } = output
  const usedOrigin = kind === 'login' && typeof origin === 'string' && URL.parse(origin)?.origin
  return {
    used: used !== false,
    kind: kind === 'login' || kind === 'api_secret' ? kind : 'unknown',
    ...(usedOrigin && { origin: usedOrigin }),
    ...(kind === 'api_secret' && isFilledText(service, 200) && { service }),
    ...(typeof status === 'string' && /^[a-z_]{1,32}$/.test(status) && { status }),
  }
}

/** Projects each entry. One bad entry refuses the whole result; what isn't a list counts as an empty one. */
function listOf<Entry>(project: (given: unknown) => Entry, given: unknown): Entry[] {
  return Array.isArray(given) ? Array.from(given, (entry) => project(entry)) : []
}

function isFilledText(value: unknown, maxLength: number): value is string {
  return typeof value === 'string' && value !== '' && value.length <= maxLength
}
