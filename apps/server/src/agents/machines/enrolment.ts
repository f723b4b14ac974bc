/**
 * The machines of an account.
 *
 * A machine is known by the public key that its owner has signed, and gets one token. It never gets another key: with a
 * new key it is another machine, and the old one ends with everything that was sealed to it. Its uses stay.
 */
import { randomBytes } from 'node:crypto'
import type { MachinePublicKeyRecord } from '@orvane-tavra/web-core/records'
import { stopEpochSql } from '../../accounts/state/stop-epoch.ts'
import type { Database } from '../../database/open-database.ts'
import { query } from '../../database/query.ts'
import { base32 } from '../../lib/base32.ts'
import { AccessDeniedError } from '../../lib/refusals.ts'
import { assertOpaqueId } from '../../validate/checks.ts'
import { AgentUseError } from '../access/agent-use-error.ts'
import { createMachineLimit } from './machine-limit.ts'
import { DEFAULT_TOKEN_DAYS, type Enrolment } from './machine-requests.ts'
import type { MachineTokens } from './machine-tokens.ts'
import { assertPublicKeyRecord } from './signed-records.ts'

/** Times are in milliseconds. */
interface MachineRow {
  machine_uid: string
  environment: string
  label: string
  public_key_record_json: string
  created_at: number
  revoked_at: number | null
}

interface ListedRow extends MachineRow {
  token_id: string | null
  expires_at: number | null
  last_used_at: number | null
  last_used_channel: string | null
}

export interface EnrolledMachine {
  machineUid: string
  token: string
}

/** A machine as its owner sees it. The token's members are null for a machine whose token was revoked. */
export interface MachineView {
  machineUid: string
  environment: string
  label: string
  publicKeyRecord: MachinePublicKeyRecord
  createdAt: string
  revokedAt: string | null
  tokenId: string | null
  expiresAt: string | null
  lastUsedAt: string | null
  lastUsedChannel: string | null
}

const INSERT = `
  INSERT INTO v1_machines (
    machine_uid, account_id, environment, label, public_key_record_json, created_at, stop_epoch_at_issue
  )
  VALUES (?1, ?2, ?3, ?4, ?5, ?6, ${stopEpochSql('?2')})`

const FIND_LISTED = `
  SELECT machine.*, token_id, expires_at, last_used_at, last_used_channel
  FROM v1_machines AS machine
  LEFT JOIN v1_machine_tokens AS token ON token.machine_uid = machine.machine_uid AND token.revoked_at IS NULL
  WHERE machine.rowid = ?`

export type Enrolments = ReturnType<typeof createEnrolments>

/** What writes takes part in the transaction that the caller has open. */
export function createEnrolments(db: Database, tokens: MachineTokens) {
  const findOne = query<MachineRow>(db, 'SELECT * FROM v1_machines WHERE machine_uid = ? AND account_id = ?')
  const findAll = query<{ rowid: number }>(
    db,
    'SELECT rowid FROM v1_machines WHERE account_id = ? ORDER BY created_at DESC, rowid DESC',
  )
  const findListed = query<ListedRow>(db, FIND_LISTED)
  const { makeRoom, assertWithin } = createMachineLimit(db)
  const insert = query(db, INSERT)
  const revokeMachine = query(db, 'UPDATE v1_machines SET revoked_at = ? WHERE machine_uid = ? AND revoked_at IS NULL')
  const revokeToken = query(
    db,
    'UPDATE v1_machine_tokens SET revoked_at = ? WHERE machine_uid = ? AND revoked_at IS NULL',
  )
  const deleteToken = query(db, 'DELETE FROM v1_machine_tokens WHERE machine_uid = ?')
  const deleteGrants = query(db, 'DELETE FROM v1_machine_grants WHERE machine_uid = ?')

  /** Returns the account's machine. Another account's machine looks like one that was never there. */
  function find(accountId: string, machineUid: string): MachineRow {
    assertOpaqueId(machineUid, 'machineUid')
    const row = findOne.get(machineUid, accountId)
    if (!row) throw new AgentUseError('not_found', 404)
    return row
  }

  /** Returns the account's machine, and refuses one that was revoked. */
  function findActive(accountId: string, machineUid: string): MachineRow {
    const row = find(accountId, machineUid)
    if (row.revoked_at !== null) throw new AccessDeniedError()
    return row
  }

  /** Returns the account's machines, newest first. Those that were revoked are included. Each is read when it is asked for. */
  function* list(accountId: string): Generator<MachineView, void> {
    for (const { rowid } of findAll.all(accountId)) yield* findListed.all(rowid).map(viewOf)
  }

  function enrol(accountId: string, enrolment: Enrolment, now: number): EnrolledMachine {
    const { environment, label, publicKeyRecord, days } = enrolment
    assertPublicKeyRecord(publicKeyRecord, accountId, environment)
    const machineUid = `mach_${base32(randomBytes(16))}`
    insert.run(machineUid, accountId, environment, label, JSON.stringify(publicKeyRecord), now)
    assertWithin(accountId)
    return { machineUid, token: tokens.issue(accountId, machineUid, environment, days, now) }
  }

  /** A second revocation keeps the time of the first. */
  function revoke(accountId: string, machineUid: string, now: number) {
    find(accountId, machineUid)
    revokeMachine.run(now, machineUid)
    revokeToken.run(now, machineUid)
  }

  function reenrol(accountId: string, machineUid: string, publicKeyRecord: unknown, now: number): EnrolledMachine {
    const { environment, label } = findActive(accountId, machineUid)
    revokeMachine.run(now, machineUid)
    deleteToken.run(machineUid)
    deleteGrants.run(machineUid)
    return enrol(accountId, { environment, label, publicKeyRecord, days: DEFAULT_TOKEN_DAYS }, now)
  }

  return { find, findActive, list, makeRoom, enrol, revoke, reenrol }
}

function viewOf(row: ListedRow): MachineView {
  return {
    machineUid: row.machine_uid,
    environment: row.environment,
    label: row.label,
    publicKeyRecord: JSON.parse(row.public_key_record_json),
    createdAt: new Date(row.created_at).toISOString(),
    revokedAt: isoTimeOrNull(row.revoked_at),
    tokenId: row.token_id,
    expiresAt: isoTimeOrNull(row.expires_at),
    lastUsedAt: isoTimeOrNull(row.last_used_at),
    lastUsedChannel: row.last_used_channel,
  }
}

function isoTimeOrNull(ms: number | null): string | null {
  return ms === null ? null : new Date(ms).toISOString()
}
