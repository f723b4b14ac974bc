/**
 * What the chain of receipts must prove about grants that one agent handed to another.
 *
 * The receipt of a delegation holds both grants as they were. So whoever walks along the chain can see that the agent
 * gave away no more than it had, and that every use of the child grant stayed within it.
 */
import type { AccessGrant, VaultOperation } from '@orvane-tavra/agent-broker'
import { assertAgentGrantRecord } from '../../../validate/agent-records/grant-record.ts'
import { isPlainObject, type PlainObject } from '../../../validate/checks.ts'
import { CHILD_GRANT_TTL_MS, scopeOnlyNarrows } from '../../access/lineage/child-grants.ts'

/** Stands in the receipt by which one agent handed a grant to another. */
export const DELEGATION_EVENT = 'grant.delegated'

export type DelegationBreak = 'delegation_parent_missing' | 'delegation_scope_invalid' | 'delegation_use_mismatch'

interface Delegation {
  receiptId: string
  digest: string
  child: AccessGrant
}

/** Returns a check for the receipts of one chain, one after the other. It knows the delegations that it has passed. */
export function createDelegationCheck(accountId: string) {
  const byReceipt = new Map<unknown, Delegation>()
  const byGrant = new Map<unknown, Delegation>()

  /** Takes the signed claims of the next receipt, and its digest. Returns null when nothing speaks against it. */
  return function findBreak(claims: PlainObject, digest: string): DelegationBreak | null {
    const namesParent = claims.parentReceiptId != null
    const above = byReceipt.get(claims.parentReceiptId)
    if (namesParent && (!above || above.digest !== claims.parentReceiptDigest)) return 'delegation_parent_missing'

    if (claims.eventType === DELEGATION_EVENT) {
      const child = delegatedGrant(claims, accountId, above)
      if (!child || byGrant.has(child.id)) return 'delegation_scope_invalid'
      const delegation = { receiptId: String(claims.id), digest, child }
      byReceipt.set(claims.id, delegation)
      byGrant.set(child.id, delegation)
      return null
    }

    const usedDelegation = byGrant.get(claims.grantId)
    if (!usedDelegation && !namesParent && claims.parentGrantId === undefined) return null
    const isSound = above !== undefined && above === usedDelegation && isNumberedUse(claims, above.child)
    return isSound ? null : 'delegation_use_mismatch'
  }
}

/** Returns the grant that came of a delegation, or null when the agent couldn't give it like that. */
function delegatedGrant(claims: PlainObject, accountId: string, above: Delegation | undefined): AccessGrant | null {
  const { parentGrant: parent, childGrant: child } = claims
  if (!isGrantOf(accountId, parent) || !isGrantOf(accountId, child)) return null
  const isSound =
    describesDelegation(claims, parent, child) &&
    isWithinParent(claims, parent, child) &&
    (parent.parentGrantId === undefined
      ? claims.parentReceiptId === null && claims.parentReceiptDigest === null
      : above !== undefined && above.receiptId === parent.delegationReceiptId && isSameChild(above.child, parent))
  return isSound ? child : null
}

function describesDelegation(claims: PlainObject, parent: AccessGrant, child: AccessGrant): boolean {
  return (
    claims.operation === 'DELEGATE' &&
    claims.status === 'succeeded' &&
    claims.plaintextDisclosed === false &&
    claims.grantId === child.id &&
    claims.parentGrantId === parent.id &&
    claims.agentId === parent.agentId &&
    claims.targetType === child.target.type &&
    claims.targetId === child.target.id &&
    child.parentGrantId === parent.id &&
    child.delegationReceiptId === claims.id &&
    child.taskRunId === claims.runId &&
    (parent.taskRunId === undefined || parent.taskRunId === child.taskRunId)
  )
}

function isWithinParent(claims: PlainObject, parent: AccessGrant, child: AccessGrant): boolean {
  const depth = (parent.delegationDepth ?? 0) + 1
  const lifetimeMs = Date.parse(child.expiresAt ?? '') - Date.parse(String(claims.createdAt))
  const itemInVault = (_itemId: string, vaultId: string) => vaultId === claims.targetVaultId
  return (
    child.delegationDepth === depth &&
    parent.status === 'active' &&
    child.status === 'active' &&
    child.usedCount === 0 &&
    child.maxUses <= parent.maxUses - parent.usedCount &&
    lifetimeMs > 0 &&
    lifetimeMs <= CHILD_GRANT_TTL_MS &&
    scopeOnlyNarrows(parent, child, itemInVault)
  )
}

/** Whether `grant` is what became of `child`: the owner may have narrowed it since it was handed on. */
function isSameChild(child: AccessGrant, grant: AccessGrant): boolean {
  return (
    child.id === grant.id &&
    child.agentId === grant.agentId &&
    child.taskRunId === grant.taskRunId &&
    child.parentGrantId === grant.parentGrantId &&
    child.delegationDepth === grant.delegationDepth &&
    scopeOnlyNarrows(child, grant)
  )
}

function isNumberedUse(claims: PlainObject, child: AccessGrant): boolean {
  const { useOrdinal, operation } = claims
  return (
    claims.parentGrantId === child.parentGrantId &&
    claims.agentId === child.agentId &&
    claims.delegationDepth === child.delegationDepth &&
    claims.runId === child.taskRunId &&
    claims.taskRunId === child.taskRunId &&
    Number.isSafeInteger(useOrdinal) &&
    (useOrdinal as number) >= 1 &&
    (useOrdinal as number) <= child.maxUses &&
    child.operations.includes(operation as VaultOperation) &&
    claims.purpose === child.purpose &&
    (child.target.type !== 'item' || (claims.targetType === 'item' && claims.targetId === child.target.id))
  )
}

function isGrantOf(accountId: string, value: unknown): value is AccessGrant {
  if (!isPlainObject(value)) return false
  try {
    // As its own stored grant: rules that only new grants must follow would refuse older ones.
    assertAgentGrantRecord(value, accountId, value.id, value, { categoriesMode: false })
    return true
  } catch {
    return false
  }
}
