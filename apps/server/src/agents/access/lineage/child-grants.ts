/**
 * The rules for grants that one agent hands to another.
 *
 * Such a child grant is a narrower piece of its parent, for one run of one task, and lives for an hour at most. Its
 * lineage is the grant itself, its parent and so on up to the grant that the owner gave. It is read again from the store
 * at every use, so whatever the owner takes away from an ancestor is gone for everything below it.
 */
import {
  type AccessGrant,
  canonicalJson,
  type ItemInVault,
  isUsable,
  redactForPersistence,
} from '@orvane-tavra/agent-broker'
import { assertAgentGrantRecord, MAX_DELEGATION_DEPTH } from '../../../validate/agent-records/grant-record.ts'
import { ValidationError } from '../../../validate/checks.ts'
import { expiryMs } from '../grants/expiry.ts'
import type { AgentGrants } from '../grants/grant-store.ts'
import { assertDelegationRequest } from './delegation-request.ts'
import { scopeOnlyNarrows } from './grant-scope.ts'

export { assertDelegationRequest, type DelegationRequest } from './delegation-request.ts'
export { grantScope, scopeOnlyNarrows } from './grant-scope.ts'

export const CHILD_GRANT_TTL_MS = 60 * 60 * 1000

type ChildGrantCode =
  | 'grant_unavailable'
  | 'delegation_depth_exceeded'
  | 'consent_required'
  | 'receipts_unsigned'
  | 'distinct_subagent_required'

export class ChildGrantError extends Error {
  override name = 'ChildGrantError'
  readonly code: ChildGrantCode
  readonly status: number
  constructor(code: ChildGrantCode = 'grant_unavailable', status = 403) {
    super(code)
    this.code = code
    this.status = status
  }
}

interface ChildGrantOptions {
  id: string
  /** The id that the receipt of the delegation will have. */
  receiptId: string
  /** The name of the agent that gets the grant. */
  agentId: string
  now: number
  itemInVault: ItemInVault
}

/** Returns the child grant that the request asks for. Refuses whatever only the owner could give. Stores nothing. */
export function buildChildGrant(parent: AccessGrant, request: unknown, options: ChildGrantOptions): AccessGrant {
  assertDelegationRequest(request)
  const depth = depthOf(parent) + 1
  if (depth > MAX_DELEGATION_DEPTH) throw new ChildGrantError('delegation_depth_exceeded')
  if (parent.taskRunId !== undefined && request.runId !== parent.taskRunId) throw consentRequired()

  const { id, receiptId, agentId, now, itemInVault } = options
  const usesLeft = parent.maxUses - parent.usedCount
  const latestExpiry = now + CHILD_GRANT_TTL_MS
  const createdAt = new Date(now).toISOString()
  const child: AccessGrant = copyWithoutAbsent({
    kind: 'vaultAccessGrant',
    version: 1,
    id,
    ownerUserId: parent.ownerUserId,
    agentId,
    target: request.target ?? parent.target,
    operations: request.operations ?? parent.operations,
    purpose: parent.purpose,
    expiresAt:
      request.expiresAt !== undefined
        ? request.expiresAt
        : new Date(Math.min(latestExpiry, expiryMs(parent.expiresAt))).toISOString(),
    maxUses: request.maxUses ?? Math.min(1, usesLeft),
    usedCount: 0,
    approvalMode: request.approvalMode ?? parent.approvalMode,
    status: 'active',
    revision: 1,
    createdAt,
    updatedAt: createdAt,
    category: parent.category,
    spendPerUseCents: parent.spendPerUseCents,
    unmetered: (parent.spendPerUseCents ?? 0) > 0 ? undefined : true,
    dailySpendLimitCents: parent.dailySpendLimitCents,
    allowedOrigins: request.allowedOrigins ?? parent.allowedOrigins,
    allowedHosts: request.allowedHosts ?? parent.allowedHosts,
    parentGrantId: parent.id,
    taskRunId: request.runId,
    delegationDepth: depth,
    delegationReceiptId: receiptId,
  })

  assertGrantShape(child, parent.ownerUserId, parent)
  if (canonicalJson(redactForPersistence(child)) !== canonicalJson(child)) {
    throw new ValidationError('delegation metadata is unsafe')
  }
  // A child without an expiry ends at Infinity, which is too late as well.
  const expiry = expiryMs(child.expiresAt)
  const isAllowed = expiry > now && expiry <= latestExpiry && child.maxUses <= usesLeft
  if (!isAllowed || !scopeOnlyNarrows(parent, child, itemInVault)) throw consentRequired()
  return child
}

/**
 * Returns the grant, its parent and so on, with the owner's own grant as the last. Refuses a lineage with a link that is
 * missing, comes twice or is out of place.
 */
export function grantLineage(
  store: Pick<AgentGrants, 'getAgentGrant'>,
  ownerUserId: string,
  grant: AccessGrant,
): AccessGrant[] {
  assertGrantShape(grant, ownerUserId)
  const lineage = [grant]
  let last = grant
  while (last.parentGrantId !== undefined) {
    const parent = store.getAgentGrant(ownerUserId, last.parentGrantId)
    // A lineage that leads back to itself gets too long as well.
    if (parent?.ownerUserId !== ownerUserId || lineage.length > MAX_DELEGATION_DEPTH) throw new ChildGrantError()
    assertGrantShape(parent, ownerUserId)
    lineage.push(parent)
    last = parent
  }
  const isInOrder = lineage.every((link, position) => depthOf(link) === lineage.length - 1 - position)
  if (!isInOrder) throw new ChildGrantError()
  return lineage
}

/** Refuses a lineage in which a grant can't be used any more, or allows more than the one above it. */
export function assertLineageLive(lineage: readonly AccessGrant[], now: number, itemInVault?: ItemInVault) {
  lineage.forEach((grant, position) => {
    const child = lineage[position - 1]
    if (!isUsable(grant, now) || (child && !scopeOnlyNarrows(grant, child, itemInVault))) throw new ChildGrantError()
  })
}

function depthOf(grant: AccessGrant): number {
  return grant.delegationDepth ?? 0
}

/** `existing` tells the check that the grant isn't new: rules that only new grants must follow don't apply. */
function assertGrantShape(grant: AccessGrant, ownerUserId: string, existing = grant) {
  assertAgentGrantRecord(grant, ownerUserId, grant.id, existing, { categoriesMode: false })
}

function consentRequired() {
  return new ChildGrantError('consent_required', 409)
}

/** Returns a copy that shares no list with the original and has no field that is undefined. */
function copyWithoutAbsent<T>(record: { [Name in keyof T]: T[Name] | undefined }): T {
  return JSON.parse(JSON.stringify(record))
}
