/**
 * The worst account that its owner can make in a few days: as much of everything as its limits let stand, written straight
 * into the database. Its agent, and one of whatever else has an id, have the id `ONE`, so that every route finds something
 * by it.
 */
import type { SQLInputValue } from 'node:sqlite'
import type { AccessGrant } from '@orvane-tavra/agent-broker'
import { MAX_SESSIONS } from '../apps/server/src/accounts/sessions/session-limit.ts'
import { MAX_CREDENTIALS } from '../apps/server/src/agents/access/credentials/issuing/credential-limit.ts'
import { MAX_GRANTS } from '../apps/server/src/agents/access/grants/grant-limit.ts'
import { MAX_PASSPORT_ROWS } from '../apps/server/src/agents/access/passports/saving/passport-request.ts'
import { aReceipt } from '../apps/server/src/agents/evidence/receipts/test/sample-receipts.ts'
import { MAX_MACHINES } from '../apps/server/src/agents/machines/machine-limit.ts'
import { aPublicKeyRecord } from '../apps/server/src/agents/machines/test/ada-with-machines.ts'
import { aGrant, anApproval, anAuditEvent } from '../apps/server/src/agents/test/records.ts'
import type { CiphertextStore } from '../apps/server/src/store/ciphertext-store.ts'
import { anItem, aVault } from '../apps/server/src/store/test/records.ts'

export const ONE = '11111111-1111-4111-8111-111111111111'
export const AGENT = 'bot'

const ITEMS = 150_000
const LONG_ITEMS = 300
/** What the daily growth allows within some three days. */
const USES = 60_000
const PASSPORTS = 100
/** Half of the agents have ended, all of them under one name. */
const AGENTS = MAX_CREDENTIALS / 2

const HOUR_MS = 60 * 60_000

/** As clients make them with the shortest secrets. */
export function aShortItem(userId: string, id: string, revision = 1) {
  const { encryptedPayload } = anItem()
  const sealed = { ...encryptedPayload, ciphertext: 'c2VhbGVk' }
  return anItem({ id, userId, vaultId: ONE, revision, encryptedItemKey: sealed, encryptedPayload: sealed })
}

export const itemIds = (count = ITEMS) => [ONE, ...Array.from({ length: count - 1 }, (_, n) => `item-${1_000_000 + n}`)]

export function fillWorstAccount({ db }: CiphertextStore, userId: string, now: number) {
  const earlier = new Date(now - HOUR_MS).toISOString()

  /** Adds rows in which each "#" stands for the number of the row. */
  function add(table: string, count: number, row: Record<string, SQLInputValue>) {
    const values = Object.values(row).map((value) =>
      typeof value === 'string' && value.includes('#') ? "replace(?, '#', 1000000 + n)" : '?',
    )
    db.prepare(`
      INSERT INTO ${table} (${Object.keys(row)})
      WITH RECURSIVE numbers (n) AS (VALUES (0) UNION ALL SELECT n + 1 FROM numbers WHERE n < ${count - 1})
      SELECT ${values} FROM numbers`).run(...Object.values(row))
  }

  function addItems(count: number, record: object, id: string) {
    const change = { user_id: userId, entity_type: 'item', entity_id: id, revision: 1, created_at: earlier }
    add('sync_changes', count, { ...change, record_json: JSON.stringify(record) })
  }

  function addGrants(count: number, id: string, over: Partial<AccessGrant>, holder?: string) {
    const grant = aGrant({ id, ownerUserId: userId, createdAt: earlier, updatedAt: earlier, ...over })
    add('vault_access_grants', count, {
      ...{ id, owner_user_id: userId, agent_id: grant.agentId, revision: 1, status: 'active', used_count: 0 },
      ...{ max_uses: 5, target_type: grant.target.type, target_id: grant.target.id },
      ...{ record_json: JSON.stringify(grant), updated_at: earlier },
    })
    const binding = { account_id: userId, grant_id: id, bound_at: 0 }
    if (holder) add('v1_agent_grant_bindings', count, { ...binding, agent_uid: holder })
  }

  function addAgents(count: number, agentUid: string, agentId: string, revokedAt: number | null) {
    const agent = { account_id: userId, agent_id: agentId, agent_uid: agentUid, created_at: now - HOUR_MS }
    add('v1_agents', count, { ...agent, retired_at: revokedAt })
    add('v1_agent_credentials', count, {
      ...{ ...agent, credential_id: agentUid, label: 'Laptop', channel: 'cli', secret_hash: Buffer.alloc(32) },
      ...{ expires_at: now + 24 * HOUR_MS, stop_epoch_at_issue: 0, revoked_at: revokedAt },
    })
  }

  db.exec('BEGIN')
  const addVault = db.prepare("INSERT INTO vaults VALUES (?, ?, 1, ?, 1, '', 0)")
  for (const id of [ONE, 'long']) addVault.run(id, userId, JSON.stringify(aVault({ id, userId })))
  const long = aShortItem(userId, 'long-#')
  const ciphertext = 'c2VhbGVk'.repeat(100_000)
  addItems(
    LONG_ITEMS,
    { ...long, vaultId: 'long', encryptedPayload: { ...long.encryptedPayload, ciphertext } },
    'long-#',
  )
  addItems(1, aShortItem(userId, ONE), ONE)
  addItems(ITEMS - 1, aShortItem(userId, 'item-#'), 'item-#')
  db.prepare(`
    INSERT INTO vault_items (id, vault_id, user_id, revision, record_json, sync_seq, updated_at, deleted)
    SELECT entity_id, record_json ->> 'vaultId', user_id, 1, record_json, seq, '', 0
    FROM sync_changes WHERE user_id = ? AND entity_type = 'item'`).run(userId)

  addAgents(AGENTS, 'ended-#', AGENT, now)
  addAgents(AGENTS - 10, 'agent-#', 'agent-#', null)
  const item = { type: 'item', id: 'item-#' } as const
  const vault = { type: 'vault', id: ONE } as const
  addGrants(AGENTS, 'of-ended-#', { agentId: AGENT, target: vault }, 'ended-#')
  addGrants(AGENTS, 'for-vault-#', { agentId: 'agent-#', target: vault }, 'agent-#')
  // Leaves room for the grants of the largest passport.
  addGrants(MAX_GRANTS - 2 * AGENTS - MAX_PASSPORT_ROWS - 1000, 'for-item-#', { agentId: AGENT, target: item })
  addGrants(1, ONE, { agentId: AGENT, target: vault }, ONE)

  const rules = itemIds(MAX_PASSPORT_ROWS).map((targetId) => ({
    ...{ targetType: 'item', targetId, operation: 'USE', mode: 'allowed' },
  }))
  const passport = { account_id: userId, version: 1, rows_json: JSON.stringify(rules), created_at: earlier }
  add('v1_agent_passport_versions', PASSPORTS, { ...passport, agent_uid: 'agent-#' })
  add('v1_agent_passport_versions', 1, { ...passport, agent_uid: ONE })

  const approval = anApproval({ id: 'approval-#', ownerUserId: userId, grantId: ONE, agentId: AGENT, status: 'denied' })
  const about = { owner_user_id: userId, grant_id: ONE, run_id: approval.runId, created_at: earlier }
  const asked = { ...about, grant_revision: 1, operation: 'USE', target_type: 'vault', target_id: ONE }
  add('vault_agent_approvals', 2 * USES, {
    ...{ ...asked, id: 'approval-#', purpose: approval.purpose, status: 'denied' },
    ...{ record_json: JSON.stringify(approval), updated_at: earlier },
  })
  const event = anAuditEvent({ id: 'event-#', ownerUserId: userId, grantId: ONE, agentId: AGENT })
  const logged = { ...about, event_type: event.eventType, record_json: JSON.stringify(event) }
  add('vault_agent_audit', 3 * USES, { ...logged, id: 'event-#' })
  const receipt = aReceipt('receipt-#', { ownerUserId: userId, grantId: ONE, agentId: AGENT })
  add('vault_agent_receipts', USES, {
    ...{ ...about, id: 'receipt-#', status: 'succeeded', record_json: JSON.stringify(receipt) },
  })

  const machine = { account_id: userId, created_at: now - HOUR_MS }
  const publicKey = JSON.stringify(aPublicKeyRecord({ ownerUserId: userId }))
  const enrolled = { ...machine, environment: 'build', label: 'Build', public_key_record_json: publicKey }
  add('v1_machines', MAX_MACHINES - 1, {
    ...enrolled,
    machine_uid: 'machine-#',
    stop_epoch_at_issue: 0,
    revoked_at: now,
  })
  add('v1_machines', 1, { ...enrolled, machine_uid: ONE, stop_epoch_at_issue: 0 })
  const use = { machine_uid: 'machine-1000000', item_id: ONE, run_id: 'run', created_at: now - HOUR_MS }
  add('v1_machine_uses', USES, { ...use, handle: 'use-#' })
  add('account_sessions', MAX_SESSIONS - 10, {
    ...{ token_hash: 'session-#', session_id: 'session-#', account_id: userId, method: 'password' },
    ...{ created_at: now, last_used_at: now, expires_at: now + 24 * HOUR_MS, device_label: 'Firefox on Linux' },
  })
  db.exec('COMMIT')
}
