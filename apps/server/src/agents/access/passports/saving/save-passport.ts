/** Saves the next version of a passport. Everything is checked before anything is written. */
import { isUsable } from '@orvane-tavra/agent-broker'
import { changesBetween, type PassportRow, passportRowKey, widens } from '@orvane-tavra/passport-spec'
import type { SavedPassport } from '@orvane-tavra/web-core/records'
import type { AccountSession } from '../../../../http/callers.ts'
import { requireFresh } from '../../../../http/fresh.ts'
import { AccessDeniedError } from '../../../../lib/refusals.ts'
import { findVaultId } from '../../../../records/targets.ts'
import { assertOpaqueId } from '../../../../validate/checks.ts'
import type { AgentCredentials } from '../../credentials/agent-credentials.ts'
import type { AgentGrants } from '../../grants/grant-store.ts'
import type { Denials } from '../denials.ts'
import type { PassportVersions } from '../passport-versions.ts'
import { PassportConflictError } from './passport-conflict.ts'
import { canonicalRows, type SaveRequest } from './passport-request.ts'
import { createRowGrants } from './row-grants.ts'

interface SaveParts {
  store: AgentGrants
  credentials: AgentCredentials
  versions: PassportVersions
  denials: Denials
  now: () => number
}

export function createPassportSaving({ store, credentials, versions, denials, now }: SaveParts) {
  const rowGrants = createRowGrants(store, credentials)

  /** Returns the new version, or the newest one when its rows are the same. Needs an open transaction. */
  function save(session: AccountSession, agentUid: string, { rows: given, baseVersion }: SaveRequest): SavedPassport {
    const { accountId } = session
    assertOpaqueId(agentUid, 'agentUid')
    const install = credentials.install(accountId, agentUid)
    if (!install || install.isRetired) throw new AccessDeniedError()

    const latest = versions.newest(accountId, agentUid)
    const version = latest?.version ?? 0
    const former = new Map(latest?.rows.map((row) => [passportRowKey(row), row]))
    // Items and vaults stay with their account, so those of the newest version needn't be looked up again.
    const isOwn = ({ targetType: type, targetId: id }: PassportRow, key: string) =>
      former.has(key) || findVaultId(store.db, accountId, { type, id }) !== undefined
    const rows = canonicalRows(given, isOwn)
    if (baseVersion !== version) throw new PassportConflictError(version)

    const at = now()
    const grants = rowGrants.read(accountId, agentUid, version)
    const hasEnded = (row: PassportRow) => {
      const key = passportRowKey(row)
      const grant = grants.get(key)
      const hadGrant = (former.get(key)?.mode ?? 'never') !== 'never'
      return hadGrant && row.mode !== 'never' && !(grant && isUsable(grant, at))
    }
    // The editor may not know that the grant has ended. It must not bring it back.
    if (rows.some(hasEnded)) throw new PassportConflictError(version)

    const changes = changesBetween(former, rows)
    if (latest && changes.length === 0) return { version, rows, createdAt: latest.createdAt, unchanged: true }
    const isWider = changes.some(widens)
    if (isWider) requireFresh(session, 'sign in again to widen this passport')

    const next = { version: version + 1, rows, createdAt: new Date(at).toISOString() }
    const holder = { ownerUserId: accountId, agentId: install.agentId }
    versions.add(accountId, agentUid, next, { isWider })
    denials.update(accountId, agentUid, next.version, changes)
    return { ...next, grants: rowGrants.update(holder, agentUid, next, changes, grants) }
  }

  return save
}
