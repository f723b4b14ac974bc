/**
 * Memberships and item shares name the generation of the key that they hold. The generation of a new key is one above
 * the highest that anybody has.
 */
import type { ItemShare, VaultMembership } from '../records/index.ts'

export function highestGeneration(records: readonly (VaultMembership | ItemShare)[]): number {
  return Math.max(1, ...records.map(({ generation }) => generation ?? 1))
}

export function isActive({ status }: VaultMembership | ItemShare): boolean {
  return status === 'active'
}
