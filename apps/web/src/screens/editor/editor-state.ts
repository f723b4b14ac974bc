/**
 * The state of the editor, and the moves from one state to the next.
 *
 * The item itself stays as it is until it is saved: every move changes a working copy, which also keeps the fields that
 * only other clients know.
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
  /** A new login whose form starts with the one-time code. */
  codeFirst: boolean
  /** The panel in which the person brings in the secret of the one-time codes. */
  setup: { open: boolean; method: SetupMethod; text: string; error: string }
  /** The login has had a secret key. Its field then stays, so that the person can empty it and type another key. */
  hasSecretKey: boolean
  cardNumberShown: boolean
  titleLeft: boolean
  /** Counts how often a type was picked. Each time the fields are built anew, which masks shown secrets again. */
  round: number
}

export interface EditorStart {
  item?: { payload: ItemPayload }
  initialType?: NewItemType
  initialTotpOpen?: boolean
  initialGenerate?: boolean
  /** What was typed before the vault was locked. */
  typed?: EditorState
}

const CLOSED_SETUP: EditorState['setup'] = { open: false, method: 'paste', text: '', error: '' }

export function startEditing(start: EditorStart): EditorState {
  const { item, initialType = 'login', initialTotpOpen = false, initialGenerate = false, typed } = start
  if (typed) return { ...typed, cardNumberShown: false, titleLeft: false }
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

/** The type that the chips show as picked. */
export const pickedType = ({ payload, codeFirst }: EditorState) =>
  codeFirst ? 'one_time_code' : (payload.type as ItemType)

/** Keeps only the title, the notes and the collection. Picking the same type again changes nothing. */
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

/** Takes a link or a secret key. A wrong one changes only the error message. */
export function applyTotpInput(state: EditorState, input: string): EditorState {
  try {
    const next = setValue(state, 'totpSecret', parseTotpInput(input))
    return { ...changeSetup(next, { open: !state.codeFirst, text: '', error: '' }), hasSecretKey: true }
  } catch (error) {
    return changeSetup(state, { error: sentenceOf(error) })
  }
}

/**
 * Takes the text that was typed into the setup, and closes it. If the text is wrong, the setup first stays open with an
 * error message; closing it a second time drops the text.
 */
export function closeSetup(state: EditorState): EditorState {
  const { text, error } = state.setup
  const next = text.trim() && !error ? applyTotpInput(state, text) : changeSetup(state, { text: '', error: '' })
  return next.setup.error ? next : changeSetup(next, { open: false })
}

/** Takes the result of a scan, unless the person has left the scan in the meantime. */
export function endScan(state: EditorState, result: { text: string } | { error: string }): EditorState {
  if (!state.setup.open || state.setup.method !== 'scan') return state
  return 'text' in result ? applyTotpInput(state, result.text) : changeSetup(state, result)
}

/** Returns what to save, with the secret key in its canonical form, or the state that shows why it can't be saved. */
export function finishEditing(state: EditorState): { payload: ItemPayload } | { refused: EditorState } {
  const { payload, setup } = state
  // Text in the setup counts even if the person hasn't pressed the setup's button.
  const secret = payload.type === 'login' ? setup.text.trim() || textOf(payload.totpSecret) : ''
  if (!secret) return { payload: cleanPayload(payload) }
  try {
    return { payload: cleanPayload({ ...payload, totpSecret: parseTotpInput(secret) }) }
  } catch (error) {
    return { refused: changeSetup(state, { open: true, error: sentenceOf(error) }) }
  }
}

/** Whether something would be lost without a save. Picking a type doesn't count as a change. */
export function hasUnsavedChanges({ payload, setup }: EditorState, item?: { payload: ItemPayload }): boolean {
  const { type: _, ...fields } = { ...item?.payload, ...payload }
  return setup.text.trim() !== '' || Object.keys(fields).some((key) => isChanged(item?.payload[key], payload[key]))
}

/** Most values are the very same ones. To write them all out after every key would take time. */
function isChanged(before: unknown = '', after: unknown = ''): boolean {
  return before !== after && JSON.stringify(before) !== JSON.stringify(after)
}
