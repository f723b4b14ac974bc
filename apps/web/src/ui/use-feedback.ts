import { useState } from 'react'
import { sentenceOf } from '../lib/sentence-of.ts'

export interface FeedbackLine {
  kind: 'ok' | 'error'
  text: string
}

/** Runs a view's actions and keeps the one line that says how the last of them ended. */
export function useFeedback() {
  const [feedback, setFeedback] = useState<FeedbackLine | null>(null)
  const [running, setRunning] = useState(0)

  /**
   * Never throws. What should follow only a success belongs at the end of `work`. `done` says what the line reads then, and
   * may depend on what `work` has returned.
   */
  async function run<T>(work: () => T, done?: string | ((result: Awaited<T>) => string)) {
    setFeedback(null)
    setRunning((count) => count + 1)
    try {
      const result = await work()
      if (done) setFeedback({ kind: 'ok', text: typeof done === 'string' ? done : done(result) })
    } catch (error) {
      setFeedback({ kind: 'error', text: sentenceOf(error) })
    } finally {
      setRunning((count) => count - 1)
    }
  }

  return { feedback, busy: running > 0, run }
}
