/**
 * Notices that the owner has stopped all agents, on any device.
 *
 * While agents' calls are under way, the vault server tells at once. Otherwise it's asked every 15 seconds, as long as there
 * are tickets.
 */
import { pause } from './pause.ts'
import type { PacedStopEpoch } from './stop-epoch-reader.ts'

interface StopWatchOptions {
  stopEpoch: PacedStopEpoch
  /** Returns the lowest stop epoch of a live ticket, or null if there is none. */
  oldestEpoch(): number | null
  hasCalls(): boolean
  /** Called with every stop epoch that was read. */
  onEpoch(epoch: number): void
  /** Called every 15 seconds, with whether the stop epoch could be read. */
  onCheck(isReadable: boolean): void
  /** The stop epoch can't be read while calls are under way. */
  onBlindCalls(): void
}

const CHECK_MS = 15_000
const PAUSE_MS = 1000

export function createStopWatch(options: StopWatchOptions) {
  const { stopEpoch, oldestEpoch, hasCalls, onEpoch, onCheck, onBlindCalls } = options
  let watch: { ending: AbortController; timer: NodeJS.Timeout; isFollowing: boolean } | null = null

  async function check() {
    const { signal } = watch!.ending
    const epoch = await stopEpoch.fresh().catch(() => null)
    if (signal.aborted) return
    if (epoch !== null) onEpoch(epoch)
    onCheck(epoch !== null)
  }

  /** Goes on as long as there are calls. The last wait isn't cut off, since the next call can go on with it. */
  async function followCalls() {
    const current = watch
    if (!current || current.isFollowing) return
    current.isFollowing = true
    const { signal } = current.ending
    for (let since = oldestEpoch(); since !== null && hasCalls() && !signal.aborted; since = oldestEpoch()) {
      const epoch = await stopEpoch.next(since, signal).catch(() => null)
      // What was read before a lock counts no more.
      if (signal.aborted) return
      if (epoch !== null) {
        onEpoch(epoch)
        continue
      }
      if (hasCalls()) onBlindCalls()
      await pause(PAUSE_MS)
    }
    current.isFollowing = false
  }

  return {
    start() {
      watch ??= { ending: new AbortController(), timer: setInterval(check, CHECK_MS).unref(), isFollowing: false }
    },
    stop() {
      clearInterval(watch?.timer)
      watch?.ending.abort()
      watch = null
    },
    /** A call has begun. */
    followCalls: () => void followCalls(),
  }
}
