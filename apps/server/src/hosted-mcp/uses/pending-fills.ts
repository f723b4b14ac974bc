/**
 * The uses that the owner's browser has to carry out.
 *
 * An agent behind the hosted endpoint has no vault that could release a secret, so the owner's browser fills it in. The
 * browser that reads the list first takes on every fill in it, and gets for each a handle with which it reports the
 * result. Nobody is offered a fill a second time, so an approved use is carried out once at most.
 */
import type { TargetType } from '@orvane-tavra/agent-broker'
import type { AgentIdentity } from '../../agents/access/credentials/agent-credentials.ts'
import type { UseRow } from '../../agents/uses/use-table.ts'
import type { Database } from '../../database/open-database.ts'
import { query } from '../../database/query.ts'
import { immediate } from '../../database/transaction.ts'
import { randomToken, sha256Hex } from '../../lib/tokens.ts'

/** What a browser learns of a fill. */
interface PendingFill {
  /** For the report of the result. */
  handle: string
  agentId: string
  grantId: string
  runId: string
  targetType: TargetType
  targetId: string
  purpose: string
  /** The only host at which the login may be filled. Without one, it may be filled nowhere. */
  authorisedHost: string | null
  createdAt: string
}

interface WaitingRow extends UseRow {
  authorised_host: string | null
}

/** The use behind a fill that a browser has taken on, and the agent that made it. */
interface TakenFill {
  handleHash: string
  agent: Omit<AgentIdentity, 'channel'>
}

export type PendingFills = ReturnType<typeof createPendingFills>

/** The most fills that a browser takes on at once. */
const MAX_TAKEN = 20

// The cross join keeps the order in which the tables are read: an account's uses may be many thousands. Fills whose grant
// has ended pile up and can never be allowed again, and browsers ask every few seconds. So they are left out here.
const FIND_WAITING = `
  SELECT used.*, relay.authorised_host FROM remote_mcp_relays AS relay
  CROSS JOIN v1_agent_uses AS used ON used.handle_hash = relay.use_handle_hash
  WHERE relay.account_id = ? AND relay.relay_hash IS NULL
    AND NOT EXISTS (
      SELECT 1 FROM vault_access_grants AS grants WHERE grants.id = used.grant_id
        AND (grants.status = 'revoked' OR unixepoch(grants.expires_at, 'subsec') * 1000 <= ?)
    )
  ORDER BY relay.rowid DESC`

const FIND_TAKEN = `
  SELECT used.handle_hash, used.credential_id, used.agent_id, credential.agent_uid FROM remote_mcp_relays AS relay
  JOIN v1_agent_uses AS used ON used.handle_hash = relay.use_handle_hash
  JOIN v1_agent_credentials AS credential ON credential.credential_id = used.credential_id
  WHERE relay.relay_hash = ? AND used.account_id = ?`

export function createPendingFills(db: Database) {
  const insert = query(
    db,
    'INSERT INTO remote_mcp_relays (account_id, use_handle_hash, authorised_host) VALUES (?, ?, ?)',
  )
  const findWaiting = query<WaitingRow>(db, FIND_WAITING)
  const setTaken = query(db, 'UPDATE remote_mcp_relays SET relay_hash = ? WHERE use_handle_hash = ?')
  const findTaken = query<{ handle_hash: string; credential_id: string; agent_id: string; agent_uid: string }>(
    db,
    FIND_TAKEN,
  )
  const remove = query(db, 'DELETE FROM remote_mcp_relays WHERE use_handle_hash = ?')

  /** Lets a browser of the owner carry out a use. Only in the transaction that reserves it. */
  function add(accountId: string, handleHash: string, authorisedHost: string) {
    insert.run(accountId, handleHash, authorisedHost)
  }

  /**
   * Returns the newest fills that wait and are still allowed. From then on they belong to the caller alone. The others go
   * on waiting: the owner may allow them again. `now` is in milliseconds.
   */
  function take(accountId: string, now: number, isStillAllowed: (use: UseRow) => boolean): PendingFill[] {
    return immediate(db, () => {
      const waiting = Iterator.from(findWaiting.iterate(accountId, now))
      const allowed = waiting.filter(isStillAllowed)
      return allowed.take(MAX_TAKEN).toArray().map(takeOne)
    })
  }

  function takeOne(row: WaitingRow): PendingFill {
    const handle = randomToken()
    setTaken.run(sha256Hex(handle), row.handle_hash)
    return {
      handle,
      agentId: row.agent_id,
      grantId: row.grant_id,
      runId: row.run_id,
      targetType: row.target_type,
      targetId: row.target_id,
      purpose: row.purpose,
      authorisedHost: row.authorised_host,
      createdAt: new Date(row.created_at).toISOString(),
    }
  }

  /** Returns the fill of this handle, or null when the account has none, or not any more. */
  function find(accountId: string, handle: string): TakenFill | null {
    const row = findTaken.get(sha256Hex(handle), accountId)
    if (!row) return null
    const { handle_hash: handleHash, credential_id: credentialId, agent_id: agentId, agent_uid: agentUid } = row
    return { handleHash, agent: { accountId, credentialId, agentId, agentUid } }
  }

  return { add, take, find, remove: (handleHash: string) => void remove.run(handleHash) }
}
