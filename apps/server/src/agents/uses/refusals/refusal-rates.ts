/**
 * How much an agent can leave behind that is refused without end.
 *
 * A refusal leaves a line in the owner's log, and some leave a signed receipt too. Without a limit, an agent could fill
 * the database with them. Each credential is counted by itself.
 */
import type { AgentPrincipal } from '../../../http/callers.ts'
import { createMinuteCounts } from '../../../lib/minute-counts.ts'
import { TooManyRefusals } from './use-refusals.ts'

/** An honest agent that makes many uses of one grant at once is refused dozens of times, since the grant has changed. */
const MAX_PER_MINUTE = 60

const LAST_LINE = 'further refusals within a minute are not listed'

export function createRefusalRates(now: () => number) {
  const lines = createMinuteCounts(now)
  const receipts = createMinuteCounts(now)

  /** Refuses to try another use after many refusals with a receipt: only the try would show whether it leaves one. */
  function assertMayTry({ credentialId }: AgentPrincipal) {
    if (receipts.of(credentialId) >= MAX_PER_MINUTE) throw new TooManyRefusals()
  }

  function countReceipt({ credentialId }: AgentPrincipal) {
    receipts.add(credentialId)
  }

  /** Counts a line of the log, and returns its text. Returns null when the agent gets no more lines in this minute. */
  function nextLine({ credentialId }: AgentPrincipal, text: string): string | null {
    const left = MAX_PER_MINUTE - lines.of(credentialId)
    if (left <= 0) return null
    lines.add(credentialId)
    return left === 1 ? `${text}; ${LAST_LINE}` : text
  }

  return { assertMayTry, countReceipt, nextLine }
}
