/**
 * What the rooms of the server do when something happens to an account.
 *
 * The account service knows the events and no other room. So whoever puts the server together hands it the steps. Those of
 * a list run in its order, inside the event's own transaction: all of it happens or none.
 */
import type { Database } from '../database/open-database.ts'

export type AccountStep = (db: Database, accountId: string, now: number) => void

export interface AccountSteps {
  /** One or more sessions of the account have ended. A step ends what hung on a session that is no longer live. */
  sessionEnd: readonly AccountStep[]
  /** The person has signed out everywhere, or has new credentials. A step ends what they had let in beside sessions. */
  accessEnd: readonly AccountStep[]
  /** The person wants to delete the account. A step refuses by throwing, before anything is written. */
  beforeDeletion: readonly AccountStep[]
  /**
   * The account is deleted. A step deletes every row that names it, but for the record that companies keep of who belonged
   * to them; the account itself goes last.
   */
  deletion: readonly AccountStep[]
}

export function runSteps(steps: readonly AccountStep[], db: Database, accountId: string, now: number) {
  for (const step of steps) step(db, accountId, now)
}
