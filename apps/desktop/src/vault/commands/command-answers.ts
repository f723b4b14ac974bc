/**
 * What the vault's commands answer about items, built anew from the fields that an answer may have.
 *
 * An answer with a wrong value is refused as a whole, and whatever else it holds is left out.
 */
import { isItemType } from '@orvane-tavra/web-core/vault'
import { isRevision, isVaultId } from '../../lib/plain-records.ts'
import type { RemoveAnswer, RevealAnswer, SaveAnswer } from '../items/desktop-vault-items.ts'
import { date, ITEM_FIELDS, type ItemField, mapEntries, PASSKEY_FIELDS } from '../items/item-fields.ts'
import { AGENT, type ItemView, MAX_AGENTS, OPERATIONS, REPLACED_PASSWORD } from '../items/item-view.ts'
import { type PasskeyView, readPasskeys } from '../items/passkeys.ts'
import { refuseUnless } from '../refuse-unless.ts'

const TIME = date()

/**
 * A conflict comes in two forms. With an item it names the original by `originalId`; without one
 * it goes through `statusOf`, which asks for a refresh. `saved` without an item is refused.
 */
export function saveAnswer(answer: SaveAnswer): SaveAnswer {
  if (!('item' in answer)) return statusOf(answer, ['cancelled', 'conflict', 'outcome_unknown'])
  const item = itemAnswer(answer.item)
  if (answer.status === 'saved') return { status: 'saved', item }
  // Any other status next to an item, such as `cancelled`, ends here.
  refuseUnless(answer.status === 'conflict' && isVaultId(answer.originalId))
  return { status: 'conflict', item, originalId: answer.originalId }
}

/**
 * Only the status goes out, so a revealed value could not travel along with it.
 */
export function revealAnswer(answer: RevealAnswer): RevealAnswer {
  return statusOf(answer, ['revealed', 'cancelled', 'conflict'])
}

export function removeAnswer(answer: RemoveAnswer): RemoveAnswer {
  return statusOf(answer, ['deleted', 'conflict', 'outcome_unknown'])
}

/**
 * Works out `requiresRefresh` from the status, and never takes it from the answer.
 * `outcome_unknown` gives `{ status: 'outcome_unknown', requiresRefresh: true }`, while
 * `cancelled` gives the status alone, without a `false`.
 */
function statusOf<Answer extends { status: string }>(answer: Answer, allowed: readonly Answer['status'][]): Answer {
  const { status } = answer
  refuseUnless(allowed.includes(status))
  const requiresRefresh = status === 'conflict' || status === 'outcome_unknown'
  return { status, ...(requiresRefresh && { requiresRefresh }) } as Answer
}

/**
 * Checks the ids and the type first, because the type picks the fields to read. An item with
 * `conflictOf` has its `conflictAt` read too.
 */
export function itemAnswer(view: ItemView): ItemView {
  const { id, vaultId, revision, type, conflictOf } = view
  refuseUnless(isVaultId(id) && isVaultId(vaultId) && isRevision(revision) && isItemType(type))
  refuseUnless(conflictOf === undefined || isVaultId(conflictOf))
  const isProtected = view.hasProtectedMetadata === true
  // A `null` passes unread only where the item says that its metadata is protected. Elsewhere the
  // field's own reader has to judge it.
  const shown = (field: ItemField, key: string) => (isProtected && view[key] === null ? null : field.read(view[key]))
  const { title, collection, ...fields } = mapEntries(ITEM_FIELDS[type], shown)
  return {
    id,
    vaultId,
    revision,
    type,
    title: title!,
    collection: collection!,
    createdAt: TIME.read(view.createdAt),
    updatedAt: TIME.read(view.updatedAt),
    ...fields,
    ...(type === 'api_secret' ? aboutKey(view) : aboutSecret(view)),
    ...(conflictOf !== undefined && { conflictOf, conflictAt: TIME.read(view.conflictAt) }),
    ...(isProtected && { hasProtectedMetadata: true }),
  }
}

/**
 * Both flags are needed: a missing one is refused and not taken for `false`.
 */
function aboutKey({ hasSecret, needsRotation }: ItemView): Partial<ItemView> {
  refuseUnless(typeof hasSecret === 'boolean' && typeof needsRotation === 'boolean')
  return { hasSecret, needsRotation }
}

/**
 * Parts that the view lacks are left out. A history or passkeys on anything but a login are
 * dropped without an error. `secretChangedAt` is compared with `undefined`, so a 0 or an empty
 * text still reaches the reader.
 */
function aboutSecret({ type, rotation, secretChangedAt, secretHistory, passkeys }: ItemView): Partial<ItemView> {
  const isLogin = type === 'login'
  return {
    ...(rotation && { rotation: rotationAnswer(rotation) }),
    ...(secretChangedAt !== undefined && { secretChangedAt: TIME.read(secretChangedAt) }),
    ...(isLogin && secretHistory && { secretHistory: secretHistory.map(replacedPassword) }),
    ...(isLogin && passkeys && { passkeys: readPasskeys(passkeys, Object.keys(PASSKEY_FIELDS)) as PasskeyView[] }),
  }
}

function rotationAnswer(rotation: NonNullable<ItemView['rotation']>): ItemView['rotation'] {
  const { status, reason, flaggedAt, lastTouchedAt, agents, operations } = rotation
  refuseUnless(status === 'needed' && (reason === '' || reason === 'agents_stopped'))
  // Bounds both lists before anything is built from them.
  refuseUnless(agents.length <= MAX_AGENTS && operations.length <= OPERATIONS.length)
  // Each operation has to be a known one. A repeated one passes while the list is no longer than
  // `OPERATIONS`.
  refuseUnless(operations.every((operation) => OPERATIONS.includes(operation)))
  // Both lists are new arrays, so a later change to the view's own doesn't reach the answer.
  return {
    status,
    reason,
    flaggedAt: TIME.read(flaggedAt),
    lastTouchedAt: TIME.read(lastTouchedAt),
    agents: agents.map(AGENT.read),
    operations: [...operations],
  }
}

/**
 * One entry for any other field refuses the whole item.
 */
function replacedPassword({ field, value, replacedAt }: NonNullable<ItemView['secretHistory']>[number]) {
  refuseUnless(field === 'password')
  return { field, value: REPLACED_PASSWORD.read(value), replacedAt: TIME.read(replacedAt) }
}
