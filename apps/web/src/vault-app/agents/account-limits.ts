/** The owner's limits for all agents together. */
import type { AccountGrantLimits } from '@orvane-tavra/web-core/records'
import { inTime } from '../../lib/in-time.ts'
import { askToSignInAfresh } from '../account/sign-in-afresh.ts'
import type { App } from '../app.ts'
import { stepsOf } from '../steps.ts'
import { tellIfSignedOut } from './agent-calls.ts'

const SIGN_IN_TO_RAISE = 'Your agent limits were not changed. Sign in again, and raise them within 10 minutes.'

export function readAgentLimits(app: App): Promise<AccountGrantLimits> {
  return stepsOf(app)(inTime(app.api.getAccountGrantLimits()))
}

/** A higher limit takes a fresh sign-in, so the owner is asked for the vault password where theirs is older. */
export async function saveAgentLimits(
  app: App,
  next: Pick<AccountGrantLimits, 'version' | 'dailySpendLimitCents' | 'agentUsesPerMinute'>,
): Promise<AccountGrantLimits> {
  const step = stepsOf(app)
  const now = await step(inTime(app.api.getAccountGrantLimits()))
  const isRaised =
    next.dailySpendLimitCents > now.dailySpendLimitCents || next.agentUsesPerMinute > now.agentUsesPerMinute
  if (isRaised) await askToSignInAfresh(app, step)
  return step(tellIfSignedOut(app, inTime(app.api.setAccountGrantLimits(next)), SIGN_IN_TO_RAISE))
}
