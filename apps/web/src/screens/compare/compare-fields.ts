/** Which fields of two versions of an item are shown side by side, and how they are written. */
import {
  type ConflictField,
  conflictFields,
  ITEM_TYPE_ORDER,
  type ItemPayload,
  secretFieldKeys,
  textOf,
} from '@orvane-tavra/web-core'

/** Shown even where both versions agree, because people recognise an item by these fields. */
export const COMPARE_ALWAYS_SHOWN: ReadonlySet<string> = new Set([
  'username',
  'password',
  'url',
  'notes',
  'service',
  'endpoint',
  'secret',
])

export const COMPARE_SECRET_KEYS: ReadonlySet<string> = new Set(ITEM_TYPE_ORDER.flatMap(secretFieldKeys))

const LABELS = new Map([
  ['url', 'Website'],
  ['totpSecret', 'One-time code'],
])

const savedAt = new Intl.DateTimeFormat(undefined, { dateStyle: 'medium', timeStyle: 'short' })

export function fieldsToCompare(current: ItemPayload, copy: ItemPayload): ConflictField[] {
  return conflictFields(current, copy).filter(({ key, same }) => !same || COMPARE_ALWAYS_SHOWN.has(key))
}

export function compareFieldLabel(key: string): string {
  return LABELS.get(key) ?? key.charAt(0).toUpperCase() + key.slice(1)
}

/** Returns the value as text, empty when there is none. A list holds the website passkeys of a login. */
export function describeValue(value: unknown): string {
  if (!Array.isArray(value)) return textOf(value)
  if (value.length === 0) return ''
  return value.length === 1 ? '1 passkey' : `${value.length} passkeys`
}

/** A bullet for each character, but at least 8 and at most 16, so that they tell little about the length. */
export function maskedValue(value: unknown): string {
  return '•'.repeat(Math.min(Math.max(textOf(value).length, 8), 16))
}

/** Empty for a time that can't be read. */
export function formatSavedAt(time: unknown): string {
  const timeMs = Date.parse(textOf(time))
  return Number.isNaN(timeMs) ? '' : savedAt.format(timeMs)
}
