/**
 * What was typed into the editor of an item and isn't saved yet.
 *
 * A lock, a reload and a crash all take the editor away, and a password that was generated in it exists nowhere else. So
 * every change is kept in this browser, sealed so that only the person's own open vault can read it. After the next
 * unlock they are asked whether they want to go on with it. It is dropped once it is saved, or when they discard it.
 *
 * A lock never waits. The text is sealed as soon as it is typed, which takes about a millisecond.
 */
import { itemTypeOf, type SealedForDevice, textOf, titleOf } from '@orvane-tavra/web-core'
import { itemNames } from '@orvane-tavra/web-core/agent-console'
import { readLasting, writeLasting } from '../../lib/lasting-storage.ts'
import { PANELS } from '../../lib/places.ts'
import { type EditorState, finishEditing } from '../../screens/editor/editor-state.ts'
import { type App, updateOpen } from '../app.ts'
import { heldSession } from '../held-session.ts'
import { goTo, shownItem } from '../open-vault/selection.ts'
import type { OpenVault } from '../state.ts'
import { runFlow, stepsOf } from '../steps.ts'
import { showToast } from '../toast.ts'

/** The editor with its text. It also holds the item as it was when the editor opened, so no newer version is overwritten. */
interface KeptText extends Pick<OpenVault, 'editing' | 'newItem'> {
  typed: EditorState
  typedAt: string
}

const storageKey = (userId: string) => `orvane-tavra:unsaved-text:${userId}`

/** Counts the changes of all texts. An older text may be sealed later than a newer one, and must not replace it. */
let changes = 0
const newestChange = new Map<string, number>()

/** Returns the id under which the text of the open editor is kept. */
export function openTextId({ panel, editing, newItem }: OpenVault): string | undefined {
  return panel === PANELS.newItem ? newItem.id : editing?.id
}

/** Keeps what is typed into the open editor. */
export async function keepText(app: App, id: string, typed: EditorState): Promise<void> {
  const { editing, newItem } = app.state.get().open
  const change = ++changes
  const text: KeptText = {
    editing: editing && { ...editing, typed: undefined },
    newItem: { ...newItem, typed: undefined },
    typed,
    typedAt: new Date().toISOString(),
  }
  try {
    const session = heldSession(app)
    const sealed = await session.sealForDevice(id, text)
    if (change < (newestChange.get(id) ?? 0)) return
    newestChange.set(id, change)
    store(session.userId, id, sealed)
  } catch {
    // The vault was locked within this very moment. What was kept before stays.
  }
}

/** Forgets a text that was saved or discarded. Does nothing once the vault is locked. */
export function dropText(app: App, id: string | undefined): void {
  if (!app.unlocked || !id) return
  newestChange.set(id, ++changes)
  store(app.unlocked.session.userId, id, undefined)
  withdrawOffer(app, id)
}

/** Called when the account is deleted. */
export function dropAllTexts(userId: string): void {
  writeLasting(storageKey(userId), null)
}

/** Lists the texts that an earlier editor has left, for the person to decide about. */
export async function findKeptTexts(app: App): Promise<void> {
  const step = stepsOf(app)
  const inOtherTabs = await step(textsInOtherTabs())
  const keptTexts: OpenVault['keptTexts'][number][] = []
  for (const id of Object.keys(storedTexts(heldSession(app).userId))) {
    const text = inOtherTabs.has(id) ? null : await step(readText(app, id))
    if (!text) continue
    if (isSaved(app, text)) dropText(app, id)
    else keptTexts.push({ id, typedAt: text.typedAt, isNew: !text.editing, title: titleIn(app, text) })
  }
  if (keptTexts.length > 0) updateOpen(app, { keptTexts })
}

/** Opens an editor with a text that was kept. */
export function continueText(app: App, id: string): Promise<void> {
  return runFlow(app, async (step) => {
    const text = await step(readText(app, id))
    if (!text || (await step(textsInOtherTabs())).has(id)) return tellOtherTab(app, id)
    const { editing, newItem, typed } = text
    if (editing) goTo(app, { panel: editing.item.record.id, editing: { ...editing, typed } })
    else goTo(app, { panel: PANELS.newItem, editing: null, newItem: { ...newItem, typed } })
  })
}

/** Forgets a text that was offered. One that is open in another tab is still being written, so it stays. */
export function discardText(app: App, id: string): Promise<void> {
  return runFlow(app, async (step) => {
    if ((await step(textsInOtherTabs())).has(id)) tellOtherTab(app, id)
    else dropText(app, id)
  })
}

function tellOtherTab(app: App, id: string) {
  withdrawOffer(app, id)
  showToast(app, 'You have gone on with this in another tab.')
}

function withdrawOffer(app: App, id: string) {
  const { keptTexts } = app.state.get().open
  if (keptTexts.some((text) => text.id === id)) {
    updateOpen(app, { keptTexts: keptTexts.filter((text) => text.id !== id) })
  }
}

/**
 * Called when the open vault leaves the screen without a lock, as when the browser goes back to another page of it. An editor
 * with unsaved text would come back empty, and what is typed then would replace that text. So it is closed, and its text is
 * offered when the vault is back.
 */
export function closeUnseenEditor(app: App): void {
  const id = openTextId(app.state.get().open)
  if (!id || !app.unlocked || !storedTexts(app.unlocked.session.userId)[id]) return
  updateOpen(app, { panel: null, editing: null, isUnsaved: false, leavingFor: null })
}

/** Tells the browser's other tabs that an editor has this text, until the returned function is called. */
export function holdText(id: string): () => void {
  const { promise, resolve } = Promise.withResolvers<void>()
  navigator.locks.request(lockName(id), () => promise).catch(() => {})
  return resolve
}

const lockName = (id: string) => `orvane-tavra:unsaved-text:${id}`

async function textsInOtherTabs(): Promise<ReadonlySet<string>> {
  const { held = [] } = await navigator.locks.query()
  return new Set(held.map(({ name = '' }) => name.replace(lockName(''), '')))
}

/** Returns null for a text that is gone, or that this vault can't open. */
async function readText(app: App, id: string): Promise<KeptText | null> {
  const session = heldSession(app)
  const sealed = storedTexts(session.userId)[id]
  if (!sealed) return null
  // One that doesn't open stays stored: a server can pass somebody else's account off as this one.
  return session.openFromDevice(id, sealed).then(
    (text) => text as KeptText,
    () => null,
  )
}

function storedTexts(userId: string): Record<string, SealedForDevice> {
  try {
    return Object(JSON.parse(readLasting(storageKey(userId)) ?? '{}'))
  } catch {
    return {}
  }
}

function store(userId: string, id: string, sealed: SealedForDevice | undefined) {
  const { [id]: _, ...others } = storedTexts(userId)
  const texts = sealed ? { ...others, [id]: sealed } : others
  writeLasting(storageKey(userId), Object.keys(texts).length > 0 ? JSON.stringify(texts) : null)
}

/** Whether all that was typed is in the saved item. Then the save succeeded, and only its answer was lost. */
function isSaved(app: App, { editing, newItem, typed }: KeptText): boolean {
  const saved = shownItem(app, editing?.item.record.id ?? newItem.id)
  if (!saved || !itemTypeOf(typed.payload)) return false
  // A save stores some values in another form than they were typed in.
  const end = finishEditing(typed)
  if ('refused' in end) return false
  const before = editing?.item.payload ?? {}
  const isSame = (a: unknown, b: unknown) => JSON.stringify(a ?? '') === JSON.stringify(b ?? '')
  const keys = new Set([...Object.keys(before), ...Object.keys(end.payload)])
  return [...keys].every((key) => isSame(end.payload[key], before[key]) || isSame(end.payload[key], saved.payload[key]))
}

/** Two logins of one site often have the same title, and the person decides here which password may go. */
function titleIn({ state }: App, { editing, typed }: KeptText): string {
  if (!editing) return textOf(typed.payload.title).trim()
  const { record, payload } = editing.item
  return itemNames(state.get().open.items).get(record.id) ?? titleOf(payload)
}
