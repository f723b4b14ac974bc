/** Forms of values that requests, profiles and verifiers share. */
import { CredentialReason, refuse } from './reasons.ts'

const OPAQUE_ID = /^[\w.:-]{1,160}$/

export function isOpaqueId(value: unknown): value is string {
  return typeof value === 'string' && OPAQUE_ID.test(value)
}

/** A text of 1 to `maxLength` UTF-16 units without unpaired surrogates. */
export function isBoundedText(value: unknown, maxLength: number): value is string {
  return typeof value === 'string' && value.length >= 1 && value.length <= maxLength && value.isWellFormed()
}

/** A whole number from 1 up, such as a version or a revision. */
export function isCount(value: unknown): value is number {
  return Number.isSafeInteger(value) && (value as number) >= 1
}

/** Checks and returns a reading of the verifier's clock, in whole seconds. */
export function clockReading(value: unknown): number {
  if (!Number.isSafeInteger(value) || (value as number) < 0) refuse(CredentialReason.TIME, 'clock value is invalid')
  return value as number
}
