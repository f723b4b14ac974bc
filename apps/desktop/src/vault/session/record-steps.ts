import { unlessAborted } from '../../lib/unless-aborted.ts'

/**
 * Reads and writes the owner's records one step at a time.
 *
 * Reading the feed and having it accepted is one step, and so is a write with its acknowledgement. If a newer feed or a
 * write were accepted in between, an honest feed would look like older data, and nothing of this server would be trusted
 * any more.
 *
 * Once the signal aborts, no further step begins. A step that has begun ends by itself.
 */
export function createRecordSteps<Latest>(signal: AbortSignal, read: () => Promise<Latest>) {
  let lastStep: Promise<unknown> = Promise.resolve()
  let nextRead: Promise<Latest> | null = null

  function inTurn<Answer>(step: () => Promise<Answer>): Promise<Answer> {
    const answer = unlessAborted(signal, lastStep).then(step)
    lastStep = answer.catch(() => {})
    return answer
  }

  /** Whoever asks while a read waits for its turn shares it, since it hasn't begun yet. */
  function readLatest(): Promise<Latest> {
    nextRead ??= inTurn(() => {
      nextRead = null
      return read()
    })
    return nextRead
  }

  return { readLatest, writeAlone: inTurn }
}
