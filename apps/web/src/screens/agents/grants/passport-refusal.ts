import type { AgentCalls } from '../../../lib/agent-calls.ts'
import { inTime, SOON_MS } from '../../../lib/in-time.ts'

/**
 * Returns what the owner has to know right after giving access: a rule in the agent's passport may still refuse it. The
 * text is empty when nothing does. It begins with a space, since it follows the news that access was given.
 */
export async function passportRefusal(
  calls: Pick<AgentCalls, 'listAgentGrantsWithBindings'>,
  grantId: string,
): Promise<string> {
  // Access was given whether or not this can be read.
  const answer = await inTime(calls.listAgentGrantsWithBindings(), SOON_MS).catch(() => null)
  const grant = answer?.records.find(({ id }) => id === grantId)
  return grant?.accessReason === 'passport_never'
    ? ' But its passport says Never for this, so it can’t use it until you change that rule under Passports.'
    : ''
}
