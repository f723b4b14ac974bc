/*
 * Creates an agent credential inside a savepoint. A rotation takes over the install of the
 * credential that it replaces, and any other request gets one from installs.choose. The row is
 * stored next, and only then is the account's limit enforced, since makeRoom counts the new row
 * too. A throw at any step takes back the earlier writes, including a shortened overlap.
 */
import type { AgentCredentialRecord } from '@orvane-tavra/agent-broker'
import { stopEpochSql } from '../../../../accounts/state/stop-epoch.ts'
import type { Database } from '../../../../database/open-database.ts'
import { query } from '../../../../database/query.ts'
import { joinOrBegin, savepoint } from '../../../../database/transaction.ts'
import { base32 } from '../../../../lib/base32.ts'
import { sha256Hex } from '../../../../lib/tokens.ts'
import { type FindCredential, recordOf } from '../credential-rows.ts'
import { writeAgentCredential } from '../credential-text.ts'
import type { createInstalls } from '../installs.ts'
import { createCredentialLimit } from './credential-limit.ts'
import type { IssueRequest } from './issue-request.ts'
import { createRotation } from './rotation.ts'

const DAY_MS = 24 * 60 * 60_000
const MAX_ATTEMPTS = 4

export interface IssuedCredential {
  /** The whole text with its secret. Nobody can read it again. */
  credential: string
  record: AgentCredentialRecord
}

/**
 * Only a credential id that is already taken is passed over silently, with zero changes, which add
 * reads as a sign to draw again. The stop epoch is read in the same statement, and isLive later
 * compares it with the current one.
 */
const ADD_CREDENTIAL = `
  INSERT INTO v1_agent_credentials (
    credential_id, account_id, agent_id, agent_uid, label, channel, secret_hash, created_at, expires_at, replaces_id,
    stop_epoch_at_issue
  )
  VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7, ?8, ?9, ?10, ${stopEpochSql('?2')})
  ON CONFLICT (credential_id) DO NOTHING`

export function createIssuing(
  db: Database,
  random: (size: number) => Uint8Array,
  installs: ReturnType<typeof createInstalls>,
  find: FindCredential,
) {
  const replaceCredential = createRotation(db, find)
  const addCredential = query(db, ADD_CREDENTIAL)
  const makeRoom = createCredentialLimit(db)

  /** Stores a new credential, and what it changes of the one that it replaces and of installs: all of it or nothing. */
  return function issueCredential(accountId: string, request: IssueRequest, now: number): IssuedCredential {
    const { agentId, label, channel, expiresInDays, rotation } = request

    function add(agentUid: string, secret: string): string {
      const digest = Buffer.from(sha256Hex(secret), 'hex')
      const expiresAt = now + expiresInDays * DAY_MS
      // The order must match ?4 to ?10 in ADD_CREDENTIAL; the id, account and agent name before it
      // fill ?1 to ?3.
      const rest = [agentUid, label, channel, digest, now, expiresAt, rotation?.replaces ?? null]
      for (let attempt = 1; attempt <= MAX_ATTEMPTS; attempt++) {
        const id = base32(random(16))
        if (addCredential.run(id, accountId, agentId, ...rest).changes === 1) return id
      }
      throw new Error('no unused id was drawn for an agent credential')
    }

    function issue(): IssuedCredential {
      const agentUid = rotation
        ? replaceCredential(accountId, agentId, rotation, now)
        : installs.choose(accountId, agentId, now)
      // 32 random bytes become 43 characters. The digest is taken over this text, not over the
      // bytes, so a check has to hash the text as well.
      const secret = Buffer.from(random(32)).toString('base64url')
      const id = add(agentUid, secret)
      // Has to follow add. The new row keeps its install from being forgotten, and it can't be
      // forgotten itself, because it expires at least a day after now. That is why find(id) below
      // still has a row. With an overlap of 0 hours, the replaced credential has already ended and
      // can make the room.
      makeRoom(accountId, now)
      return { credential: writeAgentCredential(id, secret), record: recordOf(find(id)!, now) }
    }

    // The caller may have a transaction open, and may go on with it after a refusal.
    return joinOrBegin(db, () => savepoint(db, issue))
  }
}
