/**
 * The records that cross the bridge: grants, receipts, approvals and lines of the log.
 *
 * Each schema lists the members that cross: what a value must be to be copied, and what takes its place if it is anything
 * else. Where nothing can take its place, the record is refused.
 */

import { z } from 'zod'
import { opaqueId, SafeGrant, SafeReceipt, TargetType, VaultOperation } from '../tools/tool-results.ts'

const textUpTo = (maxLength: number) => z.string().max(maxLength)
const text = textUpTo(500).catch('')
const textOrNull = textUpTo(500).nullable().catch(null)
const idOrNull = opaqueId.nullable().catch(null)
const count = z.int().catch(0)
const revision = z.int().catch(1)
const targetType = TargetType.catch('item')

const runId = opaqueId.catch('unknown-run')
const targetId = opaqueId.catch('unknown-target')

/** What receipts and the log both tell about a use. */
const madeUse = {
  agentId: opaqueId.catch('unknown-agent'),
  runId,
  traceId: opaqueId.catch('unknown-trace'),
  operation: VaultOperation.catch('USE'),
  targetType,
  targetId,
  purpose: text,
}
const authority = {
  authorityRevision: textOrNull,
  approvalId: idOrNull,
  useOrdinal: SafeReceipt.shape.useOrdinal.catch(null),
}

export const BridgedGrant = z.object({
  id: opaqueId,
  target: z.object({ type: targetType, id: opaqueId }),
  operations: z
    .array(z.unknown())
    .catch([])
    .transform((given) => given.flatMap((operation) => VaultOperation.safeParse(operation).data ?? [])),
  purpose: text,
  expiresAt: textOrNull,
  maxUses: count,
  usedCount: count,
  approvalMode: SafeGrant.shape.approvalMode.catch('per_use'),
  status: SafeGrant.shape.status.catch('active'),
  revision,
  createdAt: text,
  updatedAt: text,
})

export const BridgedReceipt = z.object({
  id: opaqueId,
  grantId: opaqueId,
  grantRevision: revision,
  ...madeUse,
  status: SafeReceipt.shape.status.catch('succeeded'),
  ...authority,
  runtimeAdapterId: textUpTo(200).nullable().catch(null),
  plaintextDisclosed: z.coerce.boolean().default(false),
  // What went wrong can name what an agent may not read.
  error: z
    .unknown()
    .optional()
    .transform((given) => (given ? 'credential operation failed' : null)),
  createdAt: text,
})

export const BridgedAuditEvent = z.object({
  id: opaqueId,
  grantId: opaqueId,
  ...madeUse,
  eventType: textUpTo(100).catch('unknown'),
  status: textUpTo(40).catch('unknown'),
  ...authority,
  receiptId: idOrNull,
  createdAt: text,
})

export const BridgedApproval = z.object({
  id: opaqueId,
  grantId: opaqueId,
  grantRevision: revision,
  runId,
  operation: z.literal('USE').catch('USE'),
  targetType,
  targetId,
  purpose: text,
  /** Its members never cross. */
  inputSummary: z.object({}).catch({}),
  status: textUpTo(40).catch('pending'),
  createdAt: text,
  decidedAt: textOrNull,
})
