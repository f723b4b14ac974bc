/**
 * Who is a member of a shared vault, and the Vault Key sealed to each member.
 *
 * A membership names the generation of the key that its member holds, and the member can read only the envelope of that
 * generation. An envelope is written once and never replaced, but when the owner's account has no room left, a new one
 * takes the place of the earlier ones. A revoked membership stays in its table.
 */
import type { VaultKeyEnvelope, VaultMembership } from '@orvane-tavra/web-core/records'
import type { Database } from '../../database/open-database.ts'
import { query } from '../../database/query.ts'
import { AccessDeniedError } from '../../lib/refusals.ts'
import { assertNextRevision } from '../../lib/revision-rule.ts'
import type { AccountStorage } from '../account-storage.ts'
import { assertShareableVault, assertVaultOwner } from './assert-shareable.ts'
import { matches } from './matches.ts'
import { type ListedRow, ROWS_AT_ONCE, recordListText, rowsInParts } from './record-list.ts'
import { createShareLimits } from './share-limits.ts'

/** Sharing again keeps the row, whose number tells who has shared the longest. */
const SAVE_MEMBERSHIP = `
  INSERT INTO vault_memberships
    (vault_id, member_user_id, owner_user_id, revision, generation, status, record_json, updated_at)
  VALUES (?, ?, ?, ?, ?, ?, ?, ?)
  ON CONFLICT (vault_id, member_user_id) DO UPDATE SET
    owner_user_id = excluded.owner_user_id, revision = excluded.revision, generation = excluded.generation,
    status = excluded.status, record_json = excluded.record_json, updated_at = excluded.updated_at`

const SAVE_ENVELOPE = `
  INSERT INTO vault_key_envelopes (vault_id, recipient_user_id, generation, record_json, created_at)
  VALUES (?, ?, ?, ?, ?)`

export function createVaultShares(db: Database, storage: AccountStorage) {
  const findMembership = query<Pick<VaultMembership, 'revision' | 'generation' | 'status'> & { bytes: number }>(
    db,
    'SELECT revision, generation, status, octet_length(record_json) AS bytes FROM vault_memberships WHERE vault_id = ? AND member_user_id = ?',
  )
  const findRecords = query<ListedRow>(
    db,
    `SELECT member_user_id AS id, record_json FROM vault_memberships
     WHERE vault_id = ? AND member_user_id > ? ORDER BY member_user_id LIMIT ${ROWS_AT_ONCE}`,
  )
  const findHighest = query<{ generation: number | null }>(
    db,
    'SELECT max(generation) AS generation FROM vault_memberships WHERE vault_id = ?',
  )
  const findEnvelope = query(
    db,
    'SELECT 1 FROM vault_key_envelopes WHERE vault_id = ? AND recipient_user_id = ? AND generation = ?',
  )
  const removeEnvelopes = query<{ bytes: number }>(
    db,
    `DELETE FROM vault_key_envelopes WHERE vault_id = ? AND recipient_user_id = ?
     RETURNING octet_length(record_json) AS bytes`,
  )
  const saveMembership = query(db, SAVE_MEMBERSHIP)
  const saveEnvelope = query(db, SAVE_ENVELOPE)
  const assertRoom = createShareLimits(db, 'vault')

  /** Returns the memberships of a vault, revoked ones included, as JSON text in pieces. */
  function* listText(ownerUserId: string, vaultId: string): Generator<string, void> {
    assertShareableVault(vaultId)
    assertVaultOwner(db, ownerUserId, vaultId)
    yield* recordListText(rowsInParts((id) => findRecords.all(vaultId, id)))
  }

  function putMembership(
    ownerUserId: string,
    vaultId: string,
    memberUserId: string,
    record: VaultMembership,
    ifRevision: number | null,
  ) {
    assertShareableVault(vaultId)
    assertVaultOwner(db, ownerUserId, vaultId)
    const { revision, generation, status } = record
    const stored = findMembership.get(vaultId, memberUserId)
    assertNextRevision(stored?.revision ?? 0, ifRevision, revision)
    assertRoom(stored, { id: vaultId, ownerUserId, userId: memberUserId, status })
    if (!stored) storage.assertReserve(ownerUserId)

    const writtenAt = new Date().toISOString()
    const recordJson = JSON.stringify(record)
    storage.count(ownerUserId, Buffer.byteLength(recordJson) - (stored?.bytes ?? 0))
    saveMembership.run(vaultId, memberUserId, ownerUserId, revision, generation, status, recordJson, writtenAt)
    return { record }
  }

  function putEnvelope(ownerUserId: string, vaultId: string, recipientUserId: string, record: VaultKeyEnvelope) {
    assertShareableVault(vaultId)
    assertVaultOwner(db, ownerUserId, vaultId)
    const { generation } = record
    const membership = findMembership.get(vaultId, recipientUserId)
    if (membership?.status !== 'active' || membership.generation !== generation) {
      throw new AccessDeniedError('active membership generation required')
    }
    if (!matches(record, { kind: 'vaultKeyEnvelope', vaultId, ownerUserId, recipientUserId, role: 'viewer' })) {
      throw new AccessDeniedError('vault envelope identity mismatch')
    }
    assertNoEnvelope(vaultId, recipientUserId, generation)

    const recordJson = JSON.stringify(record)
    if (storage.count(ownerUserId, Buffer.byteLength(recordJson))) {
      for (const { bytes } of removeEnvelopes.all(vaultId, recipientUserId)) storage.count(ownerUserId, -bytes)
    }
    saveEnvelope.run(vaultId, recipientUserId, generation, recordJson, new Date().toISOString())
    return { record }
  }

  /**
   * Lets a new member in at the vault's current generation, or gives an active member a new envelope of the next
   * generation. Needs an open transaction.
   */
  function commit(
    ownerUserId: string,
    vaultId: string,
    membership: VaultMembership,
    envelope: VaultKeyEnvelope,
    ifRevision: number | null,
  ) {
    assertShareableVault(vaultId)
    assertVaultOwner(db, ownerUserId, vaultId)
    const { memberUserId, generation, role } = membership
    if (
      !matches(membership, { vaultId, ownerUserId, status: 'active' }) ||
      !matches(envelope, { vaultId, ownerUserId, recipientUserId: memberUserId, generation, role })
    ) {
      throw new AccessDeniedError('membership and envelope mismatch')
    }

    const current = findHighest.get(vaultId)?.generation ?? 1
    const isActive = findMembership.get(vaultId, memberUserId)?.status === 'active'
    if (generation !== current && !(isActive && generation === current + 1)) {
      throw new AccessDeniedError('stale vault share generation')
    }
    // Checked before the revision: a share that the client sends twice is forbidden, not a conflict.
    assertNoEnvelope(vaultId, memberUserId, generation)

    putMembership(ownerUserId, vaultId, memberUserId, membership, ifRevision)
    putEnvelope(ownerUserId, vaultId, memberUserId, envelope)
    return { membership, envelope }
  }

  function assertNoEnvelope(vaultId: string, recipientUserId: string, generation: number) {
    if (findEnvelope.get(vaultId, recipientUserId, generation)) {
      throw new AccessDeniedError('vault envelope already exists for generation')
    }
  }

  return { listText, putMembership, putEnvelope, commit }
}
