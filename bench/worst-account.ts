/**
 * The worst account that its owner can make in a few days: as much of everything as its limits let stand, written straight
 * into the database. Its agent, and one of whatever else has an id, have the same id, so that every route finds something by
 * it.
 */
import type { SQLInputValue } from 'node:sqlite'
import type { AccessGrant, VaultApproval } from '@orvane-tavra/agent-broker'
import { MAX_SESSIONS } from '../apps/server/src/accounts/sessions/session-limit.ts'
import { MAX_CREDENTIALS } from '../apps/server/src/agents/access/credentials/issuing/credential-limit.ts'
import { MAX_GRANTS, weighGrants } from '../apps/server/src/agents/access/grants/grant-limit.ts'
import { MAX_PASSPORT_ROWS } from '../apps/server/src/agents/access/passports/saving/passport-request.ts'
import { aReceipt } from '../apps/server/src/agents/evidence/receipts/test/sample-receipts.ts'
import { MAX_MACHINES } from '../apps/server/src/agents/machines/machine-limit.ts'
import { aPublicKeyRecord } from '../apps/server/src/agents/machines/test/ada-with-machines.ts'
import { aGrant, anApproval, anAuditEvent } from '../apps/server/src/agents/test/records.ts'
import { MAX_OF_ACCOUNT as MAX_APPROVALS } from '../apps/server/src/agents/uses/approvals/approval-store.ts'
import { MAX_PENDING_OF_ACCOUNT as MAX_ACCESS_REQUESTS } from '../apps/server/src/hosted-mcp/access-requests/access-requests.ts'
import { REMOTE_AGENT_IDS } from '../apps/server/src/hosted-mcp/authorisation/consent/remote-agents.ts'
import { MAX_ACCOUNT_MEGABYTES } from '../apps/server/src/records/account-storage.ts'
import { MAX_PEOPLE } from '../apps/server/src/records/sharing/share-limits.ts'
import { MAX_VAULTS } from '../apps/server/src/records/vault-store.ts'
import type { CiphertextStore } from '../apps/server/src/store/ciphertext-store.ts'
import { aMembership, anItemShare } from '../apps/server/src/store/test/a-share.ts'
import { anItem, aVault } from '../apps/server/src/store/test/records.ts'

/** It also comes through the hosted endpoint. */
export const [AGENT = ''] = REMOTE_AGENT_IDS

const ITEMS = 150_000
/**
 * 800,000 characters, so that few rows fill the storage that the short items leave.
 */
const LONG_CIPHERTEXT = 'c2VhbGVk'.repeat(100_000)
/** What the daily growth allows within some three days. */
const USES = 60_000
const PASSPORTS = 100
/** Half of the agents have ended, all of them under one name. */
const AGENTS = MAX_CREDENTIALS / 2
/** Each counts as ten. */
const LONG_GRANTS = 500

/**
 * Rows are dated an hour before `now`, or expire an hour or a day after it.
 */
const HOUR_MS = 60 * 60_000

/**
 * What the account is filled from. The same values also give the ids of its items, without asking
 * the database.
 */
export interface Worst {
  userId: string
  /** The id of one of everything. */
  one: string
  /**
   * In milliseconds. The dates of most rows are reckoned from it, so it should be the time at
   * which the account is then used.
   */
  now: number
  /** How much it has in its vaults and in its log, as a part of what is possible. Of all else it always has the most. */
  part: number
}

/** As clients make them with the shortest secrets. */
export function aShortItem({ userId, one }: Pick<Worst, 'userId' | 'one'>, id: string, revision = 1) {
  // The key and the payload share one short ciphertext. An `id` with "#" works too, as `add` puts
  // in the number later.
  const { encryptedPayload } = anItem()
  const sealed = { ...encryptedPayload, ciphertext: 'c2VhbGVk' }
  return anItem({ id, userId, vaultId: one, revision, encryptedItemKey: sealed, encryptedPayload: sealed })
}

/**
 * Has to number items as `add` does, from 1,000,000. A count of 3 gives `one`, `item-1000000-…`
 * and `item-1000001-…`.
 */
export function itemIds({ one, part }: Pick<Worst, 'one' | 'part'>, count = ITEMS * part): string[] {
  return [one, ...Array.from({ length: count - 1 }, (_, n) => `item-${1_000_000 + n}-${one}`)]
}

/**
 * Fills the tables in one transaction, without the checks that requests go through. Each record is
 * stored twice over, as JSON and as columns, and both are made from the same values so that they
 * agree.
 */
export function fillWorstAccount({ db }: CiphertextStore, account: Worst) {
  const { userId, one, now, part } = account
  const earlier = new Date(now - HOUR_MS).toISOString()
  const uses = USES * part

  /** Adds rows in which each "#" stands for the number of the row. */
  function add(table: string, count: number, row: Record<string, SQLInputValue>) {
    // All "#" of a row get the same number, so an id matches the one inside its JSON: in the third
    // row, `item-#-x` becomes `item-1000002-x`. Either form takes one parameter, which keeps the
    // values in line with the columns.
    const values = Object.values(row).map((value) =>
      typeof value === 'string' && value.includes('#') ? "replace(?, '#', 1000000 + n)" : '?',
    )
    // The query below yields its first row unconditionally, so a count of zero, or a negative one
    // from `left`, has to stop here.
    if (count < 1) return
    // Names of tables and columns become part of the SQL, so they have to be constants of this
    // code. A count of 3 gives n = 0, 1, 2, and a fraction is rounded up: 2.5 also gives three
    // rows.
    db.prepare(`
      INSERT INTO ${table} (${Object.keys(row)})
      WITH RECURSIVE numbers (n) AS (VALUES (0) UNION ALL SELECT n + 1 FROM numbers WHERE n < ${count - 1})
      SELECT ${values} FROM numbers`).run(...Object.values(row))
  }

  /** How many more the account can have. */
  function left(table: string, most: number): number {
    // Counts ended rows too, and those added earlier in this transaction.
    const { count } = db.prepare(`SELECT count(*) AS count FROM ${table} WHERE account_id = ?`).get(userId)!
    return most - Number(count)
  }

  // Writes the log of changes first, as many short items and then long ones up to the limit in
  // bytes. The table of current items is copied from it at the end.
  function addItems() {
    const change = { user_id: userId, entity_type: 'item', revision: 1, created_at: earlier }
    const addSome = (count: number, id: string, record: object) =>
      add('sync_changes', count, { ...change, entity_id: id, record_json: JSON.stringify(record) })
    // `one` is an item as well, so the next call adds one fewer.
    addSome(1, one, aShortItem(account, one))
    const id = `item-#-${one}`
    addSome(ITEMS * part - 1, id, aShortItem(account, id))

    // `total` gives 0 where `sum` would give null when there are no rows.
    const sum = 'SELECT total(octet_length(record_json)) AS bytes FROM sync_changes WHERE user_id = ?'
    const longId = `long-#-${one}`
    const short = aShortItem(account, longId)
    const encryptedPayload = { ...short.encryptedPayload, ciphertext: LONG_CIPHERTEXT }
    // The long items lie in a vault of their own, which `addVaults` adds, so the vault `one` holds
    // just short ones.
    const long = { ...short, vaultId: `long-${one}`, encryptedPayload }
    const bytesLeft = MAX_ACCOUNT_MEGABYTES * 1e6 * part - Number(db.prepare(sum).get(userId)!.bytes)
    // Only whole items fit. Each takes a little over 800,000 bytes, so 8 MB left would give 9, not
    // 10. When nothing is left, none is added.
    addSome(Math.floor(bytesLeft / JSON.stringify(long).length), longId, long)
    // Takes the vault from each record and the sequence from its change, so both tables agree. It
    // has to run after all changes are in.
    db.prepare(`
      INSERT INTO vault_items (id, vault_id, user_id, revision, record_json, sync_seq, updated_at, deleted)
      SELECT entity_id, record_json ->> 'vaultId', user_id, 1, record_json, seq, '', 0
      FROM sync_changes WHERE user_id = ? AND entity_type = 'item'`).run(userId)
    // The storage counts as full, whatever `part` is.
    db.prepare('INSERT OR REPLACE INTO account_storage VALUES (?, ?)').run(userId, MAX_ACCOUNT_MEGABYTES * 1e6)
  }

  function addVaults() {
    const addSome = (count: number, id: string) => {
      const record_json = JSON.stringify(aVault({ id, userId }))
      add('vaults', count, { id, user_id: userId, revision: 1, record_json, sync_seq: 1, updated_at: '', deleted: 0 })
    }
    addSome(1, one)
    addSome(1, `long-${one}`)
    // Two fewer, for the two vaults just added.
    addSome(MAX_VAULTS - 2, `vault-#-${one}`)

    // All memberships and shares have ended, but their rows still have to be read.
    const about = { ownerUserId: userId, vaultId: one, status: 'revoked' } as const
    const ended = { owner_user_id: userId, revision: 1, generation: 1, status: 'revoked', updated_at: earlier }
    const membership = JSON.stringify(aMembership('friend-#', about))
    add('vault_memberships', MAX_PEOPLE, {
      ...{ ...ended, vault_id: one, member_user_id: 'friend-#', record_json: membership },
    })
    const share = JSON.stringify(anItemShare('friend-#', { ...about, itemId: one }))
    add('item_shares', MAX_PEOPLE, { ...ended, item_id: one, recipient_user_id: 'friend-#', record_json: share })
  }

  // `over` changes the record, and the columns are read from the finished grant, so they follow.
  // With a `holder`, each grant is bound to an agent. If both ids contain "#", grant 1000005 goes
  // to agent 1000005.
  function addGrants(count: number, id: string, over: Partial<AccessGrant> = {}, holder?: string) {
    const target = { type: 'vault', id: one } as const
    const about = { agentId: AGENT, target, createdAt: earlier, updatedAt: earlier }
    const grant = aGrant({ id, ownerUserId: userId, ...about, ...over })
    add('vault_access_grants', count, {
      ...{ id, owner_user_id: userId, agent_id: grant.agentId, revision: 1, status: grant.status, used_count: 0 },
      ...{ max_uses: 5, target_type: grant.target.type, target_id: grant.target.id },
      ...{ record_json: JSON.stringify(grant), updated_at: earlier },
    })
    const binding = { account_id: userId, grant_id: id, bound_at: 0 }
    if (holder) add('v1_agent_grant_bindings', count, { ...binding, agent_uid: holder })
  }

  // The agent's uid is also the id of its credential, so each agent has exactly one. `revokedAt`
  // ends both, and null leaves both alive.
  function addAgents(count: number, agentUid: string, agentId: string, revokedAt: number | null) {
    const agent = { account_id: userId, agent_id: agentId, agent_uid: agentUid, created_at: now - HOUR_MS }
    add('v1_agents', count, { ...agent, retired_at: revokedAt })
    add('v1_agent_credentials', count, {
      ...{ ...agent, credential_id: agentUid, label: 'Laptop', channel: 'cli', secret_hash: Buffer.alloc(32) },
      ...{ expires_at: now + 24 * HOUR_MS, stop_epoch_at_issue: 0, revoked_at: revokedAt },
    })
  }

  /** The largest passport, with a grant for each rule. The grants of the one before it have ended. */
  function addPassports() {
    const targetIds = itemIds(account, MAX_PASSPORT_ROWS)
    const rules = targetIds.map((targetId) => ({ targetType: 'item', targetId, operation: 'USE', mode: 'allowed' }))
    const passport = { account_id: userId, version: 1, rows_json: JSON.stringify(rules), created_at: earlier }
    // Numbered like the living agents that `fillWorstAccount` adds, so these are their passports.
    add('v1_agent_passport_versions', PASSPORTS * part, { ...passport, agent_uid: `agent-#-${one}` })
    add('v1_agent_passport_versions', 1, { ...passport, agent_uid: one })

    const target = { type: 'item', id: `item-#-${one}` } as const
    // One fewer than the rules, because the grant `one` serves the rule for the item `one`. It has
    // to exist before, see the order at the end.
    addGrants(MAX_PASSPORT_ROWS - 1, `rule-#-${one}`, { target }, one)
    addGrants(MAX_PASSPORT_ROWS, `former-rule-#-${one}`, { target, status: 'revoked' }, one)
    // The number links three things: rule 1000004 is about item 1000004 and leads to grant
    // `rule-1000004-…`.
    add('v1_agent_passport_grants', MAX_PASSPORT_ROWS - 1, {
      ...{ account_id: userId, agent_uid: one, passport_version: 1 },
      ...{ row_key: `item:item-#-${one}:USE`, grant_id: `rule-#-${one}` },
    })
    const rowOfOne = { row_key: `item:${one}:USE`, grant_id: one }
    add('v1_agent_passport_grants', 1, { account_id: userId, agent_uid: one, passport_version: 1, ...rowOfOne })
  }

  /** Half of what waits for the owner was asked under an earlier revision of its grant, and half by hosted agents long ago. */
  function addApprovals() {
    const addSome = (count: number, id: string, over: Partial<VaultApproval>) => {
      const approval = anApproval({ id, ownerUserId: userId, grantId: one, agentId: AGENT, ...over })
      const { runId, status, purpose, grantRevision } = approval
      add('vault_agent_approvals', count, {
        ...{ id, owner_user_id: userId, grant_id: one, run_id: runId, created_at: earlier, updated_at: earlier },
        ...{ grant_revision: grantRevision, operation: 'USE', target_type: 'vault', target_id: one, purpose, status },
        record_json: JSON.stringify(approval),
      })
    }
    // Two for each use, so 120,000 when `part` is 1. They are already decided, unlike the two
    // halves below, which together make up the most that may wait.
    addSome(2 * uses, `approval-#-${one}`, { status: 'denied' })
    addSome(MAX_APPROVALS / 2, `stale-#-${one}`, { grantRevision: 7 })
    addSome(MAX_APPROVALS / 2, `overdue-#-${one}`, {})
    const operation = { account_id: userId, credential_id: one, grant_id: one, target_id: one, created_at: 0 }
    // Each operation has the number of the overdue approval it belongs to.
    add('remote_mcp_operations', MAX_APPROVALS / 2, {
      ...{ ...operation, operation_id: `operation-#-${one}`, run_id: 'run', approval_id: `overdue-#-${one}` },
    })
  }

  // Three events and one receipt for each use, so 180,000 and 60,000 when `part` is 1.
  function addLog() {
    const about = { owner_user_id: userId, grant_id: one, run_id: 'run', created_at: earlier }
    const event = anAuditEvent({ id: `event-#-${one}`, ownerUserId: userId, grantId: one, agentId: AGENT })
    const logged = { ...about, event_type: event.eventType, record_json: JSON.stringify(event) }
    add('vault_agent_audit', 3 * uses, { ...logged, id: event.id })
    const receipt = aReceipt(`receipt-#-${one}`, { ownerUserId: userId, grantId: one, agentId: AGENT })
    const record_json = JSON.stringify(receipt)
    add('vault_agent_receipts', uses, { ...about, id: receipt.id, status: 'succeeded', record_json })
  }

  function addMachines() {
    const publicKey = JSON.stringify(aPublicKeyRecord({ ownerUserId: userId }))
    const machine = { account_id: userId, created_at: now - HOUR_MS, environment: 'build', label: 'Build' }
    const enrolled = { ...machine, public_key_record_json: publicKey, stop_epoch_at_issue: 0 }
    // All machines but `one` are revoked.
    add('v1_machines', MAX_MACHINES - 1, { ...enrolled, machine_uid: `machine-#-${one}`, revoked_at: now })
    add('v1_machines', 1, { ...enrolled, machine_uid: one })
    // All uses belong to the first revoked machine, while the grants below belong to `one`.
    const use = { machine_uid: `machine-1000000-${one}`, item_id: one, run_id: 'run', created_at: now - HOUR_MS }
    add('v1_machine_uses', uses, { ...use, handle: `use-#-${one}` })
    // There are fewer grants than items, 60,000 to 150,000, so each names an item that exists.
    const granted = { machine_uid: one, vault_id: one, mode: 'allowed', generation: 1, daily_limit: 1, created_at: now }
    add('v1_machine_grants', uses, { ...granted, item_id: `item-#-${one}`, envelope_record_json: publicKey })
  }

  // The order matters: `left` and `weighGrants` fill up what the steps before them have left, and
  // passports and approvals refer to the grant `one`.
  db.exec('BEGIN')
  addItems()
  addVaults()
  addAgents(AGENTS, `ended-#-${one}`, AGENT, now)
  // Fills the account up with living agents. If 100 were allowed and one was there before, the 50
  // ended ones would leave room for 49.
  addAgents(left('v1_agent_credentials', MAX_CREDENTIALS), `agent-#-${one}`, 'agent-#', null)
  addGrants(1, one, {}, one)
  addPassports()
  addGrants(AGENTS, `of-ended-#-${one}`, {}, `ended-#-${one}`)
  addGrants(AGENTS, `for-vault-#-${one}`, { agentId: 'agent-#' }, `agent-#-${one}`)
  // 95 names of 9 × 10 + 2 + 8 = 100 characters, or 101 from number 100 on.
  const allowedHosts = Array.from({ length: 95 }, (_, n) => `${'long-name.'.repeat(9)}${n + 10}.example`)
  addGrants(LONG_GRANTS, `long-#-${one}`, { allowedHosts })
  // Has to come after all other grants, since it adds as many as the weight of those leaves.
  addGrants(MAX_GRANTS - weighGrants(db, userId), `for-item-#-${one}`, {
    target: { type: 'item', id: `item-#-${one}` },
  })
  addApprovals()
  addLog()
  addMachines()
  const asked = { account_id: userId, agent_id: AGENT, agent_uid: one, credential_id: one, operation: 'USE' }
  // Each asks for a site of its own, and none has expired at `now`.
  add('tavra_agent_access_requests', MAX_ACCESS_REQUESTS, {
    ...{ ...asked, id: `request-#-${one}`, site: 'https://site-#.example', host: 'site-#.example', purpose: 'Pay' },
    ...{ status: 'pending', created_at: now, expires_at: now + HOUR_MS },
  })
  // Sessions that exist already are kept and counted, so whoever is signed in stays so.
  add('account_sessions', left('account_sessions', MAX_SESSIONS), {
    ...{ token_hash: `session-#-${one}`, session_id: `session-#-${one}`, account_id: userId, method: 'password' },
    ...{ created_at: now, last_used_at: now, expires_at: now + 24 * HOUR_MS, device_label: 'Firefox on Linux' },
  })
  db.exec('COMMIT')
}
