/** Who can open a vault or an item of the person's, and how that changes. */
import {
  type DecryptedItem,
  type FoundRecipientPins,
  type OrvaneTavraApi,
  type RecipientPins,
  recipientPinStatus,
  type SyncState,
  saveRecipientPins,
  textOf,
  type VaultSession,
  withRecipientPin,
} from '@orvane-tavra/web-core'
import type { VaultRecord } from '@orvane-tavra/web-core/records'
import type { PrivateSharingIdentity } from '@orvane-tavra/web-core/sharing'
import { sharingWorkflow } from '../sharing-workflow.ts'
import type { Recipient } from './recipient.ts'

export type ShareTarget = { type: 'vault'; vault: VaultRecord } | { type: 'item'; item: DecryptedItem }

export interface Owner {
  api: OrvaneTavraApi
  session: VaultSession
  ownerIdentity: PrivateSharingIdentity
}

/** The sharing keys that the person has confirmed. The payload is null when they can't be read. */
export type StoredPins = Omit<FoundRecipientPins, 'payload'> & { payload: RecipientPins | null }

/** What a refresh of the vault has brought. */
export interface FreshVault {
  vaultState: SyncState
  recipientPins: StoredPins
}

interface Revocation extends FreshVault {
  /** Everybody who had access as far as the person could see. Nobody else gets the new key. */
  seenUserIds?: readonly string[]
  onProgress?: (items: number, allItems: number) => void
}

export interface Access {
  userId: string
  /** Of what was shared with them; null for somebody who can open an item only because they have its whole vault. */
  generation: number | null
  /** Taking the item back from them takes nothing. */
  hasVault?: boolean
}

/** User ids. */
export type People = readonly [string, ...string[]]

export function nameOfTarget(target: ShareTarget): string {
  return target.type === 'vault' ? 'Personal vault' : textOf(target.item.payload.title) || 'Untitled item'
}

export async function listAccess(api: OrvaneTavraApi, target: ShareTarget): Promise<Access[]> {
  if (target.type === 'vault') return listMembers(api, target.vault.id)
  const { id, vaultId } = target.item.record
  const [shares, members] = await Promise.all([api.listItemShares(id), listMembers(api, vaultId)])
  const people = new Map<string, Access>()
  for (const { userId } of members) people.set(userId, { userId, generation: null, hasVault: true })
  for (const { recipientUserId: userId, generation } of shares.filter(isActive)) {
    people.set(userId, { ...people.get(userId), userId, generation })
  }
  return [...people.values()]
}

async function listMembers(api: OrvaneTavraApi, vaultId: string): Promise<Access[]> {
  const members = await api.listVaultMemberships(vaultId)
  return members.filter(isActive).map(({ memberUserId, generation }) => ({ userId: memberUserId, generation }))
}

const isActive = ({ status }: { status: string }) => status === 'active'

/** Remembers the recipient's key first. It stays remembered when the share then fails. */
export async function giveAccess(
  { api, session, ownerIdentity }: Owner,
  target: ShareTarget,
  { identity }: Recipient,
  pins: StoredPins,
): Promise<void> {
  const { shareItemWithRecipient, shareVaultWithRecipient } = await sharingWorkflow()
  if (recipientPinStatus(pins.payload, identity).status !== 'match') {
    await saveRecipientPins({ api, session, ...pins, payload: withRecipientPin(pins.payload, identity) })
  }
  const share = {
    api,
    session,
    ownerPrivateIdentity: ownerIdentity,
    recipientIdentity: identity,
    expectedRecipientKeyId: identity.keyId,
  }
  if (target.type === 'vault') await shareVaultWithRecipient({ ...share, vaultId: target.vault.id })
  else await shareItemWithRecipient({ ...share, itemRecord: target.item.record })
}

/** Gives the target a new key without these people. */
export async function takeAccess(
  { api, session, ownerIdentity }: Owner,
  target: ShareTarget,
  [recipientUserId, ...alsoRevokeUserIds]: People,
  { vaultState, recipientPins, seenUserIds, onProgress }: Revocation,
): Promise<void> {
  const { revokeItemRecipient, revokeVaultRecipient } = await sharingWorkflow()
  const revocation = {
    api,
    session,
    ownerPrivateIdentity: ownerIdentity,
    recipientUserId,
    alsoRevokeUserIds,
    seenUserIds,
    recipientPins: recipientPins.payload,
  }
  if (target.type === 'vault') {
    const { id } = target.vault
    await revokeVaultRecipient({
      ...revocation,
      vaultRecord: vaultState.vaults.get(id) ?? target.vault,
      itemRecords: [...vaultState.items.values()].filter(({ vaultId }) => vaultId === id),
      onProgress,
    })
  } else {
    const itemRecord = vaultState.items.get(target.item.record.id)
    if (!itemRecord || itemRecord.deleted) throw new Error('this item has been deleted')
    await revokeItemRecipient({ ...revocation, itemRecord })
  }
}
