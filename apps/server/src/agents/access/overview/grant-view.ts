import type { AccessGrant } from '@orvane-tavra/agent-broker'
import type { AgentGrantView } from '@orvane-tavra/web-core/records'
import type { Principal } from '../../../http/callers.ts'
import { remember } from '../../../lib/remember.ts'
import type { Steps } from '../../../lib/steps.ts'
import { isPlainObject } from '../../../validate/checks.ts'
import { decideUse } from '../decision/use-decision.ts'
import type { AccessContext, AccessSources } from './access-context.ts'
import { type AccessDecision, isAlike } from './access-decision.ts'
import { accessOf } from './access-rows.ts'
import type { ItemExceptions } from './item-exceptions.ts'

export interface GrantReader {
  principal: Principal
  /** The reader knows approvals, and learns from the other labels when one is needed. */
  knowsApprovals: boolean
}

/** What a reader learns of a grant besides the stored record. */
const LABELS: Record<Exclude<keyof AgentGrantView, keyof AccessGrant>, true> = {
  effectiveMode: true,
  accessDecision: true,
  accessReason: true,
  hasItemExceptions: true,
  itemExceptionsTruncated: true,
  categoryApprovalRequired: true,
}

export const EFFECTIVE_MODES = { allow: 'allowed', ask: 'ask', deny: 'never', unknown: 'unknown' } as const
const UNKNOWN_INSTALL = { decision: 'unknown', reason: 'install_context_required' } as const

/** An account can have thousands of installs, and each has much to be remembered. */
const MAX_ACCESSES = 10

/**
 * Returns how the reader sees the grants of an account. The snapshot is the request's. Whoever looks at many grants takes
 * those of one install after the other.
 */
export function grantViews(
  sources: AccessSources,
  context: AccessContext,
  { principal, knowsApprovals }: GrantReader,
): (grant: AccessGrant) => Steps<AgentGrantView> {
  const agent = principal.kind === 'agent' ? principal : null
  const accessOfInstall = remember(
    (agentUid: string) => accessOf(sources, context, agentUid, agent && agent.hosted === true),
    MAX_ACCESSES,
  )

  /** Returns the installs whose access shows what the grant is worth. */
  function installsOf({ id, agentId }: AccessGrant): readonly string[] {
    if (agent) return [agent.agentUid]
    const bound = context.grantBoundTo(id)
    if (bound) return [bound]
    const live = context.liveInstallsOf(agentId) ?? []
    // When none is left, the grant still shows why. All that have ended show the same.
    const last = context.lastInstallOf(agentId)
    return live.length > 0 || !last ? live : [last]
  }

  /** Whether an older client, which acts for the agent by its name, has to ask the owner. */
  function asksOlderClient(grant: AccessGrant): boolean {
    const { agentId, target } = grant
    const actor = { kind: 'legacy_user', agentId } as const
    const use = { operation: 'USE', targetType: target.type, targetId: target.id } as const
    return decideUse({ ...sources, context }, { accountId: context.accountId, grant, actor, ...use }).decision === 'ask'
  }

  return function* viewOf(grant) {
    if (!grant.operations.includes('USE')) return grant
    const accesses = installsOf(grant).map(accessOfInstall)
    const { decision, reason } = decisionOfAll(accesses.map((access) => access.decideGrant(grant, grant.target)))
    const exceptions: ItemExceptions[] = []
    for (const access of accesses) exceptions.push(yield* access.itemExceptions(grant.target))
    const itemExceptionsTruncated = exceptions.some((listed) => listed.itemExceptionsTruncated)
    const seesOnlyRecord = principal.kind === 'user' && !knowsApprovals && grant.approvalMode === 'none'
    return {
      ...grant,
      // Leads the agent to ask for an approval first. The stored grant stays as it is.
      approvalMode: agent && decision === 'ask' ? 'per_use' : grant.approvalMode,
      effectiveMode: EFFECTIVE_MODES[decision],
      accessDecision: decision,
      accessReason: reason,
      hasItemExceptions: exceptions.some(({ itemExceptions }) => itemExceptions.length > 0),
      itemExceptionsTruncated,
      ...(seesOnlyRecord && (decision === 'ask' || asksOlderClient(grant)) && { categoryApprovalRequired: true }),
    }
  }
}

/** Where the installs of a name are decided differently, only the one that makes the use can tell. */
function decisionOfAll(decisions: readonly AccessDecision[]) {
  const [first] = decisions
  return first && decisions.every((decision) => isAlike(decision, first)) ? first : UNKNOWN_INSTALL
}

/** Returns a record as it was stored, from one that a client sends back as it was read. */
export function withoutLabels(record: unknown): unknown {
  if (!isPlainObject(record)) return record
  return Object.fromEntries(Object.entries(record).filter(([name]) => !Object.hasOwn(LABELS, name)))
}
