/** What agents may send with each tool call. Every object is closed: an argument not named here is refused. */

import { z } from 'zod'
import { atLeastOne, opaqueId, TargetType, VaultOperation } from './tool-results.ts'

/**
 * An empty list is refused, so a caller with nothing to list leaves the member out. Twenty entries
 * pass and 21 don't; the form of each string isn't checked here.
 */
const destinations = z.array(z.string()).min(1).max(20)

export const NoInput = z.strictObject({})

export const ListAccessInput = z.strictObject({ includeInactive: z.boolean().optional() })
export type ListAccessInput = z.infer<typeof ListAccessInput>

/**
 * The purpose is one line of printable ASCII, from the space to the tilde, so a line break or an
 * accented letter fails the whole call. The operation is the lowercase word alone; 'USE', which a
 * delegation takes, is refused here.
 */
export const RequestAccessInput = z.strictObject({
  site: z.string().min(1),
  purpose: z.string().regex(/^[ -~]{1,200}$/),
  operation: z.literal('use'),
})
export type RequestAccessInput = z.infer<typeof RequestAccessInput>

export const AccessRequestStatusInput = z.strictObject({ requestId: opaqueId })
export type AccessRequestStatusInput = z.infer<typeof AccessRequestStatusInput>

/**
 * For expiresAt, null and an absent member both pass and stay distinct for the service.
 */
export const DelegateInput = z.strictObject({
  parentGrantId: opaqueId,
  expectedRevision: atLeastOne,
  childAgentUid: opaqueId,
  runId: opaqueId,
  maxUses: atLeastOne.optional(),
  expiresAt: z.string().nullable().optional(),
  target: z.strictObject({ type: TargetType, id: opaqueId }).optional(),
  operations: z.array(VaultOperation).min(1).optional(),
  allowedOrigins: destinations.optional(),
  allowedHosts: destinations.optional(),
  approvalMode: z.enum(['none', 'per_use']).optional(),
})
export type DelegateInput = z.infer<typeof DelegateInput>

/**
 * Each member is optional, so the schema doesn't decide which of them belong together.
 */
export const UseCredentialInput = z.strictObject({
  grantId: opaqueId.optional(),
  itemId: opaqueId.optional(),
  requestId: opaqueId.optional(),
  site: z.string().min(1).max(200).optional(),
  operationHandle: opaqueId.optional(),
})
export type UseCredentialInput = z.infer<typeof UseCredentialInput>

export const RecentActivityInput = z.strictObject({ limit: z.int().min(1).max(100).optional() })
export type RecentActivityInput = z.infer<typeof RecentActivityInput>

export const RevokeAccessInput = z.strictObject({ grantId: opaqueId })
export type RevokeAccessInput = z.infer<typeof RevokeAccessInput>

/**
 * The anchors make the pattern cover the whole text: 21 characters are too few, 65 too many.
 */
export const CloudTicketStatusInput = z.strictObject({ routeId: z.string().regex(/^[A-Za-z0-9_-]{22,64}$/) })
export type CloudTicketStatusInput = z.infer<typeof CloudTicketStatusInput>
