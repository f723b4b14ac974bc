/**
 * Sharing a vault or an item of the person's with somebody, and taking it back.
 *
 * A change goes on when the person closes its dialog. If it then fails, the error line above the open vault says why.
 */
import { recipientPinStatus, saveRecipientPins, withRecipientPin } from '@orvane-tavra/web-core'
import {
  type Access,
  type AccessChange,
  type ChangeProblem,
  type NewShare,
  nameOfTarget,
  type OnProgress,
  type People,
  type ShareTarget,
} from '../../lib/sharing-views.ts'
import { type App, update, updateOpen } from '../app.ts'
import { heldSession } from '../held-session.ts'
import { storedRecord } from '../items/save-vault-item.ts'
import { LockedMeanwhile, type Step, stepsOf } from '../steps.ts'
import { readItemKeys } from '../sync/item-keys.ts'
import { refreshVault } from '../sync/refresh-vault.ts'
import { showToast } from '../toast.ts'
import { listOf, whyNotChanged, whyNotRevoked } from './change-problem.ts'
import { recipientPinsIn } from './find-recipient-pins.ts'
import { listAccess } from './list-access.ts'
import { locksOthersOut } from './locks-others-out.ts'
import { ownSharingIdentity } from './own-sharing-identity.ts'
import { sharingWorkflow } from './sharing-workflow.ts'

const SHARE_WITH_OTHERS_AGAIN =
  "Shared. The other people you share this item with can't open it any more: share it with them again."

/**
 * Remembers the recipient's key first. The key stays remembered if the share then fails. Previous secrets that were deleted
 * for it stay deleted too, so a failure says how many.
 */
export function giveAccess(
  app: App,
  target: ShareTarget,
  { identity, confirmedItems, onProgress }: NewShare,
): Promise<AccessChange> {
  const name = nameOfTarget(target)
  const { userId } = identity
  let deleted = ''

  async function give(step: Step): Promise<string> {
    const { api } = app
    const session = heldSession(app)
    const pins = confirmedKeys(app)
    if (!pins.payload) throw new Error("Your saved sharing keys can't be read, so sharing is paused.")
    const { shareItemWithRecipient, shareVaultWithRecipient } = await step(sharingWorkflow())
    if (recipientPinStatus(pins.payload, identity).status !== 'match') {
      const payload = withRecipientPin(pins.payload, identity)
      await step(saveRecipientPins({ api, session, ...pins, payload }))
    }
    const share = {
      api,
      session,
      ownerPrivateIdentity: ownSharingIdentity(app),
      recipientIdentity: identity,
      expectedRecipientKeyId: identity.keyId,
      confirmedItems,
      onDeleted(items: number, allItems: number) {
        deleted =
          allItems === 1 ? 'Previous value deleted. ' : `Previous values deleted in ${items} of ${allItems} items. `
        onProgress?.(items, allItems)
      },
    }
    if (target.type === 'vault') await step(shareVaultWithRecipient({ ...share, vaultId: target.vault.id }))
    else {
      const itemRecord = storedRecord(app, target.item)
      const mustShareAgain = await step(locksOthersOut(app, itemRecord, userId))
      const seenItemKeys = readItemKeys(session.userId).get(itemRecord.id)
      await step(shareItemWithRecipient({ ...share, itemRecord, seenItemKeys }))
      if (mustShareAgain) updateOpen(app, { notice: SHARE_WITH_OTHERS_AGAIN })
    }
    return `${name} shared with ${userId}`
  }
  const explain = (error: unknown) => ({ text: deleted + whyNotChanged(error).text })
  return changeAccess(app, target, `Sharing ${name} with ${userId}`, give, explain)
}

/**
 * Gives the vault or the item a new key, which the people in `leaving` don't get. `seen` holds everybody that the
 * person saw in the list of access: nobody else gets the new key.
 */
export function takeAccess(
  app: App,
  target: ShareTarget,
  leaving: People,
  seen: readonly Access[],
  onProgress?: OnProgress,
): Promise<AccessChange> {
  const { api } = app
  const seenUserIds = seen.map(({ userId }) => userId)

  async function take(step: Step): Promise<string> {
    // Items that another device has added must get the new key as well.
    const { nextRemote } = await step(refreshVault(app))
    const { revokeItemRecipient, revokeVaultRecipient } = await step(sharingWorkflow())
    const [recipientUserId, ...alsoRevokeUserIds] = leaving
    let losingItems: readonly string[] = []
    const revocation = {
      api,
      session: heldSession(app),
      ownerPrivateIdentity: ownSharingIdentity(app),
      recipientUserId,
      alsoRevokeUserIds,
      seenUserIds,
      recipientPins: confirmedKeys(app).payload,
    }
    if (target.type === 'vault') {
      const { id } = target.vault
      const vaultRecord = nextRemote.vaults.get(id) ?? target.vault
      const itemRecords = [...nextRemote.items.values()].filter(({ vaultId }) => vaultId === id)
      const revoked = await step(revokeVaultRecipient({ ...revocation, vaultRecord, itemRecords, onProgress }))
      losingItems = revoked.losingItemsUserIds
    } else {
      const itemRecord = nextRemote.items.get(target.item.record.id)
      if (!itemRecord || itemRecord.deleted) throw new Error('this item has been deleted')
      await step(revokeItemRecipient({ ...revocation, itemRecord }))
    }
    const people = await step(listAccess(app, target).catch(() => seen))
    return outcomeOf(leaving, people, nameOfTarget(target), losingItems)
  }
  const attempt = `Revoking access for ${listOf(leaving)}`
  return changeAccess(app, target, attempt, take, (error) => whyNotRevoked(error, api.userId, leaving, seenUserIds))
}

function confirmedKeys({ state }: App) {
  const { items, arePinsStale } = state.get().open
  return recipientPinsIn(items, arePinsStale)
}

/**
 * `change` returns what to say about its success. `attempt` begins what is said about a failure. It only names what was
 * tried, since the server may have done it all, and only its answer was lost.
 */
async function changeAccess(
  app: App,
  target: ShareTarget,
  attempt: string,
  change: (step: Step) => Promise<string>,
  explain: (error: unknown) => ChangeProblem,
): Promise<AccessChange> {
  let problem: ChangeProblem | null = null
  try {
    showToast(app, await change(stepsOf(app)))
  } catch (error) {
    if (error instanceof LockedMeanwhile) throw error
    problem = explain(error)
    const isDialogOpen = app.state.get().open.shareTarget === target
    if (!isDialogOpen) update(app, { error: `${attempt}: ${problem.text}` })
  }
  // Refreshed after a failure too: the recipient's key may be stored by now, and the next attempt needs that record.
  return { problem, refreshed: refreshVault(app).catch(() => {}) }
}

/**
 * An item that is taken back from somebody stays open to them while its whole vault is shared with them. A vault that is
 * taken back takes along its items that were shared with them one by one: with those in `losingItems`.
 */
function outcomeOf(leaving: People, people: readonly Access[], name: string, losingItems: readonly string[]): string {
  const withVault = new Set(people.flatMap(({ userId, hasVault }) => (hasVault ? userId : [])))
  const gone = leaving.filter((userId) => !withVault.has(userId))
  const staying = leaving.filter((userId) => withVault.has(userId))
  const outcomes: string[] = []
  if (gone.length > 0) outcomes.push(`${listOf(gone)} can no longer open ${name}`)
  if (staying.length > 0)
    outcomes.push(`${listOf(staying)} can still open ${name}: the whole vault is shared with them`)
  if (losingItems.length > 0)
    outcomes.push(`This includes the single items in it that you had shared with ${listOf(losingItems)}`)
  return outcomes.join('. ')
}
