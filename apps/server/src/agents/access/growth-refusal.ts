import { countGrowth, growsTooFast } from '../../database/daily-growth.ts'
import type { Database } from '../../database/open-database.ts'
import { AgentUseError } from './agent-use-error.ts'

/** Who stores what the owner's own session sends. */
export const OWNER = 'owner'

/** In bytes: the receipt of a use, and the line in the log. */
const RESULT = 6500

/** The account has stored more beside its vaults than it may in a day. Agents read the message, and so do owners. */
export class TooMuchStored extends AgentUseError {
  override name = 'TooMuchStored'
  constructor() {
    super(
      'rate_limited',
      429,
      'Too much was stored for the agents of this account within a day. Try again in a few minutes.',
    )
  }
}

/**
 * To be called before anything begins that leaves rows for good. What has begun is always finished, so that no result of a
 * use is lost. Where it can't be told whether something belongs to a use that was allowed, `isUnderWay` lets a little more
 * pass.
 */
export function assertMayStoreMore(db: Database, accountId: string, who: string, { isUnderWay = false } = {}) {
  if (growsTooFast(db, accountId, who, isUnderWay)) throw new TooMuchStored()
}

/**
 * To be called when a use begins. Its result is always stored, so it counts already. Else an agent could keep back thousands
 * of results, and use up everybody's share with them at once.
 */
export function countComingResult(db: Database, accountId: string, who: string) {
  countGrowth(db, accountId, who, RESULT)
}

/** To be called once the result is stored, and with that counted by itself. */
export function forgetComingResult(db: Database, accountId: string, who: string) {
  countGrowth(db, accountId, who, -RESULT)
}
