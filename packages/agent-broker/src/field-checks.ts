import { GrantValidationError } from './grant-validation-error.ts'

export const OPAQUE_ID = /^[A-Za-z0-9._:-]{1,160}$/

/** An object with members of its own: neither null nor a list. */
export function isPlainObject(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

export function isOpaqueId(value: unknown): value is string {
  return typeof value === 'string' && OPAQUE_ID.test(value)
}

export function assertOpaqueId(value: unknown, field: string): asserts value is string {
  if (!isOpaqueId(value)) throw new GrantValidationError(`${field} must be an opaque id`)
}

/** Vault records whose ids begin with "__" are the client's own. No agent ever gets at them. */
export function isInternalId(id: unknown): boolean {
  return typeof id === 'string' && id.startsWith('__')
}
