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
  /** The key that it was signed with. The server could give anybody's share another owner's name, but not their key. */
  signerKeyId: string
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
  return shares.map(({ membership: { vaultId, ownerUserId }, envelope }) => {
    return { type: 'vault', id: vaultId, ownerUserId, signerKeyId: envelope.signerKeyId }
  })
}

async function listItems(api: OrvaneTavraApi): Promise<IncomingShare[]> {
  const shares = await api.listIncomingItemShares()
  return shares.map(({ itemId, ownerUserId, envelope }) => {
    return { type: 'item', id: itemId, ownerUserId, signerKeyId: envelope?.signerKeyId ?? '' }
  })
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

export async function openShare(reader: Reader, share: IncomingShare): Promise<OpenedShare> {
  try {
    return await (share.type === 'vault' ? openVault(reader, share) : openItem(reader, share))
  } catch (error) {
    if (Object(error).code !== 'forbidden') throw error
    throw new Error("This isn't shared with you any more.", { cause: error })
  }
}

/** The vault's key stays in the session until that locks. */
async function openVault({ api, session, ownerIdentity }: Reader, share: IncomingShare): Promise<OpenedShare> {
  const { acceptSharedVault } = await sharingWorkflow()
  const shared = await acceptSharedVault({ api, session, vaultId: share.id, recipientPrivateIdentity: ownerIdentity })
  assertSameSigner(share, shared.envelope)
  let unreadableCount = 0
  const items = await decryptItemRecords(session, shared.items, { onUnreadable: () => unreadableCount++ })
  return {
    title: `Vault from ${shared.membership.ownerUserId}`,
    items: items.filter(({ payload }) => !isInternalVaultPayload(payload)),
    unreadableCount,
  }
}

async function openItem({ api, ownerIdentity }: Reader, share: IncomingShare): Promise<OpenedShare> {
  const { acceptSharedItem } = await sharingWorkflow()
  const shared = await acceptSharedItem({ api, itemId: share.id, recipientPrivateIdentity: ownerIdentity })
  assertSameSigner(share, shared.share.envelope!)
  const { item, payload } = shared
  if (item.deleted || !payload) throw new Error('this item has been deleted')
  return { title: `Item from ${shared.share.ownerUserId}`, items: [{ record: item, payload }], unreadableCount: 0 }
}

/** The person has checked the fingerprint that was listed, and no other one. */
function assertSameSigner({ ownerUserId, signerKeyId }: IncomingShare, envelope: { signerKeyId: string }): void {
  if (envelope.signerKeyId === signerKeyId) return
  throw new Error(`${ownerUserId}'s fingerprint has changed. Open this view again and check it with them.`)
}
