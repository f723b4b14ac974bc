import type { PassportMode, PassportRow } from './passport-rows.ts'

/** Where several rules cover a target, the strictest one holds. */
export const STRICTEST_FIRST: readonly PassportMode[] = ['never', 'ask', 'allowed']

export interface AskedTarget {
  operation?: string
  targetType?: PassportRow['targetType']
  targetId: string
  /** The vault in which an item is. Without it, only rules for the item itself count. */
  vaultId?: string | null
}

/** Returns what a passport says about a target, or null when it says nothing. */
export function effectiveMode(rows: readonly PassportRow[], asked: AskedTarget): PassportMode | null {
  return strictestMode(rows.filter((row) => covers(row, asked)).map(({ mode }) => mode))
}

/** Whether a rule is about a target. A rule for a vault covers the items in it, and one for an item nothing else. */
export function covers(
  row: PassportRow,
  { operation = 'USE', targetType = 'item', targetId, vaultId = null }: AskedTarget,
): boolean {
  const isTarget = row.targetType === targetType && row.targetId === targetId
  const isItsVault = targetType === 'item' && row.targetType === 'vault' && row.targetId === vaultId
  return row.operation === operation && (isTarget || isItsVault)
}

/** Returns null where no rule says anything. */
export function strictestMode(modes: readonly (PassportMode | undefined)[]): PassportMode | null {
  return STRICTEST_FIRST.find((mode) => modes.includes(mode)) ?? null
}
