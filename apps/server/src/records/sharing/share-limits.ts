/**
 * How much can be shared: far more than a family or a company needs, and so little that one account can't make lists
 * that keep the server busy.
 *
 * What people get is counted for each account that shares with them. So nobody can fill somebody's list and keep others
 * from sharing with that person. Only what makes a list longer is refused: whoever has more from before the limits can
 * still read it, seal it again and take it back.
 */
import type { Database } from '../../database/open-database.ts'
import { query } from '../../database/query.ts'
import { ShareLimitError } from '../../lib/refusals.ts'

/** People who lost access count too, since their records stay in the list. */
export const MAX_PEOPLE = 2000

export const LISTS = {
  vault: { table: 'vault_memberships', id: 'vault_id', person: 'member_user_id', maxWithOnePerson: 200 },
  item: { table: 'item_shares', id: 'item_id', person: 'recipient_user_id', maxWithOnePerson: 1000 },
} as const

interface Share {
  /** The shared vault or item. */
  id: string
  ownerUserId: string
  userId: string
  status: string
}

export function createShareLimits(db: Database, what: keyof typeof LISTS) {
  const { table, id, person, maxWithOnePerson } = LISTS[what]
  const countPeople = query<{ count: number }>(db, `SELECT count(*) AS count FROM ${table} WHERE ${id} = ?`)
  const countWithPerson = query<{ count: number }>(
    db,
    `SELECT count(*) AS count FROM ${table} WHERE owner_user_id = ? AND ${person} = ? AND status = 'active'`,
  )

  /** Needs the transaction that stores the share. `stored` is what the share replaces. */
  return function assertRoom(stored: { status: string } | undefined, { id, ownerUserId, userId, status }: Share) {
    if (!stored && countPeople.get(id)!.count >= MAX_PEOPLE) {
      throw new ShareLimitError(`This ${what} was shared with ${MAX_PEOPLE} people, and can't be shared with more.`)
    }
    const isNewToPerson = status === 'active' && stored?.status !== 'active'
    if (isNewToPerson && countWithPerson.get(ownerUserId, userId)!.count >= maxWithOnePerson) {
      throw new ShareLimitError(
        `You share ${maxWithOnePerson} ${what}s with this person, the most that is possible. Revoke one first.`,
      )
    }
  }
}
