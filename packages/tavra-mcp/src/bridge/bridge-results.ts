/**
 * What may come back over the bridge.
 *
 * Each result is built anew from the members that its schema names. Whatever else the other end has put in, a secret among
 * it, goes no further.
 */

import { isPlainObject } from '@orvane-tavra/agent-broker'
import { z } from 'zod'
import { SafeProfile, safeUseOutput } from '../tools/safe-answers.ts'
import { opaqueId } from '../tools/tool-results.ts'
import { BridgedApproval, BridgedAuditEvent, BridgedGrant, BridgedReceipt } from './bridge-records.ts'
import type { TavraBridgeMethod } from './bridge-requests.ts'
import { invalidResult } from './invalid-result.ts'
import { safeWebMcpDiscovery, type WebMcpDiscovery } from './webmcp-discovery.ts'

const RESULTS = {
  profile: SafeProfile,
  listAccess: z.object({ grants: listOf(BridgedGrant) }),
  requestAccess: z.discriminatedUnion('status', [
    z.object({ status: z.literal('pending'), requestId: opaqueId }),
    z.object({ status: z.literal('already_granted'), grantId: opaqueId }),
  ]),
  useCredential: z.discriminatedUnion('status', [
    z.object({
      status: z.literal('awaiting_approval'),
      operationHandle: opaqueId,
      handleExpiresAt: z.string().max(500).catch(''),
      approval: BridgedApproval,
    }),
    z.object({
      status: z.literal('succeeded'),
      output: z.unknown().optional().transform(safeUseOutput),
      receipt: BridgedReceipt,
    }),
  ]),
  recentActivity: z.object({ auditEvents: listOf(BridgedAuditEvent), executionReceipts: listOf(BridgedReceipt) }),
  revokeAccess: z.object({ revoked: z.literal(true).catch(true), grant: BridgedGrant }),
}

/** What is said of a result that doesn't fit: by the member that is at fault, or else by the method. */
const FAULTS: Record<string, string> = {
  operationHandle: 'Orvane Tavra approval handle is invalid',
  approval: 'Orvane Tavra returned an invalid approval',
  receipt: 'Orvane Tavra returned an invalid receipt',
  executionReceipts: 'Orvane Tavra returned an invalid receipt',
  auditEvents: 'Orvane Tavra returned an invalid audit event',
  grant: 'Orvane Tavra returned an invalid grant',
  grants: 'Orvane Tavra returned an invalid grant',
  profile: 'Orvane Tavra profile is invalid',
  requestAccess: 'Orvane Tavra access-request result is invalid',
  useCredential: 'Orvane Tavra credential-use result is invalid',
}

type Results = { [Method in keyof typeof RESULTS]: z.output<(typeof RESULTS)[Method]> }

/** The result of each method, as it travels on. */
export interface TavraBridgeResults extends Results {
  listWebMcpTools: WebMcpDiscovery
}

/** Returns the result of a method as it may be passed on, as a new object. */
export function sanitizeTavraBridgeResult<Method extends TavraBridgeMethod>(
  method: Method,
  result: unknown,
): TavraBridgeResults[Method]
export function sanitizeTavraBridgeResult(method: TavraBridgeMethod, result: unknown) {
  // The WebMCP discovery has a refusal of its own for what isn't an object.
  if (method === 'listWebMcpTools') return safeWebMcpDiscovery(result)
  if (!Object.hasOwn(RESULTS, method) || !isPlainObject(result)) {
    throw invalidResult('Orvane Tavra returned an invalid bridge result')
  }
  const { data, error } = RESULTS[method].safeParse(result)
  if (data) return data
  const [member] = error.issues[0]!.path
  throw invalidResult(FAULTS[String(member)] ?? FAULTS[method]!)
}

/**
 * What isn't a list counts as an empty one. The first bad entry refuses the whole result, and the rest isn't read: a list
 * could hold a hundred thousand of them.
 */
function listOf<Entry extends z.ZodType>(entry: Entry) {
  return z
    .unknown()
    .optional()
    .transform((given, context) => {
      const entries: z.output<Entry>[] = []
      for (const one of Array.isArray(given) ? given : []) {
        const read = entry.safeParse(one)
        if (!read.success) {
          context.addIssue('invalid entry')
          return z.NEVER
        }
        entries.push(read.data)
      }
      return entries
    })
}
