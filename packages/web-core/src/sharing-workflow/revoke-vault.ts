/**
 * Taking a vault back from a member.
 *
 * The member may have kept every key in the vault. So the vault and all of its items get new keys, which are sealed to
 * everybody who keeps access, and one request stores all of that. Everything is checked before the first new key is
 * made.
 *
 * Some shares of single items can't be part of that request, and end just before it. Nobody can seal the key of an item
 * again that is deleted, or so damaged that no key of the vault opens it. And the server ends shares of single items in
 * that request only for members of the vault.
 */
import type { OrvaneTavraApi, SyncState } from '../api/index.ts'
import { EnvelopePurpose, unwrapKey, withBytes } from '../crypto.ts'
import type { Bytes } from '../encoding.ts'
import type {
  ItemRecord,
  ItemShare,
  LiveItemRecord,
  VaultKeyEnvelope,
  VaultMembership,
  VaultRecord,
} from '../records/index.ts'
import { createVaultKeyEnvelope, type PrivateSharingIdentity } from '../sharing/index.ts'
import type { RecipientPins } from '../sharing/recipient-pins.ts'
import { itemKeyContext, type VaultSession } from '../vault/index.ts'
import { isUnreadable } from '../vault/vault-errors.ts'
import { highestGeneration, isActive } from './generations.ts'
import { endItemShare, listActiveShares, type NewItemKey, renewItemShare } from './item-shares.ts'
import { readNewestRecords } from './newest-records.ts'
import { assertAllSeen, verifiedRotationIdentities } from './recipients.ts'
import { assertShareableVault } from './shareable-vault.ts'

/** Each request reads the shares of a single item, so several requests are under way at once. */
const REQUESTS_AT_ONCE = 8

export interface VaultRevocation {
  api: OrvaneTavraApi
  session: VaultSession
  ownerPrivateIdentity: PrivateSharingIdentity
  vaultRecord: VaultRecord
  itemRecords: readonly ItemRecord[]
  recipientUserId: string
  /**
   * Others who lose access in the same step. While a member's published key is unusable, every revocation fails that
   * would let this member keep access. So two such members can only be removed together.
   */
  alsoRevokeUserIds?: readonly string[]
  /** The members whom the owner was shown. When the server names anybody else, nothing is revoked. */
  seenUserIds?: readonly string[]
  recipientPins: RecipientPins | null
  /** Called with the number of items whose shares have been read, which takes the longest in a large vault. */
  onProgress?: (items: number, allItems: number) => void
}

export async function revokeVaultRecipient({
  api,
  session,
  ownerPrivateIdentity,
  vaultRecord,
  itemRecords,
  recipientUserId,
  alsoRevokeUserIds = [],
  seenUserIds,
  recipientPins,
  onProgress,
}: VaultRevocation) {
  const leavingUserIds = [recipientUserId, ...alsoRevokeUserIds]
  const now = new Date().toISOString()
  const vaultId = vaultRecord.id
  assertShareableVault(vaultId)
  const members = (await api.listVaultMemberships(vaultId)).filter(isActive)
  const memberUserIds = members.map(({ memberUserId }) => memberUserId)
  if (!memberUserIds.includes(recipientUserId)) throw new Error('recipient is not an active vault member')
  assertAllSeen(memberUserIds, seenUserIds)

  const records = withDeletedItems(itemRecords, await readNewestRecords(api, session)).filter(
    (record) => record.vaultId === vaultId,
  )
  const shares = await listAllShares({ api, session, ownerPrivateIdentity }, records, onProgress)
  const lostItemIds = await findLostItems(session, records, shares)
  const { lost = [], kept = [] } = Object.groupBy(shares, ({ itemId, recipientUserId }) => {
    const isLeavingAlone = leavingUserIds.includes(recipientUserId) && !memberUserIds.includes(recipientUserId)
    return lostItemIds.has(itemId) || isLeavingAlone ? 'lost' : 'kept'
  })

  const everybody = [...memberUserIds, ...kept.map((share) => share.recipientUserId)]
  const userIds = everybody.filter((userId) => !leavingUserIds.includes(userId))
  const identities = await verifiedRotationIdentities({ api, session, ownerPrivateIdentity, recipientPins, userIds })
  const newKey = { ownerPrivateIdentity, identities, leavingUserIds, now }
  const hasItem = (userId: string) =>
    shares.some(({ itemId, recipientUserId }) => recipientUserId === userId && !lostItemIds.has(itemId))
  /** Those of the leaving who lose single items too. */
  const losingItemsUserIds = leavingUserIds.filter(hasItem)

  const { vault, items, vaultKey } = await session.rotateVaultKey(vaultRecord, records)
  return withBytes(vaultKey, async () => {
    const itemShares = await renewItemShares(kept, items, vaultKey, newKey)
    const { memberships, envelopes } = await renewMemberships(members, vaultKey, newKey)

    for (const share of lost) {
      session.assertUnlocked()
      const ended = endItemShare(share, share.generation, now)
      await api.putItemShare(share.itemId, share.recipientUserId, ended, share.revision)
    }
    session.assertUnlocked()
    const answer = await api.commitVaultRotation(vaultId, { vault, items, memberships, envelopes, itemShares })
    await keepNewKey(session, vault)
    return { ...answer, memberships, envelopes, itemShares, losingItemsUserIds }
  })
}

/** Adds the deleted items, which the caller may not know: a deleted item can still be shared. */
function withDeletedItems(records: readonly ItemRecord[], newest: SyncState): ItemRecord[] {
  const byId = new Map(records.map((record) => [record.id, record]))
  for (const record of newest.items.values()) if (record.deleted) byId.set(record.id, record)
  return [...byId.values()]
}

async function listAllShares(
  { api, session, ownerPrivateIdentity }: Pick<VaultRevocation, 'api' | 'session' | 'ownerPrivateIdentity'>,
  records: readonly ItemRecord[],
  onProgress: VaultRevocation['onProgress'],
): Promise<ItemShare[]> {
  const shares: ItemShare[] = []
  for (let start = 0; start < records.length; start += REQUESTS_AT_ONCE) {
    session.assertUnlocked()
    const some = records.slice(start, start + REQUESTS_AT_ONCE)
    const answers = await Promise.all(some.map(({ id }) => listActiveShares(api, ownerPrivateIdentity, id)))
    shares.push(...answers.flat())
    onProgress?.(start + some.length, records.length)
  }
  return shares
}

/** Returns the ids of the shared items whose key nobody can seal again. */
async function findLostItems(session: VaultSession, records: readonly ItemRecord[], shares: readonly ItemShare[]) {
  const sharedIds = new Set(shares.map(({ itemId }) => itemId))
  const lost = new Set<string>()
  for (const record of records) {
    if (!sharedIds.has(record.id)) continue
    const isLost = record.deleted || (await session.decryptItem(record).then(() => false, isUnreadable))
    if (isLost) lost.add(record.id)
  }
  return lost
}

async function renewItemShares(
  shares: readonly ItemShare[],
  items: readonly LiveItemRecord[],
  vaultKey: Bytes,
  newKey: NewItemKey,
): Promise<ItemShare[]> {
  const sharesByItem = Map.groupBy(shares, ({ itemId }) => itemId)
  const renewed: ItemShare[] = []
  for (const item of items) {
    const sharesOfItem = sharesByItem.get(item.id)
    if (!sharesOfItem) continue
    const purpose = EnvelopePurpose.vaultWrappedItemKey
    await withBytes(
      await unwrapKey(vaultKey, purpose, itemKeyContext(item), item.encryptedItemKey),
      async (itemKey) => {
        for (const share of sharesOfItem) {
          renewed.push(await renewItemShare(share, share.generation + 1, itemKey, newKey))
        }
      },
    )
  }
  return renewed
}

async function renewMemberships(
  members: readonly VaultMembership[],
  vaultKey: Bytes,
  { ownerPrivateIdentity, identities, leavingUserIds, now }: NewItemKey,
) {
  const generation = highestGeneration(members) + 1
  const memberships: VaultMembership[] = []
  const envelopes: VaultKeyEnvelope[] = []
  for (const member of members) {
    const { vaultId, memberUserId, role } = member
    const isLeaving = leavingUserIds?.includes(memberUserId)
    const status = isLeaving ? 'revoked' : 'active'
    memberships.push({ ...member, revision: member.revision + 1, generation, status, updatedAt: now })
    if (isLeaving) continue
    const recipientPublicIdentity = identities.get(memberUserId)!
    envelopes.push(
      await createVaultKeyEnvelope({
        ownerPrivateIdentity,
        recipientPublicIdentity,
        vaultId,
        generation,
        role,
        vaultKey,
      }),
    )
  }
  return { memberships, envelopes }
}

/**
 * Makes the session seal under the new key, unless it has meanwhile learned of a newer one. The session keeps the old
 * keys too, so it can still open records that the caller read before.
 */
async function keepNewKey(session: VaultSession, vault: VaultRecord): Promise<void> {
  try {
    await session.takeVaultRecords([vault])
  } catch (error) {
    // When the vault was locked meanwhile, the session needs no key, and the revocation has succeeded all the same.
    if (session.hasVault(vault.id)) throw error
  }
}
