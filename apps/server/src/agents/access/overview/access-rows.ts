import type { GrantTarget } from '@orvane-tavra/agent-broker'
import { finish, type Steps } from '../../../lib/steps.ts'
import { type AccessContext, type AccessSources, readAccessContext } from './access-context.ts'
import type { AccessDecision } from './access-decision.ts'
import { mergeCredentialContexts } from './credential-contexts.ts'
import { type InstallAccess, installAccess } from './install-access.ts'
import type { ItemExceptions } from './item-exceptions.ts'

/** What an install may use of one target. */
type AccessRow = { target: GrantTarget; vaultId: string | null; grantIds: string[] } & AccessDecision &
  ItemExceptions & { grantDecisions?: ({ grantId: string } & AccessDecision)[] }

export interface DescribedInstall {
  accountId: string
  agentUid: string
  /** Describes one connection of the install: the hosted one, or that with its own credentials. By default both. */
  hosted?: boolean | null
  context?: AccessContext
  /** Adds to each row what each of its grants decides by itself. */
  includeGrantDecisions?: boolean
}

/** Returns a row for each target that the install's grants or its passport name. */
export function describeAccess(sources: AccessSources, asked: DescribedInstall): AccessRow[] {
  return finish(describeAccessInSteps(sources, asked))
}

export function* describeAccessInSteps(sources: AccessSources, asked: DescribedInstall): Steps<AccessRow[]> {
  const { accountId, agentUid, hosted = null, includeGrantDecisions = false } = asked
  const context = asked.context ?? (yield* readAccessContext(sources, accountId))
  const access = accessOf(sources, context, agentUid, hosted)
  const rows: AccessRow[] = []
  for (const target of access.targets()) {
    const grants = access.grantsFor(target)
    const row: AccessRow = {
      target,
      vaultId: context.vaultOf(target.type, target.id),
      grantIds: grants.map(({ id }) => id),
      ...(yield* access.decide(target)),
      ...(yield* access.itemExceptions(target)),
    }
    if (includeGrantDecisions) {
      row.grantDecisions = grants.map((grant) => ({ grantId: grant.id, ...access.decideGrant(grant, target) }))
    }
    rows.push(row)
    yield
  }
  return rows
}

/** Returns what an install may use through one of its connections, or with `hosted` null through all that it has. */
export function accessOf(
  sources: AccessSources,
  context: AccessContext,
  agentUid: string,
  hosted: boolean | null,
): InstallAccess {
  const byConnection = (hosted: boolean) => installAccess(sources, context, agentUid, hosted)
  if (hosted !== null) return byConnection(hosted)
  const isHosted = context.hostedInstalls.has(agentUid)
  if (isHosted && context.nativeInstalls.has(agentUid)) {
    return mergeCredentialContexts(byConnection(true), byConnection(false))
  }
  return byConnection(isHosted)
}
