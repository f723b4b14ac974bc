import type { AgentChannel } from '@orvane-tavra/agent-broker'
import type { Database } from '../../../database/open-database.ts'
import { query } from '../../../database/query.ts'
import { AuthError } from '../../../http/auth-error.ts'
import { sameDigest, sha256Hex } from '../../../lib/tokens.ts'
import type { CredentialRow, FindCredential } from './credential-rows.ts'
import { parseAgentCredential } from './credential-text.ts'

/** The agent behind a credential. */
export interface AgentIdentity {
  credentialId: string
  accountId: string
  agentId: string
  agentUid: string
  channel: AgentChannel
}

const MINUTE_MS = 60_000
const SHA256_BYTES = 32

export function createBearerMatch(db: Database, find: FindCredential) {
  const setLastUse = query(
    db,
    'UPDATE v1_agent_credentials SET last_used_at = ?, last_used_channel = channel WHERE credential_id = ?',
  )

  /** Returns the credential that the bearer token proves, whether or not it still works, or refuses. */
  function match(bearer: unknown): CredentialRow {
    const given = parseAgentCredential(bearer)
    if (!given) throw new AuthError()
    const row = find(given.id)
    // A digest is compared in any case, so that an unknown id takes as long as a wrong secret.
    if (!sameDigest(sha256Hex(given.secret), digestOf(row)) || !row) throw new AuthError()
    return row
  }

  /**
   * Kept to the minute, so that a busy agent doesn't cause a write with every request. Call it outside of transactions: a
   * full disk can undo a whole transaction, and the caller wouldn't notice.
   */
  function noteUse({ credential_id, last_used_at }: CredentialRow, now: number) {
    const minute = now - (now % MINUTE_MS)
    if (last_used_at !== null && last_used_at >= minute) return
    try {
      setLastUse.run(minute, credential_id)
    } catch {
      // With a full disk agents can still read what they may.
    }
  }

  return { match, noteUse }
}

/** Returns null for a credential that isn't there, or whose digest is damaged. */
export function digestOf(row: Pick<CredentialRow, 'secret_hash'> | undefined): string | null {
  return row?.secret_hash.length === SHA256_BYTES ? Buffer.from(row.secret_hash).toString('hex') : null
}

export function identityOf({ credential_id, account_id, agent_id, agent_uid, channel }: CredentialRow): AgentIdentity {
  return { credentialId: credential_id, accountId: account_id, agentId: agent_id, agentUid: agent_uid, channel }
}
