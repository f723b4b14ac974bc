/**
 * The uses that the owner's browser has to carry out.
 *
 * An agent behind the hosted endpoint has no vault that could release a secret, so the owner's browser fills it in. The
 * browser that reads the list first takes on every fill in it, and gets for each a handle with which it reports the
 * result. Nobody is offered a fill a second time, so an approved use is carried out once at most.
 */
import type { TargetType } from '@orvane-tavra/agent-broker'
import { grantHasEndedSql } from '../../agents/access/grants/grant-end.ts'
import { createUseTable, grantOfUseSql, type UseRow } from '../../agents/uses/use-table.ts'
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

/** The most fills that a browser takes on at once. */
const MAX_TAKEN = 20

// Fills whose grant has ended pile up and can never be allowed again, and browsers ask every few seconds. So they are left
// out here.
const FIND_WAITING = `
  SELECT use_handle_hash FROM remote_mcp_relays AS relay
  WHERE account_id = ?1 AND relay_hash IS NULL AND NOT ${grantHasEndedSql(grantOfUseSql('relay.use_handle_hash'), '?2')}
  ORDER BY rowid DESC`

export function createPendingFills(db: Database) {
  const uses = createUseTable(db)
  const insert = query(
    db,
    'INSERT INTO remote_mcp_relays (account_id, use_handle_hash, authorised_host) VALUES (?, ?, ?)',
  )
  const findWaiting = query<{ use_handle_hash: string }>(db, FIND_WAITING)
  const setTaken = query<{ authorised_host: string | null }>(
    db,
    'UPDATE remote_mcp_relays SET relay_hash = ? WHERE use_handle_hash = ? RETURNING authorised_host',
  )
  const findTaken = query<{ use_handle_hash: string }>(
    db,
    'SELECT use_handle_hash FROM remote_mcp_relays WHERE relay_hash = ?',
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
      const waiting = Iterator.from(findWaiting.iterate(accountId, now)).map((row) => uses.find(row.use_handle_hash)!)
      return waiting.filter(isStillAllowed).take(MAX_TAKEN).toArray().map(takeOne)
    })
  }

  function takeOne(use: UseRow): PendingFill {
    const handle = randomToken()
    const taken = setTaken.get(sha256Hex(handle), use.handle_hash)
    return {
      handle,
      agentId: use.agent_id,
      grantId: use.grant_id,
      runId: use.run_id,
      targetType: use.target_type,
      targetId: use.target_id,
      purpose: use.purpose,
      authorisedHost: taken?.authorised_host ?? null,
      createdAt: new Date(use.created_at).toISOString(),
    }
  }

  /** Returns the use of this handle, or null when the account has none, or not any more. */
  function find(accountId: string, handle: string): UseRow | null {
    const handleHash = findTaken.get(sha256Hex(handle))?.use_handle_hash
    const use = handleHash === undefined ? undefined : uses.find(handleHash)
    return use?.account_id === accountId ? use : null
  }

  return { add, take, find, remove: (handleHash: string) => void remove.run(handleHash) }
}
