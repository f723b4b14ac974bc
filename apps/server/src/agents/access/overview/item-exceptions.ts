import type { GrantTarget } from '@orvane-tavra/agent-broker'
import { once, remember } from '../../../lib/remember.ts'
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

/** Returns a function that finds the exceptions in a vault. `granted` is what the install's grants name. */
export function createItemExceptions(
  context: AccessContext,
  granted: () => readonly GrantTarget[],
  decide: (target: GrantTarget) => AccessDecision,
): (target: GrantTarget) => ItemExceptions {
  /** Only an item that a passport or a grant names can be decided otherwise than its vault. */
  const namedItemsByVault = once(() => {
    const inPassports = [...context.installNames.keys()].flatMap((agentUid) => context.passports.targets(agentUid))
    const items = [...inPassports, ...granted()].filter(({ type }) => type === 'item')
    return Map.groupBy(new Set(items.map(({ id }) => id)), (id) => context.vaultOf('item', id))
  })

  const exceptionsIn = remember((vaultId: string): ItemExceptions => {
    const ofVault = decide({ type: 'vault', id: vaultId })
    const itemExceptions: ItemException[] = []
    for (const itemId of namedItemsByVault().get(vaultId) ?? []) {
      const { decision, reason } = decide({ type: 'item', id: itemId })
      if (isAlike({ decision, reason }, ofVault)) continue
      if (itemExceptions.length === MAX_ITEM_EXCEPTIONS) return { itemExceptions, itemExceptionsTruncated: true }
      itemExceptions.push({ itemId, decision, reason })
    }
    return { itemExceptions, itemExceptionsTruncated: false }
  })

  return ({ type, id }) =>
    type === 'vault' ? exceptionsIn(id) : { itemExceptions: [], itemExceptionsTruncated: false }
}
