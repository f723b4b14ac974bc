/** Why a call over Agent Shield's pipe failed, as the agent reads it. The texts never say what happened on the pipe. */
const MESSAGES = {
  SHIELD_NOT_RUNNING:
    'Agent Shield is not running. Open Orvane Tavra in your browser so Shield can start, then try again.',
  SHIELD_REFUSED: "Agent Shield refused this agent's connection.",
  SHIELD_BUSY: 'Agent Shield is serving another request. Try again in a moment.',
  SHIELD_DISCONNECTED: 'Agent Shield disconnected before answering. Nothing was retried.',
  DENIED:
    'Orvane Tavra denied this request (not approved, denied, revoked, changed origin, or an earlier use still needs tavra_recent_activity). Do not retry automatically; ask the user.',
  USE_RESULT_UNKNOWN:
    'Orvane Tavra lost the result of this credential use. It was NOT retried. Call tavra_recent_activity before any further use so a completed use is not repeated.',
  USE_BLOCKED_UNKNOWN:
    'An earlier credential use has an unknown result. Call tavra_recent_activity before using a credential again.',
  INVALID_INPUT: 'Orvane Tavra rejected the tool arguments.',
}

export class ShieldAdapterError extends Error {
  override readonly name = 'ShieldAdapterError'
  readonly code: keyof typeof MESSAGES

  constructor(code: keyof typeof MESSAGES, message: string = MESSAGES[code]) {
    super(message)
    this.code = code
  }
}

/** A browser that has lost the result of a use says no more than one that has refused it. */
export const deniedUse = () =>
  new ShieldAdapterError(
    'DENIED',
    `${MESSAGES.DENIED} If only the result got lost, the login may have been filled in all the same: call tavra_recent_activity before another use.`,
  )
