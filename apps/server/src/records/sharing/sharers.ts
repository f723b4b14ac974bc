/**
 * Who shares something with a person, and how much of it their lists show.
 *
 * Everybody can share with everybody. Strangers could bury what is really shared with a person, and make each of their
 * refreshes long. So only those with whom the person shares something too are always shown in full. All others together
 * have as much room as two people can fill. A twentieth of it is for each of those who have shared the longest, so that
 * nobody who comes later can take their place. What is then left goes first to those who share the least.
 *
 * The rows of shares are numbered as they were first stored, and sharing again keeps the row. So nobody can make
 * themselves older.
 */
import type { Database } from '../../database/open-database.ts'
import { query } from '../../database/query.ts'
import { LISTS } from './share-limits.ts'

export interface Sharer {
  userId: string
  /** How many shares of theirs the list shows. */
  shown: number
}

const IS_KNOWN = `
  EXISTS (SELECT 1 FROM vault_memberships
    WHERE owner_user_id = ?1 AND member_user_id = shares.owner_user_id AND status = 'active')
  OR EXISTS (SELECT 1 FROM item_shares
    WHERE owner_user_id = ?1 AND recipient_user_id = shares.owner_user_id AND status = 'active')`

export function createSharers(db: Database, what: keyof typeof LISTS) {
  const { table, person, maxWithOnePerson } = LISTS[what]
  const findAll = query<{ userId: string; count: number; isKnown: 0 | 1 }>(
    db,
    `SELECT owner_user_id AS userId, count(*) AS count, ${IS_KNOWN} AS isKnown
     FROM ${table} AS shares WHERE ${person} = ?1 AND status = 'active'
       AND owner_user_id NOT IN (SELECT account_id FROM deleted_vaults)
     GROUP BY owner_user_id ORDER BY min(rowid)`,
  )

  /** Returns those whom the person knows first, and then those who have shared the longest. */
  return function sharersWith(userId: string): Sharer[] {
    const { known = [], strangers = [] } = Object.groupBy(findAll.all(userId), ({ isKnown }) =>
      isKnown ? 'known' : 'strangers',
    )
    let room = 2 * maxWithOnePerson
    const certain = room / 20
    const shown = strangers.map(({ userId, count }) => {
      const share = Math.min(count, certain, room)
      room -= share
      return { userId, shown: share, left: count - share }
    })
    // Whoever needs the least comes first, and leaves what they don't need to the others.
    for (const [index, sharer] of shown.toSorted((a, b) => a.left - b.left).entries()) {
      const share = Math.min(sharer.left, Math.ceil(room / (shown.length - index)))
      sharer.shown += share
      room -= share
    }
    return [...known.map(({ userId, count }) => ({ userId, shown: count })), ...shown]
  }
}
