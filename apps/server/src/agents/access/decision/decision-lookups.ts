/**
 * What a decision has to know of an account.
 *
 * One use reads it from the stores. A screen that shows many decisions takes one snapshot of the account and reads it
 * from there. Both answer alike, and the decision can't tell them apart.
 */
import type { AccessGrant, TargetType, VaultOperation } from '@orvane-tavra/agent-broker'
import { covers, type PassportMode, type PassportRow } from '@orvane-tavra/passport-spec'
import { vaultOfTarget } from '../../../records/targets.ts'
import type { AgentCredentials } from '../credentials/agent-credentials.ts'
import type { AgentGrants } from '../grants/grant-store.ts'
import { grantLineage } from '../lineage/child-grants.ts'

export type { PassportMode, PassportRow }

export interface DecisionLookups {
  /** The time of the decision, in milliseconds. */
  readonly now: number
  /** Whether the install has a credential that works. */
  isLive(agentUid: string): boolean
  /** Returns the install to which the grant belongs, or null as long as it belongs to none. */
  grantBoundTo(grantId: string): string | null
  /** Returns the installs of an agent of this name that are live, or null when it never had any install. */
  liveInstallsOf(agentId: string): readonly string[] | null
  /** Returns the grant, the grant that it was handed on from, and so on. Throws when a link is missing or wrong. */
  lineage(grant: AccessGrant): readonly AccessGrant[]
  /**
   * Returns the vault in which an item is, and for a vault its own id. Null when the target is missing, deleted or
   * internal.
   */
  vaultOf(targetType: string, targetId: string): string | null
  /** Returns what the install's passport says about a target, or null when it says nothing. */
  passportRule(agentUid: string, operation: VaultOperation, target: PlacedTarget): PassportRule | null
}

interface PlacedTarget {
  type: TargetType
  id: string
  /** What `vaultOf` returns for the target. */
  vaultId: string
}

export interface PassportRule {
  mode: PassportMode
  source: PassportSource
}

export interface PassportSource {
  kind: 'passport'
  agentUid: string
  /** Whether the rule names the target itself or, for an item, its vault. */
  rowType: TargetType
  /** The install's newest version, or 0 when there is none. */
  version: number
}

/** What decisions need of the passports. */
export interface PassportRules {
  /** Returns the strictest rule for the target, or null when the passport says nothing about it. */
  effectiveMode(
    accountId: string,
    agentUid: string,
    operation: VaultOperation,
    targetType: TargetType,
    targetId: string,
  ): PassportMode | null
  /** Returns the install's newest passport. */
  latest(accountId: string, agentUid: string): { version: number; rows: readonly PassportRow[] } | null
}

export interface LookupStores {
  store: AgentGrants
  /** Null with the development token: then no install exists. */
  credentials: Pick<AgentCredentials, 'liveAgentUids' | 'isInstallLive' | 'installsOf' | 'grantBoundTo'> | null
  /** Null where there are no passports. */
  passports: PassportRules | null
  now: () => number
}

/** Looks everything up at the moment when it is asked for. */
export function lookupsFromStores(
  { store, credentials, passports, now }: LookupStores,
  accountId: string,
): DecisionLookups {
  return {
    now: now(),
    isLive: (agentUid) => credentials?.isInstallLive(accountId, agentUid) === true,
    grantBoundTo: (grantId) => credentials?.grantBoundTo(accountId, grantId) ?? null,
    liveInstallsOf: (agentId) => liveInstallsOf(credentials, accountId, agentId),
    lineage: (grant) => grantLineage(store, accountId, grant),
    vaultOf: (type, id) => vaultOfTarget(store.db, accountId, type, id),
    passportRule(agentUid, operation, target) {
      const mode = passports?.effectiveMode(accountId, agentUid, operation, target.type, target.id)
      if (!mode) return null
      const { version = 0, rows = [] } = passports?.latest(accountId, agentUid) ?? {}
      const asked = { operation, targetType: target.type, targetId: target.id, vaultId: target.vaultId }
      const row = rows.find((row) => row.mode === mode && covers(row, asked))
      return { mode, source: { kind: 'passport', agentUid, rowType: row?.targetType ?? target.type, version } }
    },
  }
}

export function liveInstallsOf(
  credentials: LookupStores['credentials'],
  accountId: string,
  agentId: string,
): readonly string[] | null {
  const live = credentials?.liveAgentUids(accountId, agentId) ?? []
  return live.length > 0 || credentials?.installsOf(accountId, agentId).length ? live : null
}
