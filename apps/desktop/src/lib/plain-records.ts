/** How the vault of the main process reads what it is handed: by windows, by its server and from files. */

const ID = /^(?!__)[\w-]{1,160}$/

/** An id of the owner's vaults or items. Those of the vault's own system begin with two underscores. */
export function isVaultId(value: unknown): value is string {
  return typeof value === 'string' && ID.test(value)
}

export function isRevision(value: unknown): value is number {
  return isWithin(value, Number.MAX_SAFE_INTEGER)
}

/** Whether a value is a whole number from `min` to `max`. */
export function isWithin(value: unknown, max: number, min = 1): value is number {
  return Number.isSafeInteger(value) && Number(value) >= min && Number(value) <= max
}

interface Keys {
  required?: readonly string[]
  optional?: readonly string[]
}

/**
 * Returns a copy of a plain object that has every required key and no key that isn't named, else null. No accessor is ever
 * called: its second answer could differ from the one that was checked.
 */
export function plainRecord(value: unknown, { required = [], optional = [] }: Keys): Record<string, unknown> | null {
  if (typeof value !== 'object' || value === null) return null
  const prototype = Object.getPrototypeOf(value)
  if (prototype !== Object.prototype && prototype !== null) return null

  const copy: Record<string, unknown> = {}
  for (const key of Reflect.ownKeys(value)) {
    const property = Reflect.getOwnPropertyDescriptor(value, key)
    if (typeof key !== 'string' || !property?.enumerable || !('value' in property)) return null
    if (!required.includes(key) && !optional.includes(key)) return null
    copy[key] = property.value
  }
  return required.every((key) => Object.hasOwn(copy, key)) ? copy : null
}
