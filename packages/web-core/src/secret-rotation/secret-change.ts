/**
 * What a payload remembers about its secret: whether it must be replaced, when it changed last, and its previous values.
 *
 * A website may refuse a new password, and then the one before it goes on working, or the one before that. Only the person
 * can know. So an item keeps every value that its secret has had, however many there are, until the person confirms that
 * the present one works. The time of that answer stays: of two versions, the other may still have the values from before it.
 */
import {
  type FieldKey,
  type ItemPayload,
  type ItemType,
  itemTypeOf,
  listOf,
  type ReplacedSecret,
  textOf,
  withoutKeys,
} from '../item-types/index.ts'

/** Left out when versions are compared or merged. An editor may drop these keys: `applySecretChange` puts them back. */
export const ROTATION_SYSTEM_KEYS = Object.freeze([
  'rotation',
  'secretHistory',
  'secretChangedAt',
  'secretConfirmedAt',
] as const)

type FieldsOfTypes = Readonly<Partial<Record<ItemType, readonly (FieldKey | 'notes')[]>>>

/** The secrets that can be replaced. */
export const ROTATABLE_FIELDS: FieldsOfTypes = { login: ['password'], api_secret: ['secret'], secure_note: ['notes'] }

/** The secrets whose previous values are kept. */
export const HISTORY_FIELDS: FieldsOfTypes = { login: ['password'], api_secret: ['secret'] }

/** When the secret last changed, or else when the item was made. */
export function secretChangedAt(payload: ItemPayload): string {
  return payload.secretChangedAt || payload.createdAt || '1970-01-01T00:00:00.000Z'
}

/**
 * When it was last known which secret is the right one: it was set then, by a person, an agent or a merge, or confirmed.
 * Returns an empty text if the item has had the same secret from the start.
 */
export function secretSettledAt(payload: ItemPayload): string {
  const replacedAt = listOf(payload.secretHistory).map((replaced) => textOf(replaced?.replacedAt))
  const times = [textOf(payload.secretChangedAt), textOf(payload.secretConfirmedAt), ...replacedAt]
  return times.sort().at(-1)!
}

/**
 * Returns what a person's edit is saved as. A new item, whose `previous` is null, starts with nothing remembered. What an
 * edit remembers always comes from the item that it replaces, and never from the editor: the person may have confirmed the
 * secret since the editor was opened.
 *
 * An edited conflict copy no longer says which fields it has left as they were.
 */
export function applySecretChange(
  previous: ItemPayload | null,
  next: ItemPayload,
  now: Date = new Date(),
): ItemPayload {
  const edit = withoutKeys(next, [...ROTATION_SYSTEM_KEYS, 'conflictKept'])
  if (!previous) return edit

  const changed = fieldsOf(ROTATABLE_FIELDS, previous).filter(
    (field) => previous.type !== next.type || textOf(previous[field]) !== textOf(next[field]),
  )
  if (changed.length === 0) return { ...edit, ...rotationKeysOf(previous) }

  const replacedAt = now.toISOString()
  const replaced = fieldsOf(HISTORY_FIELDS, previous)
    .filter((field) => changed.includes(field))
    .map((field) => ({ field, value: textOf(previous[field]), replacedAt }))
  // Older clients show the first entry alone, so it has to be the value that was there last.
  const secretHistory = distinctSecrets([...replaced, ...listOf(previous.secretHistory)], edit)
  const { secretConfirmedAt } = previous
  return {
    ...edit,
    ...(secretHistory.length > 0 && { secretHistory }),
    secretChangedAt: replacedAt,
    ...(secretConfirmedAt != null && { secretConfirmedAt }),
  }
}

/**
 * Returns what an agent's edit is saved as. The agent can't know whether the site has taken the new secret, so the item keeps
 * the old one. All else stays that tells whether the secret has to be replaced: the agent knows this one too.
 */
export function applyAgentChange(previous: ItemPayload, next: ItemPayload, now: Date = new Date()): ItemPayload {
  const { rotation, secretChangedAt } = previous
  const edit = withoutKeys(applySecretChange(previous, next, now), ['rotation', 'secretChangedAt'])
  return { ...edit, ...(rotation && { rotation }), ...(secretChangedAt && { secretChangedAt }) }
}

/**
 * Returns an edit without the previous values that the person has dropped on another device since the edit began.
 * `newest` is the item with that answer.
 */
export function withoutConfirmedSecrets(edit: ItemPayload, began: ItemPayload, newest: ItemPayload): ItemPayload {
  const { secretConfirmedAt } = newest
  if (textOf(secretConfirmedAt) <= textOf(began.secretConfirmedAt)) return edit
  const kept = new Set(listOf(newest.secretHistory).map((replaced) => textOf(replaced?.value)))
  const dropped = new Set(previousSecrets(began).map(({ value }) => textOf(value)))
  const secretHistory = previousSecrets(edit).filter(
    ({ value }) => kept.has(textOf(value)) || !dropped.has(textOf(value)),
  )
  const rest = withoutKeys(edit, ['secretHistory'])
  return { ...rest, ...(secretHistory.length > 0 && { secretHistory }), secretConfirmedAt }
}

/** Returns an edit that also remembers the secrets of `replaced`, a version that it wasn't made from. */
export function rememberingSecretsOf(replaced: ItemPayload, edit: ItemPayload, now: Date = new Date()): ItemPayload {
  const replacedAt = now.toISOString()
  const present = fieldsOf(HISTORY_FIELDS, replaced).map((field) => ({
    field,
    value: textOf(replaced[field]),
    replacedAt,
  }))
  const secretHistory = distinctSecrets([...present, ...previousSecrets(edit), ...previousSecrets(replaced)], edit)
  return secretHistory.length > 0 ? { ...edit, secretHistory } : edit
}

/** The previous values of an item's secret, the newest first. */
export function previousSecrets(payload: ItemPayload): ReplacedSecret[] {
  return distinctSecrets(listOf(payload.secretHistory), payload)
}

/** Returns each value once, and none that is still the item's secret. */
export function distinctSecrets(history: readonly ReplacedSecret[], payload: ItemPayload): ReplacedSecret[] {
  const seen = new Set(['', ...fieldsOf(HISTORY_FIELDS, payload).map((field) => textOf(payload[field]))])
  return history.filter((replaced) => {
    const value = textOf(replaced?.value)
    const isNew = !seen.has(value)
    seen.add(value)
    return isNew
  })
}

/** The payload once the person has confirmed that the present secret works. */
export function confirmSecretChange(payload: ItemPayload, now: Date = new Date()): ItemPayload {
  return { ...withoutKeys(payload, ['secretHistory']), secretConfirmedAt: now.toISOString() }
}

/** Whether two versions of an item have the same secret and the same previous ones, so that one answer counts for both. */
export function hasSameSecrets(a: ItemPayload, b: ItemPayload): boolean {
  return ['password', 'secret', 'secretHistory'].every((key) => JSON.stringify(a[key]) === JSON.stringify(b[key]))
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
