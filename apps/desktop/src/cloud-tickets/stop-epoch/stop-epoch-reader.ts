/**
 * Reads how often the owner has stopped all agents.
 *
 * Every call of an agent asks twice, and the vault server answers an account 600 times a minute. So calls that come together
 * share one read, and whoever reads much gets them at a steady pace: at most 270 in any minute, which leaves room for the
 * owner's other computers. A call by itself waits for nothing but the server.
 */
import type { CloudServerClient } from '@orvane-tavra/web-core/api'
import type { StopEpochReader } from '../ticket-admission.ts'
import { pause } from './pause.ts'

/** So many reads need not wait. */
const READS_AT_ONCE = 30
const READ_EVERY_MS = 250
const ANSWER_MS = 3000

export interface PacedStopEpoch extends StopEpochReader {
  /** Completes as soon as the stop epoch is more than `since`, or after a while with the same one. */
  next(since: number, signal: AbortSignal): Promise<number>
}

export function createStopEpochReader(server: Pick<CloudServerClient, 'stopEpoch' | 'stopEpochWait'>): PacedStopEpoch {
  /** A read that hasn't begun. */
  let coming: Promise<number> | null = null
  /** When the latest read would have been due at the steady pace. */
  let dueAt = Number.NEGATIVE_INFINITY

  async function turn() {
    const now = performance.now()
    dueAt = Math.max(dueAt + READ_EVERY_MS, now - (READS_AT_ONCE - 1) * READ_EVERY_MS)
    if (dueAt > now) await pause(dueAt - now)
  }

  async function read(): Promise<number> {
    // Whoever asks in the same moment still gets this read.
    await pause()
    await turn()
    coming = null
    const { epoch } = await server.stopEpoch({ signal: AbortSignal.timeout(ANSWER_MS) })
    return epoch
  }

  function fresh(): Promise<number> {
    coming ??= read()
    return coming
  }

  return {
    fresh,
    async next(since, signal) {
      await turn()
      const waited = server.stopEpochWait({ since, signal }).then(({ epoch }) => epoch)
      // A server can be too busy for one who waits, and still tell the stop epoch.
      return waited.catch((error) => {
        if (signal.aborted) throw error
        return fresh()
      })
    },
  }
}
