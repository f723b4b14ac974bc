/*
 * Holds the fixed wording for each refusal of the hosted endpoint and builds the error that
 * carries it. The table's keys double as the error codes, and both the code type and the runtime
 * list are derived from them, so the three can't drift apart. A caller picks a code and may add
 * one sentence, which goes after the table's text.
 */
import { OrvaneTavraMcpError } from './errors.ts'

/** Why the hosted endpoint refused an agent, and what the account owner can do about it. */
export const HOSTED_REFUSALS = Object.freeze({
  ACCESS_DENIED: 'Orvane Tavra did not allow this. Ask the account owner to open Orvane Tavra and approve access.',
  REQUEST_PENDING:
    'The account owner has not answered your access request yet. Ask the account owner to open Orvane Tavra and approve it, then check tavra_access_request_status.',
  REQUEST_EXPIRED:
    'Your access request expired before the account owner answered. Call tavra_request_access to ask again, then ask the account owner to open Orvane Tavra and approve it.',
  GRANT_EXPIRED:
    'This grant has expired. Call tavra_request_access to ask again, then ask the account owner to open Orvane Tavra and approve it.',
  GRANT_EXHAUSTED:
    'This grant has no uses left. Call tavra_request_access to ask again, then ask the account owner to open Orvane Tavra and approve it.',
  GRANT_REVOKED:
    'The account owner has revoked this grant. Ask the account owner to open Orvane Tavra if you should have access again.',
  PASSPORT_NEVER:
    'The account owner has set this login to Never for this agent. Ask the account owner to open Orvane Tavra and change it if you should have access.',
  HOST_NOT_ALLOWED:
    'This grant does not cover that site. Use only the site you were approved for, or call tavra_request_access for the other site.',
  OPERATION_EXPIRED:
    'This operation timed out after 10 minutes. Call tavra_use_credential again with grantId to start a new one.',
  NO_MATCHING_TAB: "Open the site in Orvane Tavra's browser on the account owner's computer, then retry.",
  SPEND_CAP_REACHED:
    'A spend limit set by the account owner has been reached. Ask the account owner to open Orvane Tavra and raise it, then retry.',
})

/**
 * A new entry in the table becomes a valid code without a change here, and a misspelled code fails
 * to compile.
 */
export type HostedRefusalCode = keyof typeof HOSTED_REFUSALS

/**
 * Object.keys is typed as string[], so the cast restores the narrower type. It holds because the
 * table is frozen.
 */
export const HOSTED_REFUSAL_CODES = Object.freeze(Object.keys(HOSTED_REFUSALS) as HostedRefusalCode[])

/** The refusal with its fixed text. `detail` is one more sentence for the agent, and never holds a secret. */
export function hostedRefusal(code: HostedRefusalCode, detail = ''): OrvaneTavraMcpError {
  // An empty detail adds no trailing space, so the message equals the table's text.
  return new OrvaneTavraMcpError(code, detail ? `${HOSTED_REFUSALS[code]} ${detail}` : HOSTED_REFUSALS[code])
}
