/**
 * How often an agent may be refused within a minute.
 *
 * A refusal leaves a line in the owner's log, and some leave a signed receipt too. Without a limit, an agent could fill
 * the database with them. If the server only stopped writing lines, the agent could then try the owner's logins unseen.
 * So it stops trying the agent's uses, and one last line says so.
 *
 * A paused agent comes back with the same uses until its owner answers. That leaves nothing, so it is never held back. Only
 * for how many other uses it has the owner asked is limited.
 *
 * An agent may do several jobs, and one that is always refused must not stop the others. So the uses of a credential are
 * counted by grant. What the owner has approved meanwhile is tried at once.
 *
 * Refusals because the grant has changed stop nobody: an honest agent that makes many uses of one grant at once gets
 * dozens of them. They tell nothing about the target, so only their lines are limited, for all grants together.
 */
import { type AccessGrant, approvalIsFor, isUsable, useUnder } from '@orvane-tavra/agent-broker'
import type { AgentUseRequest } from '@orvane-tavra/web-core/records'
import type { AgentPrincipal } from '../../../http/callers.ts'
import { createMinuteCounts } from '../../../lib/minute-counts.ts'
import { RevisionConflictError } from '../../../lib/refusals.ts'
import { TooMuchStored } from '../../access/growth-refusal.ts'
import type { AgentStore } from '../agent-store.ts'
import { AccountCapRefusal } from '../caps/account-cap-refusal.ts'
import type { VerifiedIntent } from '../signed-uses/verify-use-intent.ts'
import { TooManyRefusals } from './use-refusals.ts'

const MAX_PER_MINUTE = 60
/** Under all grants of a credential together: an owner may have given an agent hundreds. */
const MAX_OF_ALL = 600

const LAST_LINE = 'further refusals within a minute are not listed'

interface UncountedUse {
  principal: AgentPrincipal
  request: AgentUseRequest
  /** Null unless the grant is the agent's own. */
  grant: AccessGrant | null
  /** Null for a use that the agent hasn't signed. */
  intent: Pick<VerifiedIntent, 'intentHash'> | null
}

/** Who tries a use, and the name of the count in which its refusal belongs. */
interface UseAttempt {
  principal: AgentPrincipal
  countedAs: string
}

export function createRefusalRates(store: AgentStore, now: () => number) {
  const counts = createMinuteCounts(now)
  const isFull = (count: string) => counts.of(count) >= MAX_PER_MINUTE
  const pausesOf = ({ credentialId }: AgentPrincipal) => `${credentialId} is paused`
  const allOf = ({ credentialId }: AgentPrincipal) => `${credentialId} in all`

  /** Returns the name of the count in which a refusal of the use belongs. While that is full, the use isn't tried. */
  function countFor({ principal, request, grant, intent }: UncountedUse): string {
    const { userId, credentialId } = principal
    const { approvalId, expectedRevision, destination } = request
    // An agent can name any number of grants that it can't use, so these share one count.
    if (!grant || !isUsable(grant, now())) return credentialId

    const pauses = pausesOf(principal)
    const use = useUnder(grant, { ...request, inputSummary: { intentHash: intent?.intentHash, destination } })
    if (isFull(pauses) && store.accountGrantCaps.asksForMore(use)) return pauses

    // An approval has a count of its own, so that refusals from before it don't hold the use back. That also holds when the
    // grant has changed since: the agent has to learn of it.
    const approval = approvalId ? store.getAgentApproval(userId, approvalId) : null
    const isOfUse = approval && approvalIsFor(approval, { ...use, grantRevision: expectedRevision })
    if (isOfUse && approval.status === 'approved') return `${credentialId} ${approvalId}`

    const all = allOf(principal)
    return counts.of(all) >= MAX_OF_ALL ? all : `${credentialId} ${grant.id}`
  }

  /** Refuses to try another use after many refusals. */
  function assertMayTry({ principal, countedAs }: UseAttempt) {
    if (isFull(countedAs)) throw new TooManyRefusals({ isPaused: countedAs === pausesOf(principal) })
  }

  /** Counts the refusal of a use that was tried. Those of a paused agent must not hold it back once its pause is over. */
  function count({ principal, countedAs }: UseAttempt, refusal: unknown) {
    if (refusal instanceof AccountCapRefusal && refusal.isRepeated) return
    const isPaused = refusal instanceof AccountCapRefusal && refusal.code === 'agent_velocity_paused'
    counts.add(isPaused ? pausesOf(principal) : countedAs)
    if (!isPaused) counts.add(allOf(principal))
  }

  /** Counts a refusal and returns its line for the log, or null when the agent gets no more such lines in this minute. */
  function lineOf(use: UseAttempt, refusal: unknown, text: string): string | null {
    const { principal, countedAs } = use
    // The log tells of the pause already.
    if (refusal instanceof TooManyRefusals && countedAs === pausesOf(principal)) return null
    if (refusal instanceof TooManyRefusals) return limited(`${countedAs} not tried`, 1, text)
    if (refusal instanceof TooMuchStored) return limited(`${principal.credentialId} has stored much`, 1, text)
    if (refusal instanceof RevisionConflictError) {
      return limited(`${principal.credentialId} has conflicts`, MAX_PER_MINUTE, text)
    }
    count(use, refusal)
    return text
  }

  function limited(kind: string, most: number, text: string): string | null {
    const left = most - counts.of(kind)
    if (left <= 0) return null
    counts.add(kind)
    return left === 1 ? `${text}; ${LAST_LINE}` : text
  }

  return { countFor, assertMayTry, count, lineOf }
}
