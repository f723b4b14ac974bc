/** The routes by which an owner reads and sets the limits for all agents of the account. */
import { json } from '../../../http/answers.ts'
import type { ApiRoute, CallerRequest } from '../../../http/api-request.ts'
import { readJson } from '../../../http/bodies.ts'
import { USER_ONLY } from '../../../http/callers.ts'
import { requireFresh } from '../../../http/fresh.ts'
import { route } from '../../../http/routes.ts'
import { isPlainObject } from '../../../validate/checks.ts'
import type { AccountGrantCaps } from './account-grant-caps.ts'

interface LimitServices {
  store: { accountGrantCaps: Pick<AccountGrantCaps, 'limits' | 'setLimits'> }
}

type LimitRequest = CallerRequest & LimitServices

// biome-ignore format: a table reads by its columns
export const limitRoutes: readonly ApiRoute<LimitServices>[] = [
  route('GET', '/api/agent/v1/account-limits', USER_ONLY, readLimits),
  route('PUT', '/api/agent/v1/account-limits', USER_ONLY, changeLimits),
]

function readLimits({ principal, store }: LimitRequest) {
  return json(200, store.accountGrantCaps.limits(principal.userId))
}

async function changeLimits({ request, authenticate, store: { accountGrantCaps } }: LimitRequest) {
  const body = await readJson(request)
  // With the development token there is no session, and limits can only be lowered.
  const { userId, session } = authenticate()
  if (raisesLimit(body, accountGrantCaps.limits(userId))) {
    requireFresh(session, 'sign in again to raise account limits')
  }
  return json(200, accountGrantCaps.setLimits(userId, body))
}

/** The body isn't checked yet, and can be anything. */
function raisesLimit(body: unknown, current: ReturnType<AccountGrantCaps['limits']>): boolean {
  const wanted = isPlainObject(body) ? body : {}
  return (['dailySpendLimitCents', 'agentUsesPerMinute'] as const).some((name) => {
    const value = wanted[name]
    return typeof value === 'number' && value > current[name]
  })
}
