/**
 * What one install may use, decided on a snapshot of the account. Each target is decided when it is asked for.
 *
 * Nothing is reserved and no use is promised. Where a use also depends on what only the use itself brings, such as its
 * destination or a signed intent, the answer is "unknown".
 */
import type { AccessGrant, GrantTarget } from '@orvane-tavra/agent-broker'
import { once } from '../../../lib/remember.ts'
import { decideUse } from '../decision/use-decision.ts'
import type { AccessContext, AccessSources } from './access-context.ts'
import { type AccessDecision, bestOf } from './access-decision.ts'
import { createItemExceptions, type ItemExceptions } from './item-exceptions.ts'
import { targetKey } from './snapshot/target-key.ts'

export interface InstallAccess {
  /** Returns what the install's grants name, then what only its passport names. */
  targets(): GrantTarget[]
  /** Returns the install's grants for a target. For an item, those for its vault come after its own. */
  grantsFor(target: GrantTarget): AccessGrant[]
  decide(target: GrantTarget): AccessDecision
  /** Returns what a grant by itself decides about a target. */
  decideGrant(grant: AccessGrant, target: GrantTarget): AccessDecision
  itemExceptions(target: GrantTarget): ItemExceptions
}

const NO_GRANT: AccessDecision = { decision: 'deny', reason: 'grant_unavailable', source: { kind: 'none' } }

/** `hosted` says whether the install comes through the hosted endpoint or with a credential of its own. */
export function installAccess(
  sources: AccessSources,
  context: AccessContext,
  agentUid: string,
  hosted: boolean,
): InstallAccess {
  const { accountId, passports } = context
  const snapshot = { ...sources, context }
  const actor = { kind: 'view', agentUid, hosted } as const
  const grants = once(() => usableGrants(context, agentUid))
  const grantsByTarget = once(() => Map.groupBy(grants(), ({ target }) => targetKey(target)))
  const grantsOn = (target: GrantTarget) => grantsByTarget().get(targetKey(target)) ?? []
  const vaultOf = ({ type, id }: GrantTarget) => context.vaultOf(type, id)
  const liveAgentUids = [...context.installNames.keys()].filter(context.isLive)
  const decidedByVaultGrants = new Map<string, AccessDecision | undefined>()
  const decided = new Map<string, AccessDecision>()

  function targets() {
    const all = [...grants().map(({ target }) => target), ...passports.targets(agentUid)]
    return [...new Map(all.map((target) => [targetKey(target), target])).values()]
  }

  function grantsFor(target: GrantTarget) {
    return [...grantsOn(target), ...vaultGrantsFor(target)]
  }

  function vaultGrantsFor(target: GrantTarget) {
    const vaultId = target.type === 'item' ? vaultOf(target) : null
    return vaultId === null ? [] : grantsOn({ type: 'vault', id: vaultId })
  }

  function decideGrant(grant: AccessGrant, { type, id }: GrantTarget): AccessDecision {
    const asked = { accountId, grant, actor, operation: 'USE', targetType: type, targetId: id } as const
    const decision = decideUse(snapshot, asked)
    if (decision.decision === 'deny' || !dependsOnUse(context, grant)) return decision
    return { decision: 'unknown', reason: 'execution_context_required', source: decision.source }
  }

  /** An item is decided for itself and as a possible exception of its vault, so the answer is kept. */
  function decide(target: GrantTarget): AccessDecision {
    const key = targetKey(target)
    const decision = decided.get(key) ?? decideAnew(target)
    decided.set(key, decision)
    return decision
  }

  function decideAnew(target: GrantTarget): AccessDecision {
    const rule = passports.rule(agentUid, 'USE', { ...target, vaultId: vaultOf(target) })
    if (rule?.mode === 'never') return { decision: 'deny', reason: 'passport_never', source: rule.source }
    const decisions = [...grantsOn(target).map((grant) => decideGrant(grant, target)), decideByVaultGrants(target)]
    return bestOf(decisions.filter((decision) => decision !== undefined)) ?? NO_GRANT
  }

  /**
   * Returns what the grants for an item's vault decide about the item. They decide alike about all items of the vault for
   * which the passports have the same rules. So these items share one answer, however many there are.
   */
  function decideByVaultGrants(item: GrantTarget): AccessDecision | undefined {
    const vaultGrants = vaultGrantsFor(item)
    if (vaultGrants.length === 0) return undefined
    const placed = { ...item, vaultId: vaultOf(item) }
    const key = JSON.stringify([placed.vaultId, liveAgentUids.map((uid) => passports.rule(uid, 'USE', placed))])
    if (!decidedByVaultGrants.has(key)) {
      decidedByVaultGrants.set(key, bestOf(vaultGrants.map((grant) => decideGrant(grant, item))))
    }
    return decidedByVaultGrants.get(key)
  }

  return {
    targets,
    grantsFor,
    decide,
    decideGrant,
    itemExceptions: createItemExceptions(context, targets, decide),
  }
}

/** Returns the grants under which the install may use something, or could before they ended. */
function usableGrants(context: AccessContext, agentUid: string): AccessGrant[] {
  const name = context.installNames.get(agentUid)
  return context.grants().filter(({ id, agentId, operations }) => {
    const boundTo = context.grantBoundTo(id)
    const isOwn = boundTo ? boundTo === agentUid : agentId === name
    return isOwn && operations.includes('USE')
  })
}

/** Whether only the use itself can tell if the grant allows it. */
function dependsOnUse({ signedOnly, limits, lineage }: AccessContext, grant: AccessGrant): boolean {
  const links = lineage(grant)
  const isConditional = (link: AccessGrant) =>
    link.signedUse || link.taskRunId || link.allowedHosts || link.allowedOrigins
  return signedOnly || limits.wouldStop(links) || links.some(isConditional)
}
