import { raiseStopEpoch } from '../../../accounts/state/stop-epoch.ts'
import type { Database } from '../../../database/open-database.ts'
import { query } from '../../../database/query.ts'

export function createRevocation(db: Database) {
  const revokeOne = query(
    db,
    'UPDATE v1_agent_credentials SET revoked_at = ? WHERE account_id = ? AND credential_id = ? AND revoked_at IS NULL',
  )
  const revokeAll = query(
    db,
    'UPDATE v1_agent_credentials SET revoked_at = ? WHERE account_id = ? AND revoked_at IS NULL',
  )

  /** Changes nothing for another account's credential, or for one that is revoked already. */
  function revoke(accountId: string, credentialId: string, now: number) {
    revokeOne.run(now, accountId, credentialId)
  }

  /** Returns how many credentials it revoked. Expired ones that were never revoked count too. */
  function stopAll(accountId: string, now: number): number {
    raiseStopEpoch(db, accountId)
    return revokeAll.run(now, accountId).changes
  }

  return { revoke, stopAll }
}
