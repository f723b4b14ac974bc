/**
 * What the rooms of the server do when something happens to an account.
 *
 * The account service knows when an account changes, but it knows no other room. So it is given the steps of all rooms
 * when the server is put together. The steps of a list run in its order, in the same transaction as the change: all of
 * it happens or nothing.
 */
import type { Database } from '../database/open-database.ts'

export type AccountStep = (db: Database, accountId: string, now: number) => void

export interface AccountSteps {
  /** Whether the account is being deleted in several applications. Then nobody may begin anything new with it. */
  isBeingDeleted: (db: Database, accountId: string) => boolean
  /** Sessions of the account have ended. A step ends whatever depended on a session that is no longer live. */
  sessionEnd: readonly AccountStep[]
  /**
   * The person has signed out everywhere, or has a new password or Recovery Key. A step ends the access that they had
   * given to other applications.
   */
  accessEnd: readonly AccountStep[]
  /** The person wants to delete the account. A step refuses by throwing, before anything is written. */
  beforeDeletion: readonly AccountStep[]
  /**
   * The account is deleted. A step deletes its room's rows that name the account, except that companies keep a record
   * of who belonged to them. The last step deletes the account itself.
   */
  deletion: readonly AccountStep[]
}

export function runSteps(steps: readonly AccountStep[], db: Database, accountId: string, now: number) {
  for (const step of steps) step(db, accountId, now)
}
