/**
 * What the editor holds while somebody writes, and the moves that change it.
 *
 * The item itself stays as it is until it is saved: everything happens to a working copy, which keeps the keys of other
 * clients as well.
 */
import {
  blankPayload,
  cleanPayload,
  generatePassword,
  type ItemPayload,
  type ItemType,
  listOf,
  parseTotpInput,
  textOf,
} from '@orvane-tavra/web-core'
import type { NewItemType } from '../../lib/places.ts'
import { sentenceOf } from '../../lib/sentence-of.ts'

export type SetupMethod = 'scan' | 'paste' | 'type'

export interface EditorState {
  payload: ItemPayload
  /** A new login that begins with its one-time code. */
  codeFirst: boolean
  /** Where the secret of the one-time codes comes from. */
  setup: { open: boolean; method: SetupMethod; text: string; error: string }
  /** Once there was a secret its field stays, so that it can be emptied and typed anew. */
  hasSecretKey: boolean
  cardNumberShown: boolean
  titleLeft: boolean
  /** Counts the types picked. Fields are drawn anew with each, which masks what was revealed. */
  round: number
}

export interface EditorStart {
  item?: { payload: ItemPayload }
  initialType?: NewItemType
  initialTotpOpen?: boolean
  initialGenerate?: boolean
}

const CLOSED_SETUP: EditorState['setup'] = { open: false, method: 'paste', text: '', error: '' }

export function startEditing(start: EditorStart): EditorState {
  const { item, initialType = 'login', initialTotpOpen = false, initialGenerate = false } = start
  const codeFirst = !item && initialType === 'one_time_code'
  const payload = item ? { ...item.payload } : blankPayload(savedType(initialType))
  if (initialGenerate && payload.type === 'login') payload.password = generatePassword({ length: 24 })
  return {
    payload,
    codeFirst,
    setup: { ...CLOSED_SETUP, open: initialTotpOpen || codeFirst },
    hasSecretKey: payload.type === 'login' && textOf(payload.totpSecret) !== '',
    cardNumberShown: false,
    titleLeft: false,
    round: 0,
  }
}

const savedType = (type: NewItemType): ItemType => (type === 'one_time_code' ? 'login' : type)

/** The type that a new item shows as its own. */
export const pickedType = ({ payload, codeFirst }: EditorState) =>
  codeFirst ? 'one_time_code' : (payload.type as ItemType)

/** Keeps the title, the notes and the collection. To pick the same type again loses nothing. */
export function pickType(state: EditorState, type: NewItemType): EditorState {
  if (type === pickedType(state)) return state
  const codeFirst = type === 'one_time_code'
  return {
    payload: blankPayload(savedType(type), state.payload),
    codeFirst,
    setup: { ...CLOSED_SETUP, open: codeFirst },
    hasSecretKey: false,
    cardNumberShown: false,
    titleLeft: false,
    round: state.round + 1,
  }
}

export function setValue(state: EditorState, key: string, value: string): EditorState {
  return { ...state, payload: { ...state.payload, [key]: value } }
}

export const leaveTitle = (state: EditorState): EditorState => ({ ...state, titleLeft: true })

export const revealCardNumber = (state: EditorState, isShown: boolean): EditorState => ({
  ...state,
  cardNumberShown: isShown,
})

export function removePasskey(state: EditorState, passkey: unknown): EditorState {
  const passkeys = listOf(state.payload.passkeys).filter((other) => other !== passkey)
  return { ...state, payload: { ...state.payload, passkeys } }
}

// ── The one-time code ──

export function setSecretKey(state: EditorState, secret: string): EditorState {
  return changeSetup(setValue(state, 'totpSecret', secret), { error: '' })
}

export function changeSetup(state: EditorState, change: Partial<EditorState['setup']>): EditorState {
  return { ...state, setup: { ...state.setup, ...change } }
}

/** Takes a link or a secret key. One that is wrong changes nothing but the message. */
export function applyTotpInput(state: EditorState, input: string): EditorState {
  try {
    const next = setValue(state, 'totpSecret', parseTotpInput(input))
    return { ...changeSetup(next, { open: !state.codeFirst, text: '', error: '' }), hasSecretKey: true }
  } catch (error) {
    return changeSetup(state, { error: sentenceOf(error) })
  }
}

/**
 * Whoever is done with the setup expects what they typed there to count. When it is wrong they are told once; to close the
 * setup all the same gives it up.
 */
export function closeSetup(state: EditorState): EditorState {
  const { text, error } = state.setup
  const next = text.trim() && !error ? applyTotpInput(state, text) : changeSetup(state, { text: '', error: '' })
  return next.setup.error ? next : changeSetup(next, { open: false })
}

/** The end of a scan. Whoever has gone on to something else meanwhile isn't disturbed. */
export function endScan(state: EditorState, result: { text: string } | { error: string }): EditorState {
  if (!state.setup.open || state.setup.method !== 'scan') return state
  return 'text' in result ? applyTotpInput(state, result.text) : changeSetup(state, result)
}

/** What to save, with the secret key in its canonical form, or the state that says why there is nothing to save yet. */
export function finishEditing(state: EditorState): { payload: ItemPayload } | { refused: EditorState } {
  const { payload, setup } = state
  // What was typed into the setup counts, whether or not anybody has pressed its button.
  const secret = payload.type === 'login' ? setup.text.trim() || textOf(payload.totpSecret) : ''
  if (!secret) return { payload: cleanPayload(payload) }
  try {
    return { payload: cleanPayload({ ...payload, totpSecret: parseTotpInput(secret) }) }
  } catch (error) {
    return { refused: changeSetup(state, { open: true, error: sentenceOf(error) }) }
  }
}

/** Whether something would be lost without a save. To pick a type alone writes nothing. */
export function hasUnsavedChanges({ payload, setup }: EditorState, item?: { payload: ItemPayload }): boolean {
  return setup.text.trim() !== '' || written(payload) !== written(item?.payload ?? {})
}

const written = (payload: ItemPayload) =>
  JSON.stringify(payload, (key, value) => (key === 'type' || value === '' ? undefined : value))
