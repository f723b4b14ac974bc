/**
 * Rules whose grant has ended: it was revoked, is used up or has expired.
 *
 * The server carries out each rule that isn't "Never" by a grant. A save must not bring an ended grant back, so the
 * server refuses any version that keeps such a rule. The owner has to save it as "Never" first.
 */
import type { AccessGrant } from '@orvane-tavra/agent-broker'
import { type PassportRow, passportRowKey } from '@orvane-tavra/passport-spec'
import { grantState } from '../grants/grant-state.ts'

/** The server writes this purpose into the grants that it makes from rules. */
const PASSPORT_PURPOSE = /^Passport v\d+$/

/** Returns those of the rows to save that had a grant in the saved version, and have none any more. */
export function endedRules(
  rows: readonly PassportRow[],
  savedRows: readonly PassportRow[],
  grants: readonly AccessGrant[],
  now: number,
): PassportRow[] {
  const alive = new Set(
    grants
      .filter((grant) => PASSPORT_PURPOSE.test(grant.purpose) && grantState(grant, now) === 'active')
      .map(({ target }) => passportRowKey({ targetType: target.type, targetId: target.id, operation: 'USE' })),
  )
  const hadGrant = new Set(savedRows.filter(({ mode }) => mode !== 'never').map(passportRowKey))
  return rows.filter((row) => {
    const key = passportRowKey(row)
    return row.mode !== 'never' && hadGrant.has(key) && !alive.has(key)
  })
}

/** A vault can't be refused this way, since that would refuse every item in it for good. Its rule goes instead. */
export function withoutEnded(rows: readonly PassportRow[], endedRows: readonly PassportRow[]): PassportRow[] {
  const ended = new Set(endedRows.map(passportRowKey))
  return rows.flatMap((row): PassportRow[] => {
    if (!ended.has(passportRowKey(row))) return [row]
    return row.targetType === 'vault' ? [] : [{ ...row, mode: 'never' }]
  })
}
