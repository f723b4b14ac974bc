/**
 * How often an agent may be refused within a minute.
 *
 * A refusal leaves a line in the owner's log, and some leave a signed receipt too. Without a limit, an agent could fill
 * the database with them. If the server only stopped writing lines, the agent could then try the owner's logins unseen.
 * So it stops trying the agent's uses, and one last line says so. Each credential is counted by itself.
 *
 * Refusals because the grant has changed stop nobody: an honest agent that makes many uses of one grant at once gets
 * dozens of them. They tell nothing about the target, so only their lines are limited.
 */
import type { AgentPrincipal } from '../../../http/callers.ts'
import { createMinuteCounts } from '../../../lib/minute-counts.ts'
import { RevisionConflictError } from '../../../lib/refusals.ts'
import { TooManyRefusals } from './use-refusals.ts'

const MAX_PER_MINUTE = 60

const LAST_LINE = 'further refusals within a minute are not listed'

export function createRefusalRates(now: () => number) {
  const counts = createMinuteCounts(now)

  /** Refuses to try another use after many refusals. */
  function assertMayTry({ credentialId }: AgentPrincipal) {
    if (counts.of(credentialId) >= MAX_PER_MINUTE) throw new TooManyRefusals()
  }

  /** Counts the refusal of a use that was tried. */
  function count({ credentialId }: AgentPrincipal) {
    counts.add(credentialId)
  }

  /** Counts a refusal and returns its line for the log, or null when the agent gets no more such lines in this minute. */
  function lineOf(principal: AgentPrincipal, refusal: unknown, text: string): string | null {
    const { credentialId } = principal
    if (refusal instanceof TooManyRefusals) return limited(`${credentialId} not tried`, 1, text)
    if (refusal instanceof RevisionConflictError) return limited(`${credentialId} conflict`, MAX_PER_MINUTE, text)
    count(principal)
    return text
  }

  function limited(kind: string, most: number, text: string): string | null {
    const left = most - counts.of(kind)
    if (left <= 0) return null
    counts.add(kind)
    return left === 1 ? `${text}; ${LAST_LINE}` : text
  }

  return { assertMayTry, count, lineOf }
}
