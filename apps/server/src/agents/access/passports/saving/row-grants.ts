/**
 * The grants that carry out the rules of passports: one for each rule that allows uses, or lets the agent ask for them.
 * A grant serves every version in which its rule is the same, so that no agent gets back uses that it has spent.
 */
import { randomUUID } from 'node:crypto'
import type { AccessGrant } from '@orvane-tavra/agent-broker'
import { type PassportRow, passportRowKey, type RowChange } from '@orvane-tavra/passport-spec'
import type { PassportVersion } from '@orvane-tavra/web-core/records'
import { query } from '../../../../database/query.ts'
import type { AgentCredentials } from '../../credentials/agent-credentials.ts'
import type { AgentGrants } from '../../grants/grant-store.ts'

interface RowGrant {
  row_key: string
  /** Null when the grant is gone. */
  record_json: string | null
}

type Holder = Pick<AccessGrant, 'ownerUserId' | 'agentId'>

const MAX_USES = 10_000

export function createRowGrants(store: AgentGrants, credentials: AgentCredentials) {
  const findAll = query<RowGrant>(
    store.db,
    `SELECT row_key, record_json FROM v1_agent_passport_grants AS served
     LEFT JOIN vault_access_grants AS stored ON stored.id = served.grant_id AND owner_user_id = served.account_id
     WHERE served.account_id = ? AND agent_uid = ? AND passport_version = ?`,
  )
  const insert = query(
    store.db,
    `INSERT INTO v1_agent_passport_grants (account_id, agent_uid, passport_version, row_key, grant_id)
     VALUES (?, ?, ?, ?, ?)`,
  )

  /** Returns the grants of a version by the keys of its rows, as the grants are now. */
  function read(accountId: string, agentUid: string, version: number): Map<string, AccessGrant | null> {
    const rows = findAll.all(accountId, agentUid, version)
    return new Map(rows.map(({ row_key, record_json }) => [row_key, record_json && JSON.parse(record_json)]))
  }

  /** Ends the grants of all rules that have changed, and returns those of the next version in the order of its rows. */
  function update(
    holder: Holder,
    agentUid: string,
    next: PassportVersion,
    changes: readonly RowChange[],
    former: ReturnType<typeof read>,
  ): AccessGrant[] {
    const accountId = holder.ownerUserId
    const changed = new Set(changes.map(({ key }) => key))
    for (const key of changed) {
      const ended = former.get(key)
      if (ended?.status === 'active') store.revokeAgentGrant(accountId, ended.id, next.createdAt)
    }
    const allowing = next.rows.filter(({ mode }) => mode !== 'never')
    return allowing.map((row) => {
      const key = passportRowKey(row)
      let grant = former.get(key)
      if (!grant || changed.has(key)) {
        grant = newGrant(row, holder, next, grant)
        store.putAgentGrant(accountId, grant)
        credentials.bindGrant(accountId, grant.id, agentUid)
      }
      insert.run(accountId, agentUid, next.version, key, grant.id)
      return grant
    })
  }

  return { read, update }
}

/** `replaced` is the grant that carried out the same rule in another mode. Its uses and its end aren't renewed. */
function newGrant(
  { targetType, targetId, operation, mode }: PassportRow,
  holder: Holder,
  { version, createdAt }: PassportVersion,
  replaced: AccessGrant | null | undefined,
): AccessGrant {
  return {
    kind: 'vaultAccessGrant',
    version: 1,
    id: `ot-${randomUUID()}`,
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
