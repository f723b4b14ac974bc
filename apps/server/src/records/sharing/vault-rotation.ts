import type { ItemTombstone, VaultRotationPlan } from '@orvane-tavra/web-core/records'
import type { Database } from '../../database/open-database.ts'
import { query } from '../../database/query.ts'
import { dropStagedRows } from '../../database/staged-rows.ts'
import { immediate } from '../../database/transaction.ts'
import { AccessDeniedError } from '../../lib/refusals.ts'
import type { Steps } from '../../lib/steps.ts'
import type { createItemStore } from '../item-store.ts'
import type { createVaultStore } from '../vault-store.ts'
import { assertShareableVault, assertVaultOwner } from './assert-shareable.ts'
import type { createItemShares } from './item-share-store.ts'
import {
  type ActiveItemShare,
  type ActiveMember,
  assertEveryItemShare,
  assertEveryMember,
  assertPlanParts,
  refuseItems,
} from './rotation-plan.ts'
import { type StagedItems, stageItems } from './staged-items.ts'
import type { createVaultShares } from './vault-share-store.ts'

interface Writers {
  vaults: ReturnType<typeof createVaultStore>
  items: ReturnType<typeof createItemStore>
  vaultShares: ReturnType<typeof createVaultShares>
  itemShares: ReturnType<typeof createItemShares>
}

/** What the owner's client learns of the change. */
type RotatedVault = Pick<VaultRotationPlan, 'vault' | 'items'> & {
  generation: number
  itemShares: NonNullable<VaultRotationPlan['itemShares']>
}

/**
 * Some clients leave the ciphertext in a tombstone, where the old keys still open it. SQLite reads the fields: parsing the
 * records here takes twice as long.
 */
const FIND_SEALED_TOMBSTONES = `
  SELECT id, revision FROM vault_items
  WHERE vault_id = ? AND deleted = 1
    AND coalesce(record_json ->> 'encryptedItemKey', record_json ->> 'encryptedPayload') IS NOT NULL`

const FIND_ACTIVE_ITEM_SHARES = `
  SELECT item_id, deleted = 0 AS is_live, recipient_user_id, item_shares.revision, generation
  FROM vault_items JOIN item_shares ON item_id = id WHERE vault_id = ? AND status = 'active'`

/** A new key for a shared vault and everything in it, usually because somebody loses access. */
export function createVaultRotation(db: Database, { vaults, items, vaultShares, itemShares }: Writers) {
  const findActiveMembers = query<ActiveMember>(
    db,
    `SELECT member_user_id, generation FROM vault_memberships
     WHERE vault_id = ? AND status = 'active' ORDER BY generation DESC`,
  )
  const countLiveItems = query<{ count: number }>(
    db,
    'SELECT count(*) AS count FROM (SELECT 1 FROM vault_items WHERE vault_id = ? AND deleted = 0 LIMIT ?)',
  )
  const findSealedTombstones = query<{ id: string; revision: number }>(db, FIND_SEALED_TOMBSTONES)
  const findActiveItemShares = query<ActiveItemShare>(db, FIND_ACTIVE_ITEM_SHARES)

  /**
   * Checks the owner's plan and stores it, all of it or nothing. Only the last step writes to the real tables, so a plan can be
   * abandoned before. Begins transactions of its own.
   */
  function* commitInSteps(ownerUserId: string, vaultId: string, plan: VaultRotationPlan): Steps<RotatedVault> {
    assertMembersAndItems(ownerUserId, vaultId, plan)
    if (plan.items.some(({ deleted }) => deleted)) refuseItems()
    const staged = yield* stageItems(db, vaultId, [...plan.items, ...nextTombstones(ownerUserId, vaultId)], refuseItems)
    try {
      return immediate(db, () => commit(ownerUserId, vaultId, plan, staged))
    } finally {
      dropStagedRows(db, staged.table)
    }
  }

  /** Returns the generation that the plan begins. Looks only at how many items there are: each is looked up when it is staged. */
  function assertMembersAndItems(ownerUserId: string, vaultId: string, plan: VaultRotationPlan): number {
    assertShareableVault(vaultId)
    assertVaultOwner(db, ownerUserId, vaultId)
    assertPlanParts(plan)
    if (plan.vault.id !== vaultId || plan.vault.userId !== ownerUserId) throw new AccessDeniedError()

    const activeMembers = findActiveMembers.all(vaultId)
    const generation = (activeMembers[0]?.generation ?? 0) + 1
    assertEveryMember(plan, activeMembers, generation)
    // One more than the plan names is enough to refuse it, however many there are.
    if (countLiveItems.get(vaultId, plan.items.length + 1)!.count !== plan.items.length) refuseItems()
    return generation
  }

  /** Returns what takes the place of tombstones that still hold ciphertext. */
  function nextTombstones(userId: string, vaultId: string): ItemTombstone[] {
    const sealed = findSealedTombstones.all(vaultId)
    return sealed.map(({ id, revision }) => ({
      kind: 'item',
      id,
      vaultId,
      userId,
      revision: revision + 1,
      deleted: true,
    }))
  }

  function commit(ownerUserId: string, vaultId: string, plan: VaultRotationPlan, staged: StagedItems): RotatedVault {
    // Somebody may have changed something since the plan was staged.
    const generation = assertMembersAndItems(ownerUserId, vaultId, plan)
    assertEveryItemShare(plan, findActiveItemShares.all(vaultId))

    const { vault, memberships, envelopes, itemShares: shares = [] } = plan
    vaults.put(ownerUserId, vaultId, vault, vault.revision - 1)
    items.putStaged(ownerUserId, vaultId, staged)
    for (const tombstone of nextTombstones(ownerUserId, vaultId)) {
      items.put(ownerUserId, tombstone.id, tombstone, tombstone.revision - 1)
    }
    for (const membership of memberships) {
      vaultShares.putMembership(ownerUserId, vaultId, membership.memberUserId, membership, membership.revision - 1)
    }
    for (const envelope of envelopes) vaultShares.putEnvelope(ownerUserId, vaultId, envelope.recipientUserId, envelope)
    for (const share of shares) {
      itemShares.put(ownerUserId, share.itemId, share.recipientUserId, share, share.revision - 1)
    }
    return { generation, vault, items: plan.items, itemShares: shares }
  }

  return { commitInSteps }
}
