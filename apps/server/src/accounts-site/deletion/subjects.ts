/**
 * Whose account a deletion is about: the account's id while the deletion goes on, and afterwards only the id's digest,
 * by which somebody who still knows the id can recognise the deletion.
 */
import { sha256Hex } from '../../lib/tokens.ts'

const HASHED = 'sha256:'

/** What replaces the account's id in the records of a finished deletion. */
export function hashedSubject(accountId: string): string {
  return HASHED + sha256Hex(accountId)
}

export function isSubject(stored: string, accountId: string): boolean {
  return stored === accountId || stored === hashedSubject(accountId)
}

export function isHashed(stored: string): boolean {
  return stored.startsWith(HASHED)
}

/** The digest that receipts carry. */
export function subjectHashOf(stored: string): string {
  return isHashed(stored) ? stored.slice(HASHED.length) : sha256Hex(stored)
}
