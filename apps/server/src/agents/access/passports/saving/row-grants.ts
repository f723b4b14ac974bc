/**
 * The grants that carry out the rules of passports: one for each rule that allows uses, or lets the agent ask for them.
 * A grant serves every version in which its rule is the same, so that no agent gets back uses that it has spent.
 *
 * A passport can have ten thousand rules, so the grants of the next version are made ready in steps.
 */
import { randomUUID } from 'node:crypto'
import type { AccessGrant } from '@orvane-tavra/agent-broker'
import { type PassportRow, passportRowKey } from '@orvane-tavra/passport-spec'
import type { PassportVersion } from '@orvane-tavra/web-core/records'
import { query } from '../../../../database/query.ts'
import { stageRows } from '../../../../database/staged-rows.ts'
import type { Steps } from '../../../../lib/steps.ts'
import { assertGrantTarget } from '../../../../records/targets.ts'
import { type AgentGrants, revokeGrants } from '../../grants/grant-store.ts'

type Holder = Pick<AccessGrant, 'ownerUserId' | 'agentId'>

/** The grants of a version by the keys of its rows, as they were when they were read. Those that are gone are null. */
export interface FormerGrants {
  byKey: ReadonlyMap<string, AccessGrant | null>
  /** Grows with every change of one of them. */
  revisions: number
}

export interface StagedGrants {
  table: string
  /** How many of them are new. */
  count: number
  /** All of the next version, in the order of its rows. */
  grants: AccessGrant[]
}

const MAX_USES = 10_000
const STAGED_COLUMNS = [
  'row_key TEXT',
  'id TEXT',
  'max_uses INTEGER',
  'expires_at TEXT',
  'target_type TEXT',
  'target_id TEXT',
  'record_json TEXT',
]

const SERVING = `
  FROM v1_agent_passport_grants AS served
  LEFT JOIN vault_access_grants AS stored ON stored.id = served.grant_id AND owner_user_id = served.account_id
  WHERE served.account_id = ? AND agent_uid = ? AND passport_version = ?`

export function createRowGrants(store: AgentGrants) {
  const { db } = store
  const findAll = query<{ row_key: string; record_json: string | null }>(db, `SELECT row_key, record_json ${SERVING}`)
  const sumRevisions = query<{ sum: number }>(db, `SELECT coalesce(sum(stored.revision), 0) AS sum ${SERVING}`)

  function* read(accountId: string, agentUid: string, version: number): Steps<FormerGrants> {
    const byKey = new Map<string, AccessGrant | null>()
    let revisions = 0
    for (const { row_key, record_json } of findAll.all(accountId, agentUid, version)) {
      const grant: AccessGrant | null = record_json && JSON.parse(record_json)
      byKey.set(row_key, grant)
      revisions += grant?.revision ?? 0
      yield
    }
    return { byKey, revisions }
  }

  /** Whether none of a version's grants has changed since it was read. */
  function areUnchanged(accountId: string, agentUid: string, version: number, { revisions }: FormerGrants): boolean {
    return sumRevisions.get(accountId, agentUid, version)!.sum === revisions
  }

  /** Makes the grants of the next version ready. `changed` are the keys of the rules that differ. The caller drops the table. */
  function* stage(
    holder: Holder,
    next: PassportVersion,
    changed: ReadonlySet<string>,
    { byKey: former }: FormerGrants,
  ): Steps<StagedGrants> {
    const grants: AccessGrant[] = []
    let count = 0
    const allowing = next.rows.filter(({ mode }) => mode !== 'never')
    const table = yield* stageRows(db, STAGED_COLUMNS, allowing, (row, insert) => {
      const key = passportRowKey(row)
      const kept = changed.has(key) ? null : former.get(key)
      const grant = kept ?? newGrant(row, holder, next, former.get(key))
      if (!kept) {
        assertGrantTarget(db, holder.ownerUserId, grant.target)
        count++
      }
      const { id, maxUses, expiresAt, target } = grant
      const recordJson = kept ? null : JSON.stringify(grant)
      insert.run(grants.length, key, id, maxUses, expiresAt ?? null, target.type, target.id, recordJson)
      grants.push(grant)
    })
    return { table, count, grants }
  }

  /** Ends the grants of all rules that have changed, and stores those of the next version. Needs an open transaction. */
  function put(
    { ownerUserId, agentId }: Holder,
    agentUid: string,
    next: PassportVersion,
    changed: ReadonlySet<string>,
    { byKey: former }: FormerGrants,
    stagedGrants: StagedGrants,
  ) {
    const { table } = stagedGrants
    const ended = [...changed].flatMap((key) => former.get(key)?.id ?? [])
    revokeGrants(db, ownerUserId, ended, next.createdAt)
    store.putStagedAgentGrants(ownerUserId, agentId, stagedGrants)
    query(
      db,
      `INSERT INTO v1_agent_grant_bindings (account_id, grant_id, agent_uid, bound_at)
       SELECT ?, id, ?, ? FROM ${table} WHERE record_json IS NOT NULL`,
    ).run(ownerUserId, agentUid, Date.parse(next.createdAt))
    query(
      db,
      `INSERT INTO v1_agent_passport_grants (account_id, agent_uid, passport_version, row_key, grant_id)
       SELECT ?, ?, ?, row_key, id FROM ${table} ORDER BY position`,
    ).run(ownerUserId, agentUid, next.version)
  }

  return { read, areUnchanged, stage, put }
}

/** `replaced` is the grant that carried out the same rule in another mode. Its uses and its end aren't renewed. */
function newGrant(
  { targetType, targetId, operation, mode }: PassportRow,
  holder: Holder,
  { version, createdAt }: PassportVersion,
  replaced: AccessGrant | null | undefined,
): AccessGrant {
  // Ids of one version begin alike. Else their entries in the indexes would lie all over the file, and take long to write.
  const start = version.toString(16).padStart(8, '0')
  return {
    kind: 'vaultAccessGrant',
    version: 1,
    id: `ot-${start}${randomUUID().slice(start.length)}`,
    ...holder,
    target: { type: targetType, id: targetId },
    operations: [operation],
    // The web vault recognises the grants of rules by this purpose.
    purpose: `Passport v${version}`,
    expiresAt: replaced?.expiresAt ?? null,
    maxUses: replaced ? replaced.maxUses - replaced.usedCount : MAX_USES,
    usedCount: 0,
    unmetered: true,
    approvalMode: mode === 'ask' ? 'per_use' : 'none',
    status: 'active',
    revision: 1,
    createdAt,
    updatedAt: createdAt,
  }
}
