/**
 * What a machine may use: single items, each with the item's key sealed to the machine, or "never".
 *
 * There is one row for a machine and an item, and a new grant replaces it.
 */
import type { ItemKeyEnvelope } from '@orvane-tavra/web-core/records'
import type { Database } from '../../database/open-database.ts'
import { query } from '../../database/query.ts'
import { AccessDeniedError } from '../../lib/refusals.ts'
import { vaultOfTarget } from '../../records/targets.ts'
import { ValidationError } from '../../validate/checks.ts'
import type { Enrolments } from './enrolment.ts'
import type { MachineGrantRequest } from './machine-requests.ts'
import { assertMachineEnvelope } from './signed-records.ts'

interface MachineGrant {
  envelopeRecord: ItemKeyEnvelope
  generation: number
  /** The item is no longer available when the machine has used all its items together so often within a day. */
  dailyLimit: number
}

interface GrantRow {
  vault_id: string
  envelope_record_json: string
  generation: number
  daily_limit: number
}

const SAVE = `
  INSERT INTO v1_machine_grants (
    machine_uid, item_id, vault_id, mode, envelope_record_json, generation, daily_limit, created_at
  )
  VALUES (?, ?, ?, ?, ?, ?, ?, ?)
  ON CONFLICT (machine_uid, item_id) DO UPDATE SET
    vault_id = excluded.vault_id, mode = excluded.mode, envelope_record_json = excluded.envelope_record_json,
    generation = excluded.generation, daily_limit = excluded.daily_limit, created_at = excluded.created_at,
    revoked_at = NULL`

export type MachineGrants = ReturnType<typeof createMachineGrants>

/** What writes takes part in the transaction that the caller has open. */
export function createMachineGrants(db: Database, enrolments: Enrolments) {
  const save = query(db, SAVE)
  const revokeOne = query(
    db,
    'UPDATE v1_machine_grants SET revoked_at = ? WHERE machine_uid = ? AND item_id = ? AND revoked_at IS NULL',
  )
  const find = query<GrantRow>(
    db,
    "SELECT * FROM v1_machine_grants WHERE machine_uid = ? AND item_id = ? AND mode = 'allowed' AND revoked_at IS NULL",
  )

  function put(accountId: string, machineUid: string, itemId: string, request: MachineGrantRequest, now: number) {
    const { vaultId, mode, envelopeRecord, generation, dailyLimit } = request
    const machine = enrolments.findActive(accountId, machineUid)
    if (vaultOfTarget(db, accountId, 'item', itemId) !== vaultId) throw new AccessDeniedError()

    if (mode === 'allowed') {
      const grant = { ownerUserId: accountId, recipientUserId: machineUid, itemId, vaultId, generation }
      assertMachineEnvelope(envelopeRecord, grant, JSON.parse(machine.public_key_record_json))
    } else if (envelopeRecord != null) {
      throw new ValidationError('never cannot carry an envelope')
    }
    const envelope = mode === 'allowed' ? JSON.stringify(envelopeRecord) : null
    save.run(machineUid, itemId, vaultId, mode, envelope, generation, dailyLimit, now)
    return { machineUid, itemId, mode, generation, dailyLimit }
  }

  /** Changes nothing where there is no grant. */
  function revoke(accountId: string, machineUid: string, itemId: string, now: number) {
    enrolments.find(accountId, machineUid)
    revokeOne.run(now, machineUid, itemId)
  }

  /** Returns the grant by which the machine may use the item, unless the item is gone or in another vault by now. */
  function usable(accountId: string, machineUid: string, itemId: string): MachineGrant | null {
    const row = find.get(machineUid, itemId)
    if (!row || vaultOfTarget(db, accountId, 'item', itemId) !== row.vault_id) return null
    const { envelope_record_json, generation, daily_limit: dailyLimit } = row
    return { envelopeRecord: JSON.parse(envelope_record_json), generation, dailyLimit }
  }

  return { put, revoke, usable }
}
