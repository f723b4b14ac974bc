/** What other people share with this person: to read, on this device only. */
import {
  type DecryptedItem,
  decryptItemRecords,
  type OrvaneTavraApi,
  textOf,
  type VaultSession,
} from '@orvane-tavra/web-core'
import { isInternalVaultPayload, type PrivateSharingIdentity } from '@orvane-tavra/web-core/sharing'
import { sentenceOf } from '../../../lib/sentence-of.ts'
import { sharingWorkflow } from '../sharing-workflow.ts'

export interface Reader {
  api: OrvaneTavraApi
  session: VaultSession
  ownerIdentity: PrivateSharingIdentity
}

export interface IncomingShare {
  type: 'vault' | 'item'
  id: string
  ownerUserId: string
}

export interface OpenedShare {
  title: string
  items: DecryptedItem[]
  /** How many more there are that nobody can open. */
  unreadableCount: number
}

/** Vaults, then items. When one of the two lists doesn't come, the other one is still there. */
export async function listIncomingShares(api: OrvaneTavraApi): Promise<{ shares: IncomingShare[]; problem: string }> {
  let problem = ''
  const orNothing = (list: Promise<IncomingShare[]>) =>
    list.catch((error) => {
      problem ||= sentenceOf(error)
      return []
    })
  const shares = await Promise.all([orNothing(listVaults(api)), orNothing(listItems(api))])
  return { shares: shares.flat(), problem }
}

async function listVaults(api: OrvaneTavraApi): Promise<IncomingShare[]> {
  const shares = await api.listIncomingVaultShares()
  return shares.map(({ membership: { vaultId, ownerUserId } }) => ({ type: 'vault', id: vaultId, ownerUserId }))
}

async function listItems(api: OrvaneTavraApi): Promise<IncomingShare[]> {
  const shares = await api.listIncomingItemShares()
  return shares.map(({ itemId, ownerUserId }) => ({ type: 'item', id: itemId, ownerUserId }))
}

/** Empty for an item that has none, or that can't be opened. */
export async function readTitle({ api, ownerIdentity }: Omit<Reader, 'session'>, itemId: string): Promise<string> {
  try {
    const { acceptSharedItem } = await sharingWorkflow()
    const { payload } = await acceptSharedItem({ api, itemId, recipientPrivateIdentity: ownerIdentity })
    return textOf(payload?.title)
  } catch {
    return ''
  }
}

export async function openShare(reader: Reader, { type, id }: IncomingShare): Promise<OpenedShare> {
  try {
    return await (type === 'vault' ? openVault(reader, id) : openItem(reader, id))
  } catch (error) {
    if (Object(error).code !== 'forbidden') throw error
    throw new Error("This isn't shared with you any more.", { cause: error })
  }
}

/** The vault's key stays in the session until that locks. */
async function openVault({ api, session, ownerIdentity }: Reader, vaultId: string): Promise<OpenedShare> {
  const { acceptSharedVault } = await sharingWorkflow()
  const shared = await acceptSharedVault({ api, session, vaultId, recipientPrivateIdentity: ownerIdentity })
  let unreadableCount = 0
  const items = await decryptItemRecords(session, shared.items, { onUnreadable: () => unreadableCount++ })
  return {
    title: `Vault from ${shared.membership.ownerUserId}`,
    items: items.filter(({ payload }) => !isInternalVaultPayload(payload)),
    unreadableCount,
  }
}

async function openItem({ api, ownerIdentity }: Reader, itemId: string): Promise<OpenedShare> {
  const { acceptSharedItem } = await sharingWorkflow()
  const { share, item, payload } = await acceptSharedItem({ api, itemId, recipientPrivateIdentity: ownerIdentity })
  if (item.deleted || !payload) throw new Error('this item has been deleted')
  return { title: `Item from ${share.ownerUserId}`, items: [{ record: item, payload }], unreadableCount: 0 }
}
