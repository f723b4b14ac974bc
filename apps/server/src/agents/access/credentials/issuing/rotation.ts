import type { Database } from '../../../../database/open-database.ts'
import { query } from '../../../../database/query.ts'
import { ValidationError } from '../../../../validate/checks.ts'
import type { FindCredential } from '../credential-rows.ts'
import { statusOf } from '../liveness.ts'
import type { Rotation } from './issue-request.ts'

const HOUR_MS = 60 * 60_000

export function createRotation(db: Database, find: FindCredential) {
  const endOverlap = query(db, 'UPDATE v1_agent_credentials SET overlap_until = ? WHERE credential_id = ?')

  /**
   * Lets the credential that is replaced work for some hours more, but never beyond its own expiry. Returns its install,
   * to which the successor also belongs.
   */
  return function replaceCredential(
    accountId: string,
    agentId: string,
    { replaces, overlapHours }: Rotation,
    now: number,
  ): string {
    const replaced = find(replaces)
    // The same answer for both, so that nobody learns which ids other accounts have.
    if (replaced?.account_id !== accountId) throw new ValidationError('replaces is not one of your credentials')
    if (replaced.agent_id !== agentId) throw new ValidationError('replaces belongs to a different agent')
    if (statusOf(replaced, now) !== 'active') throw new ValidationError('replaces is no longer live')
    if (replaced.overlap_until !== null) throw new ValidationError('replaces has already been replaced')
    endOverlap.run(Math.min(now + overlapHours * HOUR_MS, replaced.expires_at), replaces)
    return replaced.agent_uid
  }
}
