import { growsTooFast } from '../../database/daily-growth.ts'
import type { Database } from '../../database/open-database.ts'
import { AgentUseError } from './agent-use-error.ts'

/** Who stores what the owner's own session sends. */
export const OWNER = 'owner'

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
