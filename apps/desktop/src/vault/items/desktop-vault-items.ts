/**
 * The owner's items, for trusted code of the main process.
 *
 * The value of an API key is typed in and shown in the protected key dialog alone: no request and no answer holds it. Every
 * operation reads the vault anew, and keeps nothing of it. Every refusal has the same text.
 */
import type { LiveItemRecord } from '@orvane-tavra/web-core/records'
import {
  applySecretChange,
  deleteItemUnlessChanged,
  type ItemPayload,
  type ItemSave,
  itemTypeOf,
  saveItemKeepingBoth,
  stampPayload,
} from '@orvane-tavra/web-core/vault'
import { giveWay } from '../../lib/give-way.ts'
import { isVaultId } from '../../lib/plain-records.ts'
import type { KeyPromptAnswer, KeyPromptRequest } from '../key-prompt/secure-key-prompt.ts'
import type { OwnerView } from '../owner-view.ts'
import { refuseUnless } from '../refuse-unless.ts'
import { editedPayload } from './edited-payload.ts'
import { MAX_SECRET_LENGTH } from './hidden-secrets.ts'
import { ITEM_FIELDS } from './item-fields.ts'
import { type AuthorizeItem, beginOperation, blankSecrets, type ItemOperation } from './item-operation.ts'
import { type ItemView, itemView } from './item-view.ts'
import { createItemWrites, type ItemWritesOptions } from './item-writes.ts'
import { readItemVersion, readSaveRequest } from './save-request.ts'

/**
 * The journal and acknowledgeRecord, which come with ItemWritesOptions, go on to createItemWrites.
 * The factory checks at run time that the dependencies are there, so a wrong wiring fails at once.
 */
export interface DesktopVaultItemsOptions extends ItemWritesOptions {
  /** Lends the unlocked vault to one operation. */
  withOwner<Answer>(use: (view: OwnerView) => Promise<Answer>): Promise<Answer>
  authorizeItem: AuthorizeItem
  /** Asks the owner for an API key, or shows them one. */
  nativePrompt(request: KeyPromptRequest, isSessionLive: () => boolean): Promise<KeyPromptAnswer>
  now?(): Date
}

/** The caller has to list again: another device has changed the item. */
interface Outdated {
  status: 'conflict'
  requiresRefresh: true
}
/** The caller has to list again: nobody knows whether the owner's last write has reached the server. */
interface OutcomeUnknown {
  status: 'outcome_unknown'
  requiresRefresh: true
}
/**
 * Two members share the status 'conflict'. With `item`, the edit was stored as a copy; with
 * `requiresRefresh`, the revision was already outdated and nothing was written.
 */
export type SaveAnswer =
  | { status: 'saved'; item: ItemView }
  /** Another device had changed the item, and stays right. The edit became an item of its own. */
  | { status: 'conflict'; item: ItemView; originalId: string }
  | { status: 'cancelled' }
  | Outdated
  | OutcomeUnknown
export type RevealAnswer = { status: 'revealed' | 'cancelled' } | Outdated | OutcomeUnknown
export type RemoveAnswer = { status: 'deleted' } | Outdated | OutcomeUnknown

export type DesktopVaultItems = ReturnType<typeof createDesktopVaultItems>

export function createDesktopVaultItems(options: DesktopVaultItemsOptions) {
  const { withOwner, acknowledgeRecord, mutationJournal, authorizeItem, nativePrompt, now = () => new Date() } = options
  // A missing function has to show here. Inside an operation, run would turn the error into the
  // same refusal as any other.
  if (!areFunctions(withOwner, acknowledgeRecord, authorizeItem, nativePrompt, now)) {
    throw new TypeError('Trusted item dependencies required')
  }
  // Object() makes an empty object of null or undefined, so a missing journal also reaches the
  // check below.
  const { ready, pending, begin, clear } = Object(mutationJournal)
  if (!areFunctions(ready?.then, pending, begin, clear)) throw new TypeError('Trusted mutation journal required')
  const writes = createItemWrites({ mutationJournal, acknowledgeRecord })

  // All four public operations pass through here. It waits for the journal, borrows the vault, and
  // ends the operation whether the work succeeds or throws.
  async function run<Answer>(work: (operation: ItemOperation) => Promise<Answer>): Promise<Answer | OutcomeUnknown> {
    // Stays undefined if the journal or withOwner fails before the vault is lent. The catch then
    // has no owner to look up, and refuses.
    let owner: OwnerView | undefined
    try {
      await mutationJournal.ready
      return await withOwner(async (view) => {
        owner = view
        const operation = beginOperation(view, authorizeItem)
        try {
          return await operation.step(() => work(operation))
        } finally {
          operation.end()
        }
      })
    } catch {
      // With a write still open, a failure doesn't tell whether the server has it, so a plain
      // refusal could mislead the caller into saving twice. This also covers a list or reveal that
      // fails while an earlier write is open.
      if (owner && writes.hasOpenWrite(owner.ownerId) && owner.validateSession()) return outcomeUnknown()
      throw new Error('Item operation unavailable.')
    }
  }

  async function list(operation: ItemOperation): Promise<ItemView[]> {
    const { ownerId } = operation.view
    // Has to be asked before the read. A write that was lost only after the records were fetched
    // might not be in them, and must not be settled by them.
    const lostWrite = writes.lostWrite(ownerId)
    const latest = await operation.readLatest()
    // Whatever became of it, the records show it now.
    if (lostWrite) await operation.step(() => writes.settle(ownerId, lostWrite))

    const views: ItemView[] = []
    for (const record of latest.items.values()) {
      // Deleted records and malformed ids are passed over, whereas an error from a check below
      // ends the whole list.
      if (record.deleted || !isVaultId(record.id) || !isVaultId(record.vaultId)) continue
      operation.assertOwnVault(latest, record.vaultId)
      await operation.assertAllowed('list', record.id, record.vaultId)
      const payload = await operation.decrypt(record)
      const view = await itemView(record, payload)
      if (view) views.push(view)
      // Only now, since itemView needs the key to find the texts that hold it.
      blankSecrets(payload)
      await giveWay()
    }
    return views
  }

  async function save(operation: ItemOperation, given: unknown): Promise<SaveAnswer> {
    // While a write is open, no other starts. The caller lists first, which settles a lost one.
    if (writes.hasOpenWrite(operation.view.ownerId)) return outcomeUnknown()
    const request = readSaveRequest(given)
    const latest = await operation.readLatest()
    const existing = request.id === undefined ? null : operation.ownItem(latest, request.id)
    // An edit of revision 3 is turned away when the vault already has revision 4, before anything
    // is decrypted or the owner is asked.
    if (existing && existing.revision !== request.revision) return outdated()

    const vaultId = existing?.vaultId ?? request.vaultId!
    // An item stays in its vault. The request may leave the vault out, but naming another one is
    // refused.
    refuseUnless((request.vaultId ?? vaultId) === vaultId)
    operation.assertOwnVault(latest, vaultId)
    await operation.assertAllowed('save', existing?.id ?? null, vaultId)

    const previous = existing && (await operation.decrypt(existing))
    const edited = operation.holding(await editedPayload(request, existing && { record: existing, payload: previous! }))
    // Only a new key or an explicit replacement opens the dialog. If just the title changes,
    // `edited` still has the old key, taken over from `previous`.
    if (edited.type === 'api_secret' && (!existing || request.replaceSecret)) {
      const { status, secret } = await askOwner(operation, { operation: 'enter', title: titleOf(edited) })
      if (status === 'cancelled') return { status }
      edited.secret = secret
      // The owner may have typed for a minute. If somebody was shut out of the vault meanwhile, it has a new key, which the
      // session learns of by reading.
      operation.assertOwnVault(await operation.readLatest(), vaultId)
    }
    // Holds for edits without a dialog too: if the stored key is empty or too long, even a new
    // title is refused.
    refuseUnless(edited.type !== 'api_secret' || isKey(edited.secret))
    // Asked a second time, since the dialog may have been open for long after the first answer.
    await operation.assertAllowed('save', existing?.id ?? null, vaultId)

    const payload = stampPayload(applySecretChange(previous, edited, now()), previous, now())
    return write(operation, { vaultId, existing, payload: operation.holding(payload) })
  }

  async function write(
    operation: ItemOperation,
    item: Pick<ItemSave, 'vaultId' | 'existing' | 'payload'>,
  ): Promise<SaveAnswer> {
    const { session } = operation.view
    // Keyed by the record object itself, because a conflict can lead to a second record for the
    // copy. The lookup at the end needs saveItemKeepingBoth to return the very object that seal
    // returned.
    const views = new Map<LiveItemRecord, ItemView>()

    /** Makes the view before the item is sent: one that can't be shown would make every later list fail. */
    async function seal(payload: object, begin: () => Promise<LiveItemRecord>): Promise<LiveItemRecord> {
      operation.holding(payload)
      const record = await operation.step(begin)
      const view = await itemView(record, { ...payload })
      refuseUnless(view)
      views.set(record, view)
      return record
    }

    const saved = await saveItemKeepingBoth({
      ...item,
      api: { putItem: writes.writerFor(operation, 'save', item.existing?.id) },
      session: {
        // Both ways to make a record go through seal, so each has its view before putItem gets it.
        createItem: (vaultId, id, payload) => seal(payload, () => session.createItem(vaultId, id, payload)),
        updateItem: (record, payload) => seal(payload, () => session.updateItem(record, payload)),
      },
      now,
    })
    const view = views.get(saved.record)!
    if (!saved.conflict) return { status: 'saved', item: view }
    return { status: 'conflict', item: view, originalId: saved.originalId }
  }

  // The answer has a status alone. The key goes from the decrypted payload into the prompt request
  // and nowhere else.
  async function reveal(operation: ItemOperation, given: unknown): Promise<RevealAnswer> {
    const { id, revision } = readItemVersion(given)
    const record = operation.ownItem(await operation.readLatest(), id)
    if (record.revision !== revision) return outdated()
    await operation.assertAllowed('reveal', id, record.vaultId)
    const payload = await operation.decrypt(record)
    const { type, secret } = payload
    refuseUnless(type === 'api_secret' && isKey(secret))
    // Repeated after the decryption, right before the key is shown.
    await operation.assertAllowed('reveal', id, record.vaultId)
    const { status } = await askOwner(operation, { operation: 'reveal', title: titleOf(payload), secret })
    return { status: status === 'confirmed' ? 'revealed' : status }
  }

  async function remove(operation: ItemOperation, given: unknown): Promise<RemoveAnswer> {
    if (writes.hasOpenWrite(operation.view.ownerId)) return outcomeUnknown()
    const { id, revision } = readItemVersion(given)
    const existing = operation.ownItem(await operation.readLatest(), id)
    if (existing.revision !== revision) return outdated()
    await operation.assertAllowed('remove', id, existing.vaultId)
    // Decrypts although the content isn't needed: an item that can't be read, or whose type is
    // unknown, is not deleted.
    refuseUnless(itemTypeOf(await operation.decrypt(existing)))
    const { deleted } = await deleteItemUnlessChanged({
      api: { putItem: writes.writerFor(operation, 'remove', id) },
      session: operation.view.session,
      existing,
    })
    // The revision check above catches a change made before the read; this catches one made
    // between the read and the delete.
    return deleted ? { status: 'deleted' } : outdated()
  }

  // Either side can carry a key, the request when revealing and the answer when entering, so the
  // operation holds both. The prompt gets a callback rather than a value, so that it can check the
  // session again while it is open.
  function askOwner(operation: ItemOperation, request: KeyPromptRequest): Promise<KeyPromptAnswer> {
    const isSessionLive = () => operation.view.validateSession()
    return operation.step(async () => operation.holding(await nativePrompt(operation.holding(request), isSessionLive)))
  }

  // Arguments stay unknown until readSaveRequest or readItemVersion has read them. That happens
  // inside run, so a malformed request gets the same refusal as the rest.
  return Object.freeze({
    list: () => run(list),
    save: (request: unknown) => run((operation) => save(operation, request)),
    reveal: (version: unknown) => run((operation) => reveal(operation, version)),
    remove: (version: unknown) => run((operation) => remove(operation, version)),
  })
}

const outdated = (): Outdated => ({ status: 'conflict', requiresRefresh: true })
const outcomeUnknown = (): OutcomeUnknown => ({ status: 'outcome_unknown', requiresRefresh: true })

const areFunctions = (...parts: unknown[]) => parts.every((part) => typeof part === 'function')

/**
 * Accepts 1 to 65,536 UTF-16 units. hideSecrets refuses a view whose key is longer, so storing
 * such a key would make every later list fail.
 */
const isKey = (value: unknown): value is string =>
  typeof value === 'string' && value !== '' && value.length <= MAX_SECRET_LENGTH

/** The prompt refuses line breaks, and an imported title may have some. */
function titleOf({ title }: ItemPayload): string {
  // Cut to 200 characters, and empty if the stored title is no string. Each control character
  // becomes one blank, so "a\r\nb" is shown with two blanks between the letters.
  return ITEM_FIELDS.api_secret.title!.show(title)!.replace(/\p{Cc}/gu, ' ')
}
