/** The owner's limits for all agents together. */
import type { AccountGrantLimits } from '@orvane-tavra/web-core/records'
import { askToSignInAfresh } from '../account/sign-in-afresh.ts'
import type { App } from '../app.ts'
import { stepsOf } from '../steps.ts'

export function readAgentLimits(app: App): Promise<AccountGrantLimits> {
  return stepsOf(app)(app.api.getAccountGrantLimits())
}

/** A higher limit takes a fresh sign-in, so the owner is asked for the vault password where theirs is older. */
export async function saveAgentLimits(
  app: App,
  next: Pick<AccountGrantLimits, 'version' | 'dailySpendLimitCents' | 'agentUsesPerMinute'>,
): Promise<AccountGrantLimits> {
  const step = stepsOf(app)
  const now = await step(app.api.getAccountGrantLimits())
  const isRaised =
    next.dailySpendLimitCents > now.dailySpendLimitCents || next.agentUsesPerMinute > now.agentUsesPerMinute
  if (isRaised) await askToSignInAfresh(app, step)
  return step(app.api.setAccountGrantLimits(next))
}
