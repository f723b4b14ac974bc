/*
 * Replaces the key of one shared item: the owner's plan holds the item's next record and the next
 * share of each recipient. The generations are checked before anything is written. Then the item
 * and the shares go through their own stores, each with the revision before it as the expected
 * one.
 */
import type { ItemRotationPlan } from '@orvane-tavra/web-core/records'
import type { Database } from '../../database/open-database.ts'
import { query } from '../../database/query.ts'
import { AccessDeniedError } from '../../lib/refusals.ts'
import type { createItemStore } from '../item-store.ts'
import type { createItemShares } from './item-share-store.ts'

interface Writers {
  items: ReturnType<typeof createItemStore>
  itemShares: ReturnType<typeof createItemShares>
}

/** A new key for one shared item, sealed to everybody who keeps access to it. */
export function createItemRotation(db: Database, { items, itemShares }: Writers) {
  const findActive = query<{ recipient_user_id: string; generation: number }>(
    db,
    `SELECT recipient_user_id, generation FROM item_shares
     WHERE item_id = ? AND status = 'active' ORDER BY generation DESC`,
  )

  /** Checks the owner's plan and stores it. Needs an open transaction. */
  function commit(ownerUserId: string, itemId: string, plan: ItemRotationPlan) {
    itemShares.assertShareableItem(ownerUserId, itemId)
    const { item, shares } = plan
    if (!item || !Array.isArray(shares)) throw new AccessDeniedError('invalid item rotation plan')

    const active = findActive.all(itemId)
    // The highest generation comes first. Active shares at 3 and 2 lead to 4, and without an
    // active share it is 1.
    const generation = (active[0]?.generation ?? 0) + 1
    const planned = new Map(shares.map((share) => [share.recipientUserId, share]))
    // A recipient whom the plan leaves out fails here too. To end somebody's access, the plan has
    // to carry that share with another status.
    if (active.some((share) => planned.get(share.recipient_user_id)?.generation !== generation)) {
      throw new AccessDeniedError('item rotation must advance every active share')
    }
    // The map keeps one share per recipient, so a duplicate makes it smaller than the list.
    if (planned.size !== shares.length) throw new AccessDeniedError('item rotation must name each recipient once')
    if (shares.some((share) => share.generation !== generation)) {
      throw new AccessDeniedError('stale item-share generation')
    }
    if (shares.some((share) => share.status === 'active' && share.envelope?.generation !== generation)) {
      throw new AccessDeniedError('active item share requires a new envelope')
    }

    items.put(ownerUserId, itemId, item, item.revision - 1)
    for (const share of shares) itemShares.put(ownerUserId, itemId, share.recipientUserId, share, share.revision - 1)
    return { generation, item, shares }
  }

  return { commit }
}
