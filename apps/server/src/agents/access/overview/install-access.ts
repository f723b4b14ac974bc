/**
 * What one install may use, decided on a snapshot of the account. Each target is decided when it is asked for.
 *
 * Nothing is reserved and no use is promised. Where a use also depends on what only the use itself brings, such as its
 * destination or a signed intent, the answer is "unknown".
 *
 * An install can have tens of thousands of grants for one target. So whatever depends on all of them comes in steps.
 */
import type { AccessGrant, GrantTarget } from '@orvane-tavra/agent-broker'
import { once } from '../../../lib/remember.ts'
import type { Steps } from '../../../lib/steps.ts'
import { decideUse } from '../decision/use-decision.ts'
import type { AccessContext, AccessSources } from './access-context.ts'
import { type AccessDecision, bestOf } from './access-decision.ts'
import { findItemExceptions, type ItemExceptions, NO_EXCEPTIONS } from './item-exceptions.ts'
import { targetKey } from './snapshot/target-key.ts'

export interface InstallAccess {
  /** Returns what the install's grants name, then what only its passport names. */
  targets(): GrantTarget[]
  /** Returns the install's grants for a target. For an item, those for its vault come after its own. */
  grantsFor(target: GrantTarget): AccessGrant[]
  decide(target: GrantTarget): Steps<AccessDecision>
  /** Returns what a grant by itself decides about a target. */
  decideGrant(grant: AccessGrant, target: GrantTarget): AccessDecision
  itemExceptions(target: GrantTarget): Steps<ItemExceptions>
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
  const grants = once(() => context.grantsOf(agentUid))
  const grantsByTarget = once(() => Map.groupBy(grants(), ({ target }) => targetKey(target)))
  const grantsOn = (target: GrantTarget) => grantsByTarget().get(targetKey(target)) ?? []
  const vaultOf = ({ type, id }: GrantTarget) => context.vaultOf(type, id)
  /** By the ids of vaults. Of items there can be too many. */
  const decidedVaults = new Map<string, AccessDecision>()
  const exceptionsByVault = new Map<string, ItemExceptions>()
  const installsBehind = new Map<string, readonly string[]>()
  const decidedByVaultGrants = new Map<string, AccessDecision | undefined>()

  function targets() {
    const named = passports.rows(agentUid).map(({ targetType, targetId }) => ({ type: targetType, id: targetId }))
    const all = [...grants().map(({ target }) => target), ...named]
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

  /** A vault is decided for itself and for each of its exceptions, so the answer is kept. */
  function* decide(target: GrantTarget): Steps<AccessDecision> {
    const isVault = target.type === 'vault'
    const decision = (isVault && decidedVaults.get(target.id)) || (yield* decideAnew(target))
    if (isVault) decidedVaults.set(target.id, decision)
    return decision
  }

  function* decideAnew(target: GrantTarget): Steps<AccessDecision> {
    const rule = passports.rule(agentUid, 'USE', { ...target, vaultId: vaultOf(target) })
    if (rule?.mode === 'never') return { decision: 'deny', reason: 'passport_never', source: rule.source }
    const decisions = [yield* bestOfGrants(grantsOn(target), target), yield* decideByVaultGrants(target)]
    return bestOf(decisions.filter((decision) => decision !== undefined)) ?? NO_GRANT
  }

  function* bestOfGrants(candidates: readonly AccessGrant[], target: GrantTarget): Steps<AccessDecision | undefined> {
    let best: AccessDecision | undefined
    for (const grant of candidates) {
      const decision = decideGrant(grant, target)
      best = best ? bestOf([best, decision]) : decision
      if (best?.decision === 'allow') break
      yield
    }
    return best
  }

  /**
   * Returns what the grants for an item's vault decide about the item. They decide alike about all items of the vault for
   * which the passports have the same rules. So these items share one answer, however many there are.
   */
  function* decideByVaultGrants(item: GrantTarget): Steps<AccessDecision | undefined> {
    const vaultGrants = vaultGrantsFor(item)
    if (vaultGrants.length === 0) return undefined
    const vaultId = vaultOf(item)!
    const rules: unknown[] = []
    for (const uid of yield* installsWithSay(vaultId)) {
      rules.push(passports.rule(uid, 'USE', { ...item, vaultId }))
      yield
    }
    const key = JSON.stringify([vaultId, rules])
    if (!decidedByVaultGrants.has(key)) decidedByVaultGrants.set(key, yield* bestOfGrants(vaultGrants, item))
    return decidedByVaultGrants.get(key)
  }

  /** Returns the installs whose passports count for the vault's grants: this one, and those that have handed some on. */
  function* installsWithSay(vaultId: string): Steps<readonly string[]> {
    const known = installsBehind.get(vaultId)
    if (known) return known
    const installs = new Set([agentUid])
    for (const grant of grantsOn({ type: 'vault', id: vaultId })) {
      if (grant.parentGrantId === undefined) continue
      for (const { id } of lineageOf(context, grant)) installs.add(context.grantBoundTo(id) ?? agentUid)
      yield
    }
    installsBehind.set(vaultId, [...installs])
    return [...installs]
  }

  /** Returns the items that can be decided otherwise than their vault: only those that a passport or a grant names. */
  function* namedItems(installs: readonly string[]): Generator<string, void> {
    for (const uid of installs) {
      for (const { targetType, targetId } of passports.rows(uid)) if (targetType === 'item') yield targetId
    }
    for (const { target } of grants()) if (target.type === 'item') yield target.id
  }

  function* itemExceptions({ type, id }: GrantTarget): Steps<ItemExceptions> {
    // An install that has ended may use nothing at all.
    if (type === 'item' || !context.isLive(agentUid)) return NO_EXCEPTIONS
    const known = exceptionsByVault.get(id)
    if (known) return known
    const named = namedItems(yield* installsWithSay(id))
    const exceptions = yield* findItemExceptions(context, id, named, decide)
    exceptionsByVault.set(id, exceptions)
    return exceptions
  }

  return { targets, grantsFor, decide, decideGrant, itemExceptions }
}

/** Returns no link of a lineage that is broken. Such a grant allows nothing. */
function lineageOf(context: AccessContext, grant: AccessGrant): readonly AccessGrant[] {
  try {
    return context.lineage(grant)
  } catch {
    return []
  }
}

/** Whether only the use itself can tell if the grant allows it. */
function dependsOnUse({ signedOnly, limits, lineage }: AccessContext, grant: AccessGrant): boolean {
  const links = lineage(grant)
  const isConditional = (link: AccessGrant) =>
    link.signedUse || link.taskRunId || link.allowedHosts || link.allowedOrigins
  return signedOnly || limits.wouldStop(links) || links.some(isConditional)
}
