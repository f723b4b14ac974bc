/**
 * Whether an agent or a machine may use a saved secret. Every use and every screen that shows access asks here.
 *
 * A refusal wins over everything: of the grant, of a grant that it was handed on from, or of the passport of any install
 * involved. After that the first rule that asks for the owner's approval wins. A passport that allows a use takes no
 * approval away; the decision only names it as its source.
 */
import {
  type AccessGrant,
  grantCovers,
  isUsable,
  type TargetType,
  useUnder,
  type VaultOperation,
} from '@orvane-tavra/agent-broker'
import { assertLineageLive } from '../lineage/child-grants.ts'
import { askReason } from '../posture/agent-shield-approval.ts'
import { type DecisionLookups, type LookupStores, lookupsFromStores, type PassportSource } from './decision-lookups.ts'

export type { PassportRules } from './decision-lookups.ts'

/** Where decisions read what they depend on, and the server's own rules about approvals. */
export interface DecisionSources extends LookupStores {
  /** The owner has to approve every use. */
  strictMode?: boolean
  /** The owner has to approve every use whose category isn't "read". */
  categoriesMode?: boolean
  /** A snapshot of the account, which then answers every lookup in place of the stores. */
  context?: DecisionLookups | null
}

export type UseActor =
  /** "view" stands for an agent whose access is only shown. */
  | { kind: 'agent' | 'view'; agentUid: string; hosted: boolean }
  | { kind: 'machine'; machineUid: string }
  /** A person's session that acts for the agent of this name. */
  | { kind: 'legacy_user'; agentId: string }

export interface AskedUse {
  accountId: string
  /** Null where no grant is needed, as for machines. */
  grant: AccessGrant | null
  actor: UseActor
  operation: VaultOperation
  targetType: TargetType
  targetId: string
  runId?: string | null
}

/** The rule that decided. */
export type DecisionSource =
  { kind: 'grant' | 'lineage'; grantId: string } | PassportSource | { kind: 'shield' } | { kind: 'none' }

export type DenyReason =
  | 'target_unavailable'
  | 'grant_unavailable'
  | 'install_retired'
  | 'no_live_install'
  | 'ancestor_unavailable'
  | 'passport_never'
  | 'machine_cannot_ask'
export type AskReason = 'passport_ask' | 'grant_per_use' | 'hosted' | 'shield_strict' | 'shield_category'
type AllowReason = 'passport_allowed' | 'grant'

export type UseDecision =
  | { decision: 'deny'; reason: DenyReason; source: DecisionSource }
  | { decision: 'ask'; reason: AskReason; source: DecisionSource }
  | { decision: 'allow'; reason: AllowReason; source: DecisionSource }

/** Reads and never writes. Whoever reserves the use decides it in the same transaction. */
export function decideUse(sources: DecisionSources, asked: AskedUse): UseDecision {
  const { grant, actor, operation, targetType, targetId } = asked
  const lookups = sources.context ?? lookupsFromStores(sources, asked.accountId)
  // Comes first, so that nobody learns from the answer whether a target outside the grant exists.
  if (grant && !coversUse(grant, asked, lookups.now)) return deny('target_unavailable')

  const acting = actingUids(lookups, grant, actor)
  if ('decision' in acting) return acting
  const { uids } = acting

  const lineage = grant ? readLineage(lookups, grant) : []
  if (!lineage) return deny('grant_unavailable')
  for (const { id: grantId } of lineage.slice(1)) {
    const agentUid = lookups.grantBoundTo(grantId)
    if (!agentUid || !lookups.isLive(agentUid)) return deny('ancestor_unavailable', { kind: 'lineage', grantId })
    uids.push(agentUid)
  }

  const vaultId = lookups.vaultOf(targetType, targetId)
  if (vaultId === null) return deny('target_unavailable')
  if (grant?.target.type === 'vault' && grant.target.id !== vaultId) return deny('target_unavailable')
  if (!isLineageLive(lookups, lineage)) return deny('grant_unavailable')

  let asking: PassportSource | undefined
  let allowing: PassportSource | undefined
  for (const uid of new Set(uids)) {
    const rule = lookups.passportRule(uid, operation, { type: targetType, id: targetId, vaultId })
    if (rule?.mode === 'never') return deny('passport_never', rule.source)
    if (rule?.mode === 'ask') asking ??= rule.source
    if (rule?.mode === 'allowed') allowing = rule.source
  }

  const ask = asking ? { reason: 'passport_ask' as const, source: asking } : askWithoutPassport(sources, grant, actor)
  if (ask && actor.kind === 'machine') return deny('machine_cannot_ask', ask.source)
  if (ask) return { decision: 'ask', ...ask }
  if (allowing) return { decision: 'allow', reason: 'passport_allowed', source: allowing }
  return { decision: 'allow', reason: 'grant', source: sourceOf(grant) }
}

/** Whether the grant itself lets this use through. Whether an item lies in the grant's vault is seen later. */
function coversUse(grant: AccessGrant, asked: AskedUse, now: number): boolean {
  const use = { ...useUnder(grant, asked), ownerUserId: asked.accountId }
  return isUsable(grant, now) && grantCovers(grant, use, () => true)
}

/** Returns the installs or the machine that act, whose passports count. */
function actingUids(
  lookups: DecisionLookups,
  grant: AccessGrant | null,
  actor: UseActor,
): { uids: string[] } | UseDecision {
  const bound = grant && lookups.grantBoundTo(grant.id)
  switch (actor.kind) {
    case 'agent':
    case 'view':
      if (bound && bound !== actor.agentUid) return deny('grant_unavailable', sourceOf(grant))
      return lookups.isLive(actor.agentUid) ? { uids: [actor.agentUid] } : deny('install_retired')
    case 'machine':
      return { uids: [actor.machineUid] }
    case 'legacy_user': {
      if (bound) return lookups.isLive(bound) ? { uids: [bound] } : deny('install_retired')
      // A name that never had an install stands for an agent from before there were credentials.
      const live = lookups.liveInstallsOf(actor.agentId)
      return live?.length === 0 ? deny('no_live_install') : { uids: [...(live ?? [])] }
    }
    default:
      throw new TypeError('unknown use actor')
  }
}

function readLineage(lookups: DecisionLookups, grant: AccessGrant): readonly AccessGrant[] | null {
  try {
    return lookups.lineage(grant)
  } catch {
    return null
  }
}

/** A grant that was handed on ends with those above it, and as soon as it reaches further than they do. */
function isLineageLive(lookups: DecisionLookups, lineage: readonly AccessGrant[]): boolean {
  try {
    assertLineageLive(lineage, lookups.now, (itemId, vaultId) => lookups.vaultOf('item', itemId) === vaultId)
    return true
  } catch {
    return false
  }
}

function askWithoutPassport(
  { strictMode = false, categoriesMode = false }: DecisionSources,
  grant: AccessGrant | null,
  actor: UseActor,
): { reason: AskReason; source: DecisionSource } | null {
  const hosted = 'hosted' in actor && actor.hosted
  const reason = askReason(grant, hosted, { strictMode, categoriesMode })
  return reason && { reason, source: reason === 'grant_per_use' ? sourceOf(grant) : { kind: 'shield' } }
}

function sourceOf(grant: AccessGrant | null): DecisionSource {
  return grant ? { kind: 'grant', grantId: grant.id } : { kind: 'none' }
}

function deny(reason: DenyReason, source: DecisionSource = { kind: 'none' }): UseDecision {
  return { decision: 'deny', reason, source }
}
