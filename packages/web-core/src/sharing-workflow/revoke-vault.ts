/**
 * Taking a vault back from a member.
 *
 * Whoever had the vault may have kept every key in it. So the vault and all of its items get new ones, sealed to
 * everybody who keeps access, and one call stores all of that. Everything is checked before the first key is made, and
 * until that call nobody's access has changed.
 *
 * Some shares of single items can't go along, and end first. Nobody can seal the key of an item again that is deleted, or
 * damaged so that no key of the vault opens it. And the server takes an item in this step only from members.
 */
import type { OrvaneTavraApi, SyncState } from '../api/index.ts'
import { EnvelopePurpose, unwrapKey, withBytes } from '../crypto.ts'
import type { Bytes } from '../encoding.ts'
import type { RecipientPins } from '../recipient-pins.ts'
import type {
  ItemRecord,
  ItemShare,
  LiveItemRecord,
  VaultKeyEnvelope,
  VaultMembership,
  VaultRecord,
} from '../records/index.ts'
import { createVaultKeyEnvelope, type PrivateSharingIdentity } from '../sharing/index.ts'
import { itemKeyContext, type VaultSession } from '../vault/index.ts'
import { isUnreadable } from '../vault/vault-errors.ts'
import { highestGeneration, isActive } from './generations.ts'
import { endItemShare, listActiveShares, type NewItemKey, renewItemShare } from './item-shares.ts'
import { readNewestRecords } from './newest-records.ts'
import { assertAllSeen, verifiedRotationIdentities } from './recipients.ts'
import { assertShareableVault } from './shareable-vault.ts'

/** The server is asked about one item at a time, so many questions are under way at once. */
const QUESTIONS_AT_ONCE = 8

export interface VaultRevocation {
  api: OrvaneTavraApi
  session: VaultSession
  ownerPrivateIdentity: PrivateSharingIdentity
  vaultRecord: VaultRecord
  itemRecords: readonly ItemRecord[]
  recipientUserId: string
  /**
   * Others who lose access in the same step. Members whose published keys can't be sealed to stand in the way of every
   * revocation but their own, so two of them can only go together.
   */
  alsoRevokeUserIds?: readonly string[]
  /** The members whom the owner was shown. When the server names another one, nothing is revoked. */
  seenUserIds?: readonly string[]
  recipientPins: RecipientPins | null
  /** Hears how many of the vault's items have been looked at, which takes the longest in a large vault. */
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
    return { ...answer, memberships, envelopes, itemShares }
  })
}

/** Callers may know the live items only, but a deleted one can still be shared. */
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
  for (let start = 0; start < records.length; start += QUESTIONS_AT_ONCE) {
    session.assertUnlocked()
    const some = records.slice(start, start + QUESTIONS_AT_ONCE)
    const answers = await Promise.all(some.map(({ id }) => listActiveShares(api, ownerPrivateIdentity, id)))
    shares.push(...answers.flat())
    onProgress?.(start + some.length, records.length)
  }
  return shares
}

/** The shared items whose key nobody can seal again. */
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
 * From here on the session seals under the new key, unless it has learned of a newer one before the answer came. What its
 * caller still has of before opens under the old ones.
 */
async function keepNewKey(session: VaultSession, vault: VaultRecord): Promise<void> {
  try {
    await session.takeVaultRecords([vault])
  } catch (error) {
    // A session that was locked meanwhile keeps nothing, and the vault has its new key all the same.
    if (session.hasVault(vault.id)) throw error
  }
}
