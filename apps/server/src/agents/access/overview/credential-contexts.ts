import { type AccessDecision, isAlike } from './access-decision.ts'
import type { InstallAccess } from './install-access.ts'
import { type ItemException, type ItemExceptions, MAX_ITEM_EXCEPTIONS } from './item-exceptions.ts'

const DISAGREEMENT = { decision: 'unknown', reason: 'credential_context_required' } as const

/**
 * Joins what an install may use through the hosted endpoint with what it may use with a credential of its own. Where the
 * two differ, only the connection that makes the use can tell, and the answer is "unknown".
 */
export function mergeCredentialContexts(hosted: InstallAccess, native: InstallAccess): InstallAccess {
  return {
    // Both come from the same grants and the same passport.
    targets: hosted.targets,
    grantsFor: hosted.grantsFor,
    *decide(target) {
      return agreed(yield* hosted.decide(target), yield* native.decide(target))
    },
    decideGrant: (grant, target) => agreed(hosted.decideGrant(grant, target), native.decideGrant(grant, target)),
    *itemExceptions(target) {
      return mergeExceptions(yield* hosted.itemExceptions(target), yield* native.itemExceptions(target))
    },
  }
}

function agreed(hosted: AccessDecision, native: AccessDecision): AccessDecision {
  return isAlike(hosted, native) ? hosted : { ...DISAGREEMENT, source: { kind: 'none' } }
}

function mergeExceptions(hosted: ItemExceptions, native: ItemExceptions): ItemExceptions {
  const nativeByItem = new Map(native.itemExceptions.map((exception) => [exception.itemId, exception]))
  const merged = hosted.itemExceptions.map((exception): ItemException => {
    const other = nativeByItem.get(exception.itemId)
    nativeByItem.delete(exception.itemId)
    return other && isAlike(exception, other) ? exception : { itemId: exception.itemId, ...DISAGREEMENT }
  })
  for (const itemId of nativeByItem.keys()) merged.push({ itemId, ...DISAGREEMENT })
  return {
    itemExceptions: merged.slice(0, MAX_ITEM_EXCEPTIONS),
    itemExceptionsTruncated:
      merged.length > MAX_ITEM_EXCEPTIONS || hosted.itemExceptionsTruncated || native.itemExceptionsTruncated,
  }
}
