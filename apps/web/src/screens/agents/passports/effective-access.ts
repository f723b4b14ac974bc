import type { GrantTarget } from '@orvane-tavra/agent-broker'
import type { PassportMode } from '@orvane-tavra/passport-spec'
import type { AgentAccessRow, AgentGrantView } from '@orvane-tavra/web-core/records'
import { decisionFor } from '../grants/grant-status.ts'

/** What an install may do with one item or vault, with the grants that name it. */
export interface EffectiveAccessRow {
  key: string
  target: GrantTarget
  grants: AgentGrantView[]
  /** Null where only the use itself can tell, or where nothing is known. */
  mode: PassportMode | null
  /** The items of a vault that the passport refuses. */
  neverItems: string[]
  /** There may be more of them. */
  itemExceptionsTruncated: boolean
}

const keyOf = ({ type, id }: GrantTarget) => `${type}:${id}`

/**
 * Without an access view, all that is known are the targets of the grants. An agent that isn't connected has no passport,
 * and the grants alone decide.
 */
export function effectiveAccessRows(
  agentId: string,
  grants: readonly AgentGrantView[],
  access: readonly AgentAccessRow[] | null,
  hasPassport = true,
): EffectiveAccessRow[] {
  const isAsking = ({ accessDecision }: AgentGrantView) => decisionFor(agentId, accessDecision) === 'ask'
  if (!access) {
    const byTarget = Map.groupBy(grants, ({ target }) => keyOf(target))
    return Array.from(byTarget, ([key, grants]) => {
      const mode = !hasPassport && grants.every(isAsking) ? 'ask' : null
      return { key, target: grants[0]!.target, grants, mode, neverItems: [], itemExceptionsTruncated: false }
    })
  }
  const byId = new Map(grants.map((grant) => [grant.id, grant]))
  return access.map((row) => ({
    key: keyOf(row.target),
    target: row.target,
    grants: row.grantIds.flatMap((id) => byId.get(id) ?? []),
    mode: modeOf(agentId, row),
    neverItems: row.itemExceptions.filter(({ reason }) => reason === 'passport_never').map(({ itemId }) => itemId),
    itemExceptionsTruncated: row.itemExceptionsTruncated,
  }))
}

function modeOf(agentId: string, row: AgentAccessRow): PassportMode | null {
  const { reason, itemExceptionsTruncated } = row
  const decision = decisionFor(agentId, row.decision)
  if (decision === 'deny' && reason === 'passport_never') return 'never'
  if (decision === 'ask') return 'ask'
  return decision === 'allow' && !itemExceptionsTruncated ? 'allowed' : null
}
