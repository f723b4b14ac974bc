import type { PassportMode, PassportRow } from './passport-rows.ts'

export interface AskedTarget {
  operation?: string
  targetType?: PassportRow['targetType']
  targetId: string
  /** The vault in which an item is. Without it, only rules for the item itself count. */
  vaultId?: string | null
}

/**
 * Returns what a passport says about a target, or null when it says nothing.
 *
 * A rule for a vault covers the items in it. Where several rules cover a target, the strictest one holds.
 */
export function effectiveMode(
  rows: readonly PassportRow[],
  { operation = 'USE', targetType = 'item', targetId, vaultId = null }: AskedTarget,
): PassportMode | null {
  let strictest: PassportMode | null = null
  for (const row of rows) {
    const isTarget = row.targetType === targetType && row.targetId === targetId
    const isItsVault = targetType === 'item' && row.targetType === 'vault' && row.targetId === vaultId
    if (row.operation !== operation || !(isTarget || isItsVault)) continue
    if (row.mode === 'never') return 'never'
    if (strictest !== 'ask') strictest = row.mode
  }
  return strictest
}
