/**
 * Whom a deletion is about: the account's id while it goes on, and for good only the digest of it, by which somebody
 * who still knows the id can tell.
 */
import { sha256Hex } from '../../lib/tokens.ts'

const HASHED = 'sha256:'

/** What stands for an account in the records of its deletion. */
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
