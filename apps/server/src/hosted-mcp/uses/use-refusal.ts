/** What a hosted agent learns when a use fails: a fixed code, and what the owner can do about it. */
import { type AccessGrant, grantEnd } from '@orvane-tavra/agent-broker'
import { OrvaneTavraMcpError } from '@orvane-tavra/tavra-mcp/errors'
import { hostedRefusal } from '@orvane-tavra/tavra-mcp/hosted-refusals'
import { AgentUseError } from '../../agents/access/agent-use-error.ts'
import { TooManyWaiting } from '../../agents/uses/approvals/approval-store.ts'
import { AccountCapRefusal } from '../../agents/uses/caps/account-cap-refusal.ts'
import { UseRefusal } from '../../agents/uses/reservation/reserve-decided.ts'
import { MAX_USE_PURPOSE_LENGTH } from '../../agents/uses/use-bodies.ts'
import { AccessDeniedError } from '../../lib/refusals.ts'

const END_CODES = { revoked: 'GRANT_REVOKED', expired: 'GRANT_EXPIRED', exhausted: 'GRANT_EXHAUSTED' } as const

/**
 * Returns the failure as the agent learns of it. `grant` is the connection's own grant that the call was about, if there
 * is one. A failure that comes back as it is says nothing to the agent: the tools hide its text.
 */
export function refusalFor(error: unknown, grant: AccessGrant | null, now: number): unknown {
  if (error instanceof OrvaneTavraMcpError) return error
  if (error instanceof AgentUseError && error.code === 'destination_not_allowed')
    return hostedRefusal('HOST_NOT_ALLOWED')
  if (error instanceof AccountCapRefusal) {
    return error.code === 'agent_velocity_paused' ? tooFast() : hostedRefusal('SPEND_CAP_REACHED')
  }
  if (error instanceof TooManyWaiting) return tooManyWait()
  if (error instanceof AgentUseError && error.code === 'rate_limited') return tooOften()
  const reason = error instanceof UseRefusal ? error.reason : null
  if (reason === 'approval_denied') return deniedByOwner()
  if (reason === 'passport_never') return hostedRefusal('PASSPORT_NEVER')
  const isRefused = error instanceof AccessDeniedError
  return (grant && endRefusal(grant, now)) ?? (isRefused ? hostedRefusal('ACCESS_DENIED') : error)
}

/** Returns the refusal that tells why a grant can't be used any more, or null while it can. */
export function endRefusal(grant: AccessGrant, now: number) {
  const end = grantEnd(grant, now)
  return end && hostedRefusal(END_CODES[end])
}

export function deniedByOwner() {
  return hostedRefusal('ACCESS_DENIED', 'The account owner denied this use.')
}

export function purposeTooLong() {
  return hostedRefusal(
    'ACCESS_DENIED',
    `This grant can't be used, because its purpose is longer than ${MAX_USE_PURPOSE_LENGTH} characters. The account owner has to approve a new grant with a shorter purpose.`,
  )
}

function tooFast() {
  return new OrvaneTavraMcpError(
    'RATE_LIMITED',
    'This agent is using credentials too fast. Ask the account owner to open Orvane Tavra and approve, then retry.',
  )
}

function tooOften() {
  return new OrvaneTavraMcpError('RATE_LIMITED', 'Credentials were used too often. Wait a few minutes, then retry.')
}

export function tooManyWait() {
  return new OrvaneTavraMcpError(
    'RATE_LIMITED',
    'Too many uses wait for the account owner. Ask them to open Orvane Tavra and answer, then retry.',
  )
}

/** `reported` is what the owner's browser has reported, and `site` the one for which the owner gave the grant. */
export function fillFailure(reported: unknown, site: string | undefined) {
  if (reported === 'target_unavailable') return hostedRefusal('NO_MATCHING_TAB', site && `The site is ${site}.`)
  if (reported === 'host_not_allowed') return hostedRefusal('HOST_NOT_ALLOWED')
  return new OrvaneTavraMcpError(
    'USE_FAILED',
    "Orvane Tavra could not fill the login. Ask the account owner to check Orvane Tavra's browser, then retry.",
  )
}
