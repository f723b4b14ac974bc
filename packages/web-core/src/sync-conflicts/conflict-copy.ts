/**
 * A conflict copy: an edit that lost to another device's, kept as an item of its own until the person has compared
 * the two.
 */
import {
  type ItemPayload,
  listOf,
  type ReplacedSecret,
  TIMESTAMP_KEYS,
  textOf,
  withoutKeys,
} from '../item-types/index.ts'
import {
  distinctSecrets,
  fieldsOf,
  HISTORY_FIELDS,
  previousSecrets,
  ROTATABLE_FIELDS,
  ROTATION_SYSTEM_KEYS,
  rotationKeysOf,
  secretSettledAt,
} from '../secret-rotation/secret-change.ts'

export const CONFLICT_SUFFIX = 'conflict copy'

/** What makes an item a conflict copy. */
const CONFLICT_MARKS = ['conflictOf', 'conflictAt', 'conflictKept', 'conflictSince']

/** Fields that are never compared or merged. Every save writes the times anew. */
export const CONFLICT_MARKERS: readonly string[] = [...CONFLICT_MARKS, ...TIMESTAMP_KEYS]

const NOT_COMPARED = ['type', ...CONFLICT_MARKERS, ...ROTATION_SYSTEM_KEYS]
/** The time in it is short. Without the limit, a title full of such beginnings would take seconds. */
const SUFFIX_AT_END = new RegExp(` \\(${CONFLICT_SUFFIX}[^)]{0,40}\\)$`)

export interface ConflictField {
  key: string
  /** A missing value reads as empty text. */
  current: unknown
  copy: unknown
  same: boolean
}

/** Which side the person wants for each field. */
export type MergePicks = Readonly<Record<string, 'current' | 'copy'>>

/**
 * `previous` is what the person began with. Then the copy also says which fields the edit has left as they were, and from
 * when that version is.
 */
export function conflictCopyPayload(
  payload: ItemPayload,
  conflictOf: string,
  now: Date = new Date(),
  previous: ItemPayload | null = null,
): ItemPayload {
  const conflictAt = now.toISOString()
  const minute = conflictAt.slice(0, 16).replace('T', ' ')
  const title = `${baseTitle(payload)} (${CONFLICT_SUFFIX} ${minute} UTC)`
  const copy = { ...withoutConflictMarks(payload), title, conflictOf, conflictAt }
  if (!previous) return copy
  const conflictSince = previous.updatedAt
  return { ...copy, conflictKept: keptFields(previous, payload), ...(conflictSince && { conflictSince }) }
}

function keptFields(previous: ItemPayload, edited: ItemPayload): string[] {
  return conflictFields(previous, edited).flatMap(({ key, same }) => (same ? [key] : []))
}

/** Returns a row for each field that either item has, first those of the current item. */
export function conflictFields(current: ItemPayload, copy: ItemPayload): ConflictField[] {
  const currentFields = comparedFields(current)
  const copyFields = comparedFields({ ...copy, title: baseTitle(copy) })
  const keys = new Set([...currentFields.keys(), ...copyFields.keys()])
  return Array.from(keys, (key) => {
    const values = { current: currentFields.get(key) ?? '', copy: copyFields.get(key) ?? '' }
    return { key, ...values, same: isSame(values.current, values.copy) }
  })
}

/**
 * Returns the picks that a merge starts with. The copy also holds what its device left as it was, and there the other
 * device's change counts. So does a value that only the current item has. Of two secrets, the one that was set or confirmed
 * later counts: a copy that another client has made doesn't say what it has left.
 */
export function startingPicks(current: ItemPayload, copy: ItemPayload): MergePicks {
  const secrets: readonly string[] = fieldsOf(ROTATABLE_FIELDS, current)
  const [currentSettledAt, copySettledAt] = [secretSettledAt(current), secretSettledAt(copy)]
  // After a restored backup the current item can be older than what the edit began with.
  const isOlder = textOf(current.updatedAt) < textOf(copy.conflictSince)
  const leftByCopy = isOlder ? [] : listOf(copy.conflictKept)
  function isNewerInCurrent(key: string): boolean {
    if (secrets.includes(key) && currentSettledAt !== copySettledAt) return currentSettledAt > copySettledAt
    return leftByCopy.includes(key)
  }
  const picked = conflictFields(current, copy).filter((field) => {
    const isOnlyInCurrent = textOf(field.copy) === ''
    return !field.same && textOf(field.current) !== '' && (isOnlyInCurrent || isNewerInCurrent(field.key))
  })
  return Object.fromEntries(picked.map(({ key }) => [key, 'current']))
}

/**
 * Returns every website passkey of both versions, or null if another client has written something else there. A merge
 * keeps them all whatever was picked, since a passkey can't be made again.
 */
export function passkeysOfBoth(current: ItemPayload, copy: ItemPayload): unknown[] | null {
  const [first, later] = [current.passkeys ?? [], copy.passkeys ?? []]
  if (!Array.isArray(first) || !Array.isArray(later)) return null
  const idOf = (passkey: unknown) => textOf(Object(passkey).credentialId) || JSON.stringify(passkey)
  const firstIds = new Set(first.map(idOf))
  return [...first, ...later.filter((passkey) => !firstIds.has(idOf(passkey)))]
}

/**
 * Returns the current item with the values that the person picked from the copy. A field without a pick gets the copy's
 * value, since that is the later edit. Of two passwords, the one that isn't taken stays as a previous value, and of two
 * secrets of one-time codes in the notes.
 */
export function mergeConflictPayload(
  current: ItemPayload,
  copy: ItemPayload,
  picks: MergePicks = {},
  now: Date = new Date(),
): ItemPayload {
  if (current.type !== copy.type) throw new Error('cannot merge items of different types')
  const picked = new Map(Object.entries(picks))
  const passkeys = passkeysOfBoth(current, copy)
  const fields = conflictFields(current, copy).map((field) => {
    if (field.key === 'passkeys' && passkeys) return [field.key, passkeys]
    const takesCopy = !field.same && (picked.get(field.key) ?? 'copy') === 'copy'
    return [field.key, takesCopy ? field.copy : field.current]
  })
  const taken = Object.fromEntries(fields.filter(([, value]) => value !== ''))
  const merged: ItemPayload = { type: current.type, ...taken }
  return { ...merged, ...otherCode(current, copy, merged), ...rememberedSecret(current, copy, merged, now) }
}

/**
 * Returns notes that also hold the secret of one-time codes that isn't taken. Only one of the two is valid, nobody knows
 * which, and a website shows it only once.
 */
function otherCode(current: ItemPayload, copy: ItemPayload, merged: ItemPayload): Pick<ItemPayload, 'notes'> {
  const [first, later, taken] = [current, copy, merged].map(({ totpSecret }) => textOf(totpSecret))
  const other = taken === first ? later : first
  const notes = textOf(merged.notes)
  // An earlier merge may have written it there.
  if (!other || other === taken || notes.includes(other)) return {}
  return { notes: [notes, `Secret key of the other one-time code: ${other}`].filter(Boolean).join('\n\n') }
}

/**
 * What the merged item remembers about its secret. The previous values of both versions stay, and so does the secret that
 * isn't taken, since any of them may be the one that works. The date is that of the secret that is taken.
 *
 * That an edit has left the secret as it was doesn't mean that the current item knows it: after a restored backup the copy
 * may be the only one that has it. What the copy has is only dropped if the person has confirmed the current item's secret
 * since.
 */
function rememberedSecret(current: ItemPayload, copy: ItemPayload, merged: ItemPayload, now: Date): ItemPayload {
  const [field] = fieldsOf(HISTORY_FIELDS, current)
  if (!field) return rotationKeysOf(current)

  const isCurrentTaken = textOf(merged[field]) === textOf(current[field])
  const isConfirmedSince = textOf(current.secretConfirmedAt) > secretSettledAt(copy)
  const isCopyOld = isConfirmedSince && listOf(copy.conflictKept).includes(field)
  if (isCurrentTaken && isCopyOld) return rotationKeysOf(current)

  const [taken, left] = isCurrentTaken ? [current, copy] : [copy, current]
  const value = textOf(left[field])
  const earlier = [...previousSecrets(current), ...(isCopyOld ? [] : previousSecrets(copy))].sort(newestFirst)
  // The version that is taken may have replaced this secret already, and others after it.
  const isReplaced = earlier.some(
    (replaced) => textOf(replaced.value) === value && textOf(replaced.replacedAt) > secretSettledAt(left),
  )
  const replaced = isReplaced ? [] : [{ field, value, replacedAt: now.toISOString() }]
  const secretHistory = distinctSecrets([...replaced, ...earlier], merged)
  return rotationKeysOf({
    ...current,
    secretHistory: secretHistory.length > 0 ? secretHistory : undefined,
    secretChangedAt: taken.secretChangedAt,
  })
}

function newestFirst(a: ReplacedSecret, b: ReplacedSecret): number {
  const [first, second] = [textOf(a.replacedAt), textOf(b.replacedAt)]
  return Number(first < second) - Number(first > second)
}

/** Returns a conflict copy as an ordinary item, with the title that it has. */
export function withoutConflictMarks(payload: ItemPayload): ItemPayload {
  return withoutKeys(payload, CONFLICT_MARKS)
}

/** Returns the copy as an ordinary item, with `label` in its title. */
export function detachConflictCopy(copy: ItemPayload, label = 'copy'): ItemPayload {
  return { ...withoutKeys(copy, CONFLICT_MARKERS), title: `${baseTitle(copy)} (${label})` }
}

/** The title without the suffix of a conflict copy, so that a copy of a copy has only one. */
function baseTitle(payload: ItemPayload): string {
  return (textOf(payload.title) || 'Untitled').replace(SUFFIX_AT_END, '')
}

function comparedFields(payload: ItemPayload): Map<string, unknown> {
  return new Map(Object.entries(withoutKeys(payload, NOT_COMPARED)))
}

function isSame(current: unknown, copy: unknown): boolean {
  if (typeof current === 'string' || typeof copy === 'string') return current === copy
  return JSON.stringify(current) === JSON.stringify(copy)
}
