/**
 * How often hosted agents may try.
 *
 * An account has twelve requests a minute, with which its agents begin uses and its owner's browser asks what it has to
 * fill in. The browser asks every ten seconds, so seven are kept for it. Of the other five, no connection gets more than
 * three: one agent can't keep the others from beginning a use.
 */
import { OrvaneTavraMcpError } from '@orvane-tavra/tavra-mcp/errors'
import type { AgentPrincipal } from '../../http/callers.ts'
import { createMinuteCounts } from '../../lib/minute-counts.ts'
import type { HostedUseParts } from './hosted-uses.ts'

const STARTS_OF_ACCOUNT = 5
const STARTS_OF_CONNECTION = 3
/** Each refusal leaves a receipt and a line in the owner's log, which must not bury all others. */
const REFUSALS_OF_CONNECTION = 3

export function createUseRates({ assertPendingRate, now }: Pick<HostedUseParts, 'assertPendingRate' | 'now'>) {
  const startsOfAccounts = createMinuteCounts(now)
  const startsOfConnections = createMinuteCounts(now)
  const refusals = createMinuteCounts(now)

  /** Counts the start of a use, or refuses it. */
  function countStart({ userId, credentialId }: AgentPrincipal) {
    const isTooFast =
      startsOfConnections.of(credentialId) >= STARTS_OF_CONNECTION || startsOfAccounts.of(userId) >= STARTS_OF_ACCOUNT
    if (isTooFast) throw tooManyUses()
    assertPendingRate(userId)
    startsOfConnections.add(credentialId)
    startsOfAccounts.add(userId)
  }

  /** Refuses a connection that has just tried several uses in vain. */
  function assertMayReserve({ credentialId }: AgentPrincipal) {
    if (refusals.of(credentialId) >= REFUSALS_OF_CONNECTION) throw waitAMinute('Too many uses were refused.')
  }

  return { countStart, assertMayReserve, countRefusal: (by: AgentPrincipal) => refusals.add(by.credentialId) }
}

export function tooManyUses() {
  return waitAMinute('Too many uses within a minute.')
}

function waitAMinute(reason: string) {
  return new OrvaneTavraMcpError('RATE_LIMITED', `${reason} Wait a minute, then retry.`)
}
