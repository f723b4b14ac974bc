import type { GrantTarget } from '@orvane-tavra/agent-broker'
import type { Steps } from '../../../lib/steps.ts'
import type { AccessContext } from './access-context.ts'
import { type AccessDecision, isAlike, type Outcome } from './access-decision.ts'

/** An item about which the answer is another than about its vault. */
export type ItemException = { itemId: string } & Outcome

export interface ItemExceptions {
  itemExceptions: ItemException[]
  /** There are more than are listed. */
  itemExceptionsTruncated: boolean
}

export const MAX_ITEM_EXCEPTIONS = 100
export const NO_EXCEPTIONS: ItemExceptions = { itemExceptions: [], itemExceptionsTruncated: false }

/** `named` are the items that can be exceptions, whichever vault they are in. Some come several times. */
export function* findItemExceptions(
  { vaultOf }: Pick<AccessContext, 'vaultOf'>,
  vaultId: string,
  named: Iterable<string>,
  decide: (target: GrantTarget) => Steps<AccessDecision>,
): Steps<ItemExceptions> {
  const ofVault = yield* decide({ type: 'vault', id: vaultId })
  const itemExceptions: ItemException[] = []
  const seen = new Set<string>()
  for (const itemId of named) {
    if (seen.has(itemId)) continue
    seen.add(itemId)
    yield
    if (vaultOf('item', itemId) !== vaultId) continue
    const { decision, reason } = yield* decide({ type: 'item', id: itemId })
    if (isAlike({ decision, reason }, ofVault)) continue
    if (itemExceptions.length === MAX_ITEM_EXCEPTIONS) return { itemExceptions, itemExceptionsTruncated: true }
    itemExceptions.push({ itemId, decision, reason })
  }
  return { itemExceptions, itemExceptionsTruncated: false }
}
