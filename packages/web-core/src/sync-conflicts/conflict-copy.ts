/**
 * A conflict copy: an edit that lost to another device's, kept as an item of its own until the person has compared
 * the two.
 */
import { type ItemPayload, TIMESTAMP_KEYS, titleOf, withoutKeys } from '../item-types/index.ts'
import { ROTATION_SYSTEM_KEYS, rotationKeysOf } from '../secret-rotation/secret-change.ts'

export const CONFLICT_SUFFIX = 'conflict copy'

/** Never compared or merged. The times are written anew with every save. */
export const CONFLICT_MARKERS: readonly string[] = ['conflictOf', 'conflictAt', ...TIMESTAMP_KEYS]

const NOT_COMPARED = ['type', ...CONFLICT_MARKERS, ...ROTATION_SYSTEM_KEYS]
const SUFFIX_AT_END = new RegExp(` \\(${CONFLICT_SUFFIX}[^)]*\\)$`)

export interface ConflictField {
  key: string
  /** What is absent reads as empty text. */
  current: unknown
  copy: unknown
  same: boolean
}

/** Which side the person wants for each field. */
export type MergePicks = Readonly<Record<string, 'current' | 'copy'>>

export function conflictCopyPayload(payload: ItemPayload, conflictOf: string, now: Date = new Date()): ItemPayload {
  const conflictAt = now.toISOString()
  const minute = conflictAt.slice(0, 16).replace('T', ' ')
  return { ...payload, title: `${baseTitle(payload)} (${CONFLICT_SUFFIX} ${minute} UTC)`, conflictOf, conflictAt }
}

/** One row for each field that either of the two has, the current item's first. */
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
 * The current item with what the person picked from the copy. Where nothing was picked the copy's value stands, since
 * it is the later edit. What is known about the secret's replacement stays the current item's.
 */
export function mergeConflictPayload(current: ItemPayload, copy: ItemPayload, picks: MergePicks = {}): ItemPayload {
  if (current.type !== copy.type) throw new Error('cannot merge items of different types')
  const picked = new Map(Object.entries(picks))
  const fields = conflictFields(current, copy).map((field) => {
    const takesCopy = !field.same && (picked.get(field.key) ?? 'copy') === 'copy'
    return [field.key, takesCopy ? field.copy : field.current]
  })
  const merged = Object.fromEntries(fields.filter(([, value]) => value !== ''))
  return { type: current.type, ...merged, ...rotationKeysOf(current) }
}

/** The copy as an item like any other, named after where it comes from. */
export function detachConflictCopy(copy: ItemPayload, label = 'copy'): ItemPayload {
  return { ...withoutKeys(copy, CONFLICT_MARKERS), title: `${baseTitle(copy)} (${label})` }
}

/** The title without the suffix of a conflict copy, so that a copy of a copy has only one. */
function baseTitle(payload: ItemPayload): string {
  return titleOf(payload).replace(SUFFIX_AT_END, '')
}

function comparedFields(payload: ItemPayload): Map<string, unknown> {
  return new Map(Object.entries(withoutKeys(payload, NOT_COMPARED)))
}

function isSame(current: unknown, copy: unknown): boolean {
  if (typeof current === 'string' || typeof copy === 'string') return current === copy
  return JSON.stringify(current) === JSON.stringify(copy)
}
