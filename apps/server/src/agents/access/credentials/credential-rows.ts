/** The stored credentials, and what the owner sees of them. */
import type { AgentChannel, AgentCredentialRecord } from '@orvane-tavra/agent-broker'
import { stopEpochSql } from '../../../accounts/state/stop-epoch.ts'
import type { Database } from '../../../database/open-database.ts'
import { query } from '../../../database/query.ts'
import { statusOf } from './liveness.ts'

/** A credential with the account's present stop epoch. Times are in milliseconds. */
export interface CredentialRow {
  credential_id: string
  account_id: string
  agent_id: string
  agent_uid: string
  label: string
  /**
   * The raw 32 bytes of a SHA-256 digest. With any other length `digestOf` returns null, and the
   * credential can't be matched.
   */
  secret_hash: Uint8Array
  channel: AgentChannel
  created_at: number
  expires_at: number
  revoked_at: number | null
  replaces_id: string | null
  overlap_until: number | null
  /**
   * Rounded down to the minute, so it can lie before `created_at`: created at 12:00:30 and used at
   * 12:00:45, it says 12:00:00.
   */
  last_used_at: number | null
  last_used_channel: AgentChannel | null
  stop_epoch_at_issue: number
  /**
   * Not a stored column: `SELECT_CREDENTIALS` works it out with every read, so rows of this type
   * have to come from that query.
   */
  agent_stop_epoch: number
}

/**
 * Looks in all accounts. A caller that acts for one account has to compare `account_id` itself, as
 * `revoke` does.
 */
export type FindCredential = (credentialId: string) => CredentialRow | undefined

/**
 * Has no condition yet; users append their own WHERE. The alias `credential` has to stay, since
 * the stop epoch is looked up through it.
 */
export const SELECT_CREDENTIALS = `
  SELECT *, ${stopEpochSql('credential.account_id')} AS agent_stop_epoch FROM v1_agent_credentials AS credential`

export function createCredentialRows(db: Database) {
  const findOne = query<CredentialRow>(db, `${SELECT_CREDENTIALS} WHERE credential_id = ?`)
  const findIds = query<{ credential_id: string }>(
    db,
    'SELECT credential_id FROM v1_agent_credentials WHERE account_id = ? ORDER BY created_at DESC, credential_id',
  )
  const find: FindCredential = (credentialId) => findOne.get(credentialId)

  /** Returns an account's credentials, the newest first. Each is read when it is asked for. */
  function* all(accountId: string): Generator<CredentialRow, void> {
    // Only the ids are held for the whole account. Credentials of the same millisecond are ordered
    // by id, so the order is stable.
    for (const { credential_id } of findIds.all(accountId)) {
      const row = find(credential_id)
      // A row can have gone since the ids were read, as the consumer decides when to go on.
      if (row) yield row
    }
  }

  return { find, all }
}

/** The install to which a credential belongs, whether or not the credential still works. */
export function installSql(credentialId: string): string {
  // The argument becomes part of the SQL, so pass a column or a placeholder such as "?", not an
  // id. Without a matching credential the result is NULL.
  return `(SELECT agent_uid FROM v1_agent_credentials WHERE credential_id = ${credentialId})`
}

/**
 * The digest, the account and the stop epochs stay behind. The status depends on `now`, so it can
 * change without a write.
 */
export function recordOf(row: CredentialRow, now: number): AgentCredentialRecord {
  return {
    credentialId: row.credential_id,
    agentId: row.agent_id,
    agentUid: row.agent_uid,
    label: row.label,
    channel: row.channel,
    status: statusOf(row, now),
    createdAt: isoTime(row.created_at),
    expiresAt: isoTime(row.expires_at),
    revokedAt: isoTimeOrNull(row.revoked_at),
    replacesId: row.replaces_id,
    overlapUntil: isoTimeOrNull(row.overlap_until),
    lastUsedAt: isoTimeOrNull(row.last_used_at),
    lastUsedChannel: row.last_used_channel,
  }
}

function isoTime(ms: number): string {
  return new Date(ms).toISOString()
}

function isoTimeOrNull(ms: number | null): string | null {
  // Compares with null, so that 0 still counts as a time.
  return ms === null ? null : isoTime(ms)
}
