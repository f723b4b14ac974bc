/** Rules for what agents send. Whoever reads an agent's arguments applies the same ones. */

import { OrvaneTavraMcpError } from './errors.ts'

export const OPAQUE_ID = /^[A-Za-z0-9._:-]{1,160}$/
export const PURPOSE = /^[ -~]{1,200}$/

export function isOpaqueId(value: unknown): value is string {
  return typeof value === 'string' && OPAQUE_ID.test(value)
}

/** Accepts why an agent asks for access. The owner reads it, so it can't be blank. */
export function assertPurpose(value: unknown): asserts value is string {
  if (typeof value !== 'string' || !PURPOSE.test(value) || value.trim() === '') {
    throw new OrvaneTavraMcpError('INVALID_INPUT', 'purpose must be 1 to 200 printable characters')
  }
}
