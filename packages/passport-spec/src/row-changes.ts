import { type PassportMode, type PassportRow, passportRowKey } from './passport-rows.ts'
import { STRICTEST_FIRST } from './passport-rule.ts'

/** A rule that is new, that goes, or that holds in another way than before. */
export interface RowChange {
  key: string
  row: PassportRow
  /** Null when there was no rule for the target. */
  from: PassportMode | null
  /** Null when there is none any more. */
  to: PassportMode | null
}

/** Returns what differs between two versions of a passport: first the rows of the new one, in their order. */
export function changesBetween(former: ReadonlyMap<string, PassportRow>, rows: readonly PassportRow[]): RowChange[] {
  const changes: RowChange[] = []
  const keys = new Set<string>()
  for (const row of rows) {
    const key = passportRowKey(row)
    const from = former.get(key)?.mode ?? null
    keys.add(key)
    if (from !== row.mode) changes.push({ key, row, from, to: row.mode })
  }
  for (const [key, row] of former) {
    if (!keys.has(key)) changes.push({ key, row, from: row.mode, to: null })
  }
  return changes
}

/**
 * Returns whether a change lets the agent do more. The end of an explicit refusal counts too. Rules for a vault aren't
 * weighed against rules for its items.
 */
export function widens({ from, to }: RowChange): boolean {
  if (to === null) return from === 'never'
  return STRICTEST_FIRST.indexOf(to) > STRICTEST_FIRST.indexOf(from ?? 'never')
}
