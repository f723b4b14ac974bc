/** What other people share with this person. It can be read on this device, and not changed. */
import { decryptItemRecords, type OrvaneTavraApi, textOf } from '@orvane-tavra/web-core'
import { isInternalVaultPayload } from '@orvane-tavra/web-core/sharing'
import { sentenceOf } from '../../lib/sentence-of.ts'
import type { IncomingShare, OpenedShare } from '../../lib/sharing-views.ts'
import type { App } from '../app.ts'
import { heldSession } from '../held-session.ts'
import { LockedMeanwhile, type Step, stepsOf } from '../steps.ts'
import { ownSharingIdentity } from './own-sharing-identity.ts'
import { sharingWorkflow } from './sharing-workflow.ts'

/** Returns the shared vaults, then the shared items. If one of the two requests fails, the other list still comes. */
export async function listIncomingShares(app: App): Promise<{ shares: IncomingShare[]; problem: string }> {
  const { api } = app
  let problem = ''
  const orNothing = (list: Promise<IncomingShare[]>) =>
    list.catch((error) => {
      problem ||= sentenceOf(error)
      return []
    })
  const shares = await stepsOf(app)(Promise.all([orNothing(listVaults(api)), orNothing(listItems(api))]))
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

/** Returns the title of a shared item, or an empty text when it has none or can't be opened. */
export async function readTitle(app: App, itemId: string): Promise<string> {
  try {
    const { payload } = await acceptItem(app, stepsOf(app), itemId)
    return textOf(payload?.title)
  } catch (error) {
    if (error instanceof LockedMeanwhile) throw error
    return ''
  }
}

export async function openShare(app: App, share: IncomingShare): Promise<OpenedShare> {
  const open = share.type === 'vault' ? openVault : openItem
  try {
    return await open(app, stepsOf(app), share)
  } catch (error) {
    if (Object(error).code !== 'forbidden') throw error
    throw new Error("This isn't shared with you any more.", { cause: error })
  }
}

/** The vault's key stays in the session until the session is locked. */
async function openVault(app: App, step: Step, share: IncomingShare): Promise<OpenedShare> {
  const { api } = app
  const session = heldSession(app)
  const { acceptSharedVault } = await step(sharingWorkflow())
  const recipientPrivateIdentity = ownSharingIdentity(app)
  const shared = await step(acceptSharedVault({ api, session, vaultId: share.id, recipientPrivateIdentity }))
  assertSameSigner(share, shared.envelope)
  let unreadableCount = 0
  const items = await step(decryptItemRecords(session, shared.items, { onUnreadable: () => unreadableCount++ }))
  return {
    title: `Vault from ${shared.membership.ownerUserId}`,
    items: items.filter(({ payload }) => !isInternalVaultPayload(payload)),
    unreadableCount,
  }
}

async function openItem(app: App, step: Step, share: IncomingShare): Promise<OpenedShare> {
  const shared = await acceptItem(app, step, share.id)
  assertSameSigner(share, shared.share.envelope!)
  const { item, payload } = shared
  if (item.deleted || !payload) throw new Error('this item has been deleted')
  return { title: `Item from ${shared.share.ownerUserId}`, items: [{ record: item, payload }], unreadableCount: 0 }
}

async function acceptItem(app: App, step: Step, itemId: string) {
  const { acceptSharedItem } = await step(sharingWorkflow())
  return step(acceptSharedItem({ api: app.api, itemId, recipientPrivateIdentity: ownSharingIdentity(app) }))
}

/** The person has checked the fingerprint that was listed, and no other one. */
function assertSameSigner({ ownerUserId, signerKeyId }: IncomingShare, envelope: { signerKeyId: string }): void {
  if (envelope.signerKeyId === signerKeyId) return
  throw new Error(`${ownerUserId}'s fingerprint has changed. Open this view again and check it with them.`)
}
