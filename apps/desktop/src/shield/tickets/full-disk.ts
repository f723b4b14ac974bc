import type { ShieldCall } from '@orvane-tavra/desktop-bridge'
import type { RowsStore, Transact } from '@orvane-tavra/durable-rows'

/** A call ends with the failure that stopped it. On a slow disk, it first takes a moment to give back what it has held. */
const CALL_END_MS = 10_000
const MAX_TIMES = 1000

/**
 * Remembers when the disk had no room for Shield's records. The record of calls only says that a call wasn't sent then,
 * since the vault tells nobody why it can't be used.
 */
export function createFullDisk(clock: () => number) {
  const times: number[] = []

  /** Returns the same store, under watch. */
  function watch(store: RowsStore): RowsStore {
    const transact: Transact = (change) =>
      store(change).catch((error) => {
        if (error?.code === 'ENOSPC') times.push(clock())
        if (times.length > MAX_TIMES) times.shift()
        throw error
      })
    return Object.assign(transact, { read: store.read })
  }

  /** Names the disk as the reason, where it was that. */
  function explain(call: ShieldCall): ShieldCall {
    const endedAt = Date.parse(call.time)
    const fullAt = times.findLast((at) => at <= endedAt) ?? Number.NEGATIVE_INFINITY
    const hasStoppedIt = call.result === 'not_sent' && endedAt - fullAt < CALL_END_MS
    return hasStoppedIt ? { ...call, result: 'disk_full' } : call
  }

  return { watch, explain }
}
