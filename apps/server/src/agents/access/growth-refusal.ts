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
 * To be called before anything begins that leaves rows for good. What has begun may always be finished, so that no result
 * of a use is lost.
 */
export function assertMayStoreMore(db: Database, accountId: string, who: string) {
  if (growsTooFast(db, accountId, who)) throw new TooMuchStored()
}
