/**
 * What a payload remembers about its secret: whether it must be replaced, when it changed last, and the previous value,
 * which is the last one known to work until the person confirms the new one.
 */
import {
  type FieldKey,
  type ItemPayload,
  type ItemType,
  itemTypeOf,
  listOf,
  textOf,
  withoutKeys,
} from '../item-types/index.ts'

/** Left out when versions are compared or merged. An editor may drop these keys: `applySecretChange` puts them back. */
export const ROTATION_SYSTEM_KEYS = Object.freeze(['rotation', 'secretHistory', 'secretChangedAt'] as const)

export const SECRET_HISTORY_LIMIT = 1

type FieldsOfTypes = Readonly<Partial<Record<ItemType, readonly (FieldKey | 'notes')[]>>>

/** The secrets that can be replaced. */
export const ROTATABLE_FIELDS: FieldsOfTypes = { login: ['password'], api_secret: ['secret'], secure_note: ['notes'] }

/** The secrets whose previous value is kept. */
export const HISTORY_FIELDS: FieldsOfTypes = { login: ['password'], api_secret: ['secret'] }

/** When the secret last changed, or else when the item was made. */
export function secretChangedAt(payload: ItemPayload): string {
  return payload.secretChangedAt || payload.createdAt || '1970-01-01T00:00:00.000Z'
}

/** Returns what a person's edit is saved as. A new item, whose `previous` is null, starts with nothing remembered. */
export function applySecretChange(
  previous: ItemPayload | null,
  next: ItemPayload,
  now: Date = new Date(),
): ItemPayload {
  const edit = withoutKeys(next, ROTATION_SYSTEM_KEYS)
  if (!previous) return edit

  const remembered = { ...rotationKeysOf(previous), ...rotationKeysOf(next) }
  const changed = fieldsOf(ROTATABLE_FIELDS, previous).filter(
    (field) => previous.type !== next.type || textOf(previous[field]) !== textOf(next[field]),
  )
  if (changed.length === 0) return { ...edit, ...remembered }

  const replacedAt = now.toISOString()
  const replaced = fieldsOf(HISTORY_FIELDS, previous)
    .filter((field) => changed.includes(field) && textOf(previous[field]) !== '')
    .map((field) => ({ field, value: textOf(previous[field]), replacedAt }))
  // If the secret changes again before the person confirms it, the oldest value is still the last one known to work.
  const history = [...listOf(previous.secretHistory), ...replaced, ...listOf(remembered.secretHistory)]
  const secretHistory = history.slice(0, SECRET_HISTORY_LIMIT)
  return { ...edit, ...(secretHistory.length > 0 && { secretHistory }), secretChangedAt: replacedAt }
}

/** The payload once the person has confirmed that the new secret works. */
export function confirmSecretChange(payload: ItemPayload): ItemPayload {
  return withoutKeys(payload, ['secretHistory'])
}

/** What a payload remembers about its secret, and nothing else of it. */
export function rotationKeysOf(payload: ItemPayload): ItemPayload {
  const held = ROTATION_SYSTEM_KEYS.filter((key) => payload[key] != null)
  return Object.fromEntries(held.map((key) => [key, payload[key]]))
}

export function fieldsOf(fields: FieldsOfTypes, payload: ItemPayload | null) {
  const type = itemTypeOf(payload)
  return (type && fields[type]) ?? []
}
