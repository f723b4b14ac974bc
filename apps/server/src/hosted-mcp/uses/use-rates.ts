/** How often hosted agents may try to use a login. */
import { OrvaneTavraMcpError } from '@orvane-tavra/tavra-mcp/errors'
import type { AgentPrincipal } from '../../http/callers.ts'
import { createMinuteCounts } from '../../lib/minute-counts.ts'

/**
 * What the owner's browser asks for is counted apart, as is every other connection: no agent can keep the others from
 * beginning a use, or the browser from filling in a login.
 */
const STARTS_OF_CONNECTION = 12
/** Each refusal leaves a receipt and a line in the owner's log, which must not bury all others. */
const REFUSALS_OF_OPERATION = 3

export function createUseRates(now: () => number) {
  const starts = createMinuteCounts(now)
  const refusals = createMinuteCounts(now)

  /** Counts the start of a use, or refuses it. */
  function countStart({ credentialId }: AgentPrincipal) {
    if (starts.of(credentialId) >= STARTS_OF_CONNECTION) throw waitAMinute('Too many uses within a minute.')
    starts.add(credentialId)
  }

  /** Refuses an operation that was just refused several times. */
  function assertMayReserve(operationId: string) {
    if (refusals.of(operationId) >= REFUSALS_OF_OPERATION) throw waitAMinute('This use was refused several times.')
  }

  return { countStart, assertMayReserve, countRefusal: refusals.add }
}

function waitAMinute(reason: string) {
  return new OrvaneTavraMcpError('RATE_LIMITED', `${reason} Wait a minute, then retry.`)
}
