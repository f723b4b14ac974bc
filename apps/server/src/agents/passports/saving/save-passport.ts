/**
 * Saves the next version of a passport, and makes its rules hold.
 *
 * Each rule that allows uses, or lets the agent ask for them, is carried out by a grant of its own. The rules that refuse
 * are listed apart, where every use looks first. Most saves change one rule of many. What carries out the others is taken
 * over as it is, so that no agent gets back uses that it has spent.
 */
import { randomUUID } from 'node:crypto'
import type { AccessGrant } from '@orvane-tavra/agent-broker'
import { type PassportRow, passportRowKey } from '@orvane-tavra/passport-spec'
import type { PassportVersion, SavedPassport } from '@orvane-tavra/web-core/records'
import type { AccountSession } from '../../../http/callers.ts'
import { requireFresh } from '../../../http/fresh.ts'
import { AccessDeniedError } from '../../../lib/refusals.ts'
import { assertOpaqueId } from '../../../validate/checks.ts'
import type { AgentStore } from '../../agent-store.ts'
import type { AgentCredentials } from '../../credentials/agent-credentials.ts'
import { isUsable } from '../../grants/grant-end.ts'
import { findVaultId } from '../../targets.ts'
import type { Denials } from '../denials.ts'
import type { PassportVersions } from '../passport-versions.ts'
import { PassportConflictError } from './passport-conflict.ts'
import { canonicalRows, type SaveRequest } from './passport-request.ts'
import { changesBetween, widens } from './row-changes.ts'
import { createRowGrants } from './row-grants.ts'

export interface SaveParts {
  store: AgentStore
  credentials: AgentCredentials
  versions: PassportVersions
  denials: Denials
  now: () => number
}

const MAX_USES = 10_000

export function createPassportSaving({ store, credentials, versions, denials, now }: SaveParts) {
  const rowGrants = createRowGrants(store.db)

  /** Returns the new version, or the newest one when its rows are the same. Needs an open transaction. */
  function save(session: AccountSession, agentUid: string, { rows: given, baseVersion }: SaveRequest): SavedPassport {
    const { accountId } = session
    assertOpaqueId(agentUid, 'agentUid')
    const install = credentials.install(accountId, agentUid)
    if (!install || install.isRetired) throw new AccessDeniedError()

    const latest = versions.newest(accountId, agentUid)
    const former = new Map(latest?.rows.map((row) => [passportRowKey(row), row]))
    // Items and vaults stay with their account, so those of the newest version needn't be looked up again.
    const isOwn = ({ targetType: type, targetId: id }: PassportRow, key: string) =>
      former.has(key) || findVaultId(store.db, accountId, { type, id }) !== undefined
    const rows = canonicalRows(given, isOwn)
    const version = latest?.version ?? 0
    if (baseVersion !== version) throw new PassportConflictError(version)

    const at = now()
    const grants = rowGrants.read(accountId, agentUid, version)
    const hasEnded = (row: PassportRow) => {
      const key = passportRowKey(row)
      const [from = 'never', grant] = [former.get(key)?.mode, grants.get(key)]
      return from !== 'never' && row.mode !== 'never' && !(grant && isUsable(grant, at))
    }
    // The editor may not know that the grant has ended. It must not bring it back.
    if (rows.some(hasEnded)) throw new PassportConflictError(version)

    const changes = changesBetween(former, rows)
    if (latest && changes.length === 0) return { version, rows, createdAt: latest.createdAt, unchanged: true }
    if (changes.some(widens)) requireFresh(session, 'sign in again to widen this passport')

    const next = { version: version + 1, rows, createdAt: new Date(at).toISOString() }
    versions.add(accountId, agentUid, next)
    denials.carryOver(accountId, agentUid, next.version)
    const changedKeys = changes.map(({ key }) => key)
    rowGrants.carryOver(accountId, agentUid, version, changedKeys)

    for (const { key, row, from, to } of changes) {
      const replaced = grants.get(key)
      if (replaced?.status === 'active') store.revokeAgentGrant(accountId, replaced.id, next.createdAt)
      if (from === 'never') denials.remove(accountId, agentUid, row)
      if (to === 'never') denials.add(accountId, agentUid, next.version, row)
      if (to === null || to === 'never') continue
      const grant = newGrant(row, { ownerUserId: accountId, agentId: install.agentId }, next, replaced)
      store.putAgentGrant(accountId, grant)
      credentials.bindGrant(accountId, grant.id, agentUid)
      rowGrants.add(accountId, agentUid, next.version, key, grant.id)
      grants.set(key, grant)
    }
    const isServed = ({ mode }: PassportRow) => mode !== 'never'
    return { ...next, grants: rows.filter(isServed).map((row) => grants.get(passportRowKey(row))!) }
  }

  return save
}

/** `replaced` is the grant that carried out the same rule in another mode. Its uses and its end aren't renewed. */
function newGrant(
  { targetType, targetId, operation, mode }: PassportRow,
  holder: Pick<AccessGrant, 'ownerUserId' | 'agentId'>,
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
