/**
 * How fast the database may grow by what accounts keep beside their vaults: what their agents have done and asked, and what
 * the owners have allowed them.
 *
 * Most of that is evidence, so nothing may take its place, and it stays for as long as the account. A limit for all of it
 * would stop an honest agent after some years. So only how much is added in a day is limited.
 *
 * Whoever adds without end uses that up alone. The others of the account then go on: as much again is there for those who
 * have added little themselves. What was added counts less from hour to hour, so nobody waits for long.
 *
 * It is counted in memory: a use needn't write one row more for it.
 */
import type { Database } from './open-database.ts'

/** What was added, as it counted at that time. */
interface Added {
  bytes: number
  /** In milliseconds. */
  at: number
}

interface AddedToAccount extends Added {
  by: Map<string, Added>
}

type Growth = ReturnType<typeof createDailyGrowth>

const DAY_MS = 24 * 60 * 60_000
/** Of what an account may add in a day. One use in a minute, day and night, takes half of it. */
const LITTLE = 1 / 8
const MORE_TO_FINISH = 1.1
/** How much more a record about agents takes on the disk than its text, with the rows of other tables that belong to it. */
const WITH_INDEXES = 2.3
const OTHER_COLUMNS = 100
/** After so long, less than a thousandth still counts. */
const FORGOTTEN_MS = 7 * DAY_MS

const growths = new WeakMap<Database, Growth>()

/** To be called once for each database. Without it, nothing is limited. */
export function limitGrowth(db: Database, maxMegabytesADay: number) {
  growths.set(db, createDailyGrowth(maxMegabytesADay * 1_000_000))
}

/** Counts what `who` has added to the account's rows: an agent, a machine or the owner. */
export function countGrowth(db: Database, accountId: string, who: string, bytes: number) {
  growths.get(db)?.add(accountId, who, bytes)
}

/** Like `countGrowth`, for a record with its indexes. */
export function countRecord(db: Database, accountId: string, who: string, recordJson: string) {
  countGrowth(db, accountId, who, WITH_INDEXES * (OTHER_COLUMNS + Buffer.byteLength(recordJson)))
}

/** `isUnderWay` is for what belongs to something that was allowed before. */
export function growsTooFast(db: Database, accountId: string, who: string, isUnderWay = false): boolean {
  return growths.get(db)?.isTooFast(accountId, who, isUnderWay) ?? false
}

/** The clock never goes back: with one that is set, an account might have to wait for the time to come again. */
export function createDailyGrowth(maxBytesADay: number, now: () => number = () => performance.now()) {
  /** The one that was silent longest stands first. */
  const accounts = new Map<string, AddedToAccount>()

  function countingNow(added: Added | undefined): number {
    return added ? added.bytes * Math.exp((added.at - now()) / DAY_MS) : 0
  }

  function add(accountId: string, who: string, bytes: number) {
    const account = accounts.get(accountId)
    const by = account?.by ?? new Map<string, Added>()
    const own = by.get(who)
    putLast(by, who, { bytes: countingNow(own) + bytes, at: now() })
    putLast(accounts, accountId, { bytes: countingNow(account) + bytes, at: now(), by })
  }

  function putLast<Value extends Added>(all: Map<string, Value>, key: string, value: Value) {
    all.delete(key)
    all.set(key, value)
    for (const [silent, { at }] of all) {
      if (now() - at < FORGOTTEN_MS) break
      all.delete(silent)
    }
  }

  function isTooFast(accountId: string, who: string, isUnderWay = false): boolean {
    const most = isUnderWay ? MORE_TO_FINISH * maxBytesADay : maxBytesADay
    const account = accounts.get(accountId)
    const total = countingNow(account)
    if (total < most) return false
    return total >= 2 * most || countingNow(account?.by.get(who)) >= LITTLE * most
  }

  return { add, isTooFast }
}
