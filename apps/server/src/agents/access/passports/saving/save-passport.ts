/**
 * Saves the next version of a passport. Everything is checked and made ready before anything is written, in steps: there can
 * be ten thousand rules. What an agent does meanwhile can change one of its grants. Then it is made ready once more.
 */
import { isUsable } from '@orvane-tavra/agent-broker'
import { changesBetween, type PassportRow, passportRowKey, type RowChange, widens } from '@orvane-tavra/passport-spec'
import type { PassportVersion, SavedPassport } from '@orvane-tavra/web-core/records'
import { dropStagedRows } from '../../../../database/staged-rows.ts'
import { immediate } from '../../../../database/transaction.ts'
import type { AccountSession } from '../../../../http/callers.ts'
import { requireFresh } from '../../../../http/fresh.ts'
import { AccessDeniedError } from '../../../../lib/refusals.ts'
import { finish, type Steps } from '../../../../lib/steps.ts'
import { findVaultId } from '../../../../records/targets.ts'
import { assertOpaqueId } from '../../../../validate/checks.ts'
import type { AgentCredentials } from '../../credentials/agent-credentials.ts'
import type { AgentGrants } from '../../grants/grant-store.ts'
import type { Denials } from '../denials.ts'
import type { PassportVersions } from '../passport-versions.ts'
import { PassportConflictError } from './passport-conflict.ts'
import { canonicalRows, type SaveRequest } from './passport-request.ts'
import { createRowGrants, type FormerGrants, type StagedGrants } from './row-grants.ts'

interface SaveParts {
  store: AgentGrants
  credentials: AgentCredentials
  versions: PassportVersions
  denials: Denials
  now: () => number
}

/** A version that only has to be stored. */
interface Prepared {
  agentId: string
  next: PassportVersion
  changes: readonly RowChange[]
  former: FormerGrants
  staged: StagedGrants
}

const MAX_TRIES = 3
/** What a rule takes in memory, with its grants. */
const RULE_BYTES = 3000

export function createPassportSaving({ store, credentials, versions, denials, now }: SaveParts) {
  const { db } = store
  const rowGrants = createRowGrants(store)

  /** Returns the new version, or the newest one when its rows are the same. */
  function* save(session: AccountSession, agentUid: string, request: SaveRequest): Steps<SavedPassport> {
    for (let tries = 1; tries < MAX_TRIES; tries++) {
      const prepared = yield* prepare(session, agentUid, request)
      if (!('next' in prepared)) return prepared
      try {
        yield* store.makeRoomForAgentGrants(session.accountId, prepared.staged.count)
        const saved = immediate(db, () => write(session, agentUid, prepared))
        if (saved) return saved
      } finally {
        dropStagedRows(db, prepared.staged.table)
      }
    }
    // The agent is too busy. It can do nothing while all is done at once.
    return immediate(db, () => {
      const prepared = finish(prepare(session, agentUid, request))
      if (!('next' in prepared)) return prepared
      const saved = write(session, agentUid, prepared)!
      dropStagedRows(db, prepared.staged.table)
      return saved
    })
  }

  function* prepare(
    session: AccountSession,
    agentUid: string,
    { rows: given, baseVersion }: SaveRequest,
  ): Steps<SavedPassport | Prepared> {
    const { accountId } = session
    const agentId = nameOf(accountId, agentUid)
    const latest = versions.newest(accountId, agentUid)
    const version = latest?.version ?? 0
    const count = Array.isArray(given) ? given.length : 0
    yield RULE_BYTES * (count + (latest?.rows.length ?? 0))
    const formerRows = new Map(latest?.rows.map((row) => [passportRowKey(row), row]))
    // Items and vaults stay with their account, so those of the newest version needn't be looked up again.
    const isOwn = ({ targetType: type, targetId: id }: PassportRow, key: string) =>
      formerRows.has(key) || findVaultId(db, accountId, { type, id }) !== undefined
    const rows = yield* canonicalRows(given, isOwn)
    if (baseVersion !== version) throw new PassportConflictError(version)

    const at = now()
    const former = yield* rowGrants.read(accountId, agentUid, version)
    const hasEnded = (row: PassportRow) => {
      const key = passportRowKey(row)
      const grant = former.byKey.get(key)
      const hadGrant = (formerRows.get(key)?.mode ?? 'never') !== 'never'
      return hadGrant && row.mode !== 'never' && !(grant && isUsable(grant, at))
    }
    // The editor may not know that the grant has ended. It must not bring it back.
    if (rows.some(hasEnded)) throw new PassportConflictError(version)

    const changes = changesBetween(formerRows, rows)
    if (latest && changes.length === 0) return { version, rows, createdAt: latest.createdAt, unchanged: true }
    if (changes.some(widens)) requireFresh(session, 'sign in again to widen this passport')

    const next = { version: version + 1, rows, createdAt: new Date(at).toISOString() }
    const staged = yield* rowGrants.stage({ ownerUserId: accountId, agentId }, next, keysOf(changes), former)
    return { agentId, next, changes, former, staged }
  }

  /** Returns null when something has changed since the version was made ready. Needs an open transaction. */
  function write(
    { accountId }: AccountSession,
    agentUid: string,
    { agentId, next, changes, former, staged }: Prepared,
  ): SavedPassport | null {
    nameOf(accountId, agentUid)
    const version = versions.newest(accountId, agentUid)?.version ?? 0
    if (version !== next.version - 1) throw new PassportConflictError(version)
    if (!rowGrants.areUnchanged(accountId, agentUid, version, former)) return null
    versions.add(accountId, agentUid, next, { isWider: changes.some(widens) })
    denials.update(accountId, agentUid, next.version, changes)
    rowGrants.put({ ownerUserId: accountId, agentId }, agentUid, next, keysOf(changes), former, staged)
    return { ...next, grants: staged.grants }
  }

  function nameOf(accountId: string, agentUid: string): string {
    assertOpaqueId(agentUid, 'agentUid')
    const install = credentials.install(accountId, agentUid)
    if (!install || install.isRetired) throw new AccessDeniedError()
    return install.agentId
  }

  return save
}

function keysOf(changes: readonly RowChange[]): ReadonlySet<string> {
  return new Set(changes.map(({ key }) => key))
}
