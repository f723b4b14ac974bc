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

  /** Never throws. What should follow only a success belongs at the end of `work`. */
  async function run(work: () => unknown, done?: string) {
    setFeedback(null)
    setRunning((count) => count + 1)
    try {
      await work()
      if (done) setFeedback({ kind: 'ok', text: done })
    } catch (error) {
      setFeedback({ kind: 'error', text: sentenceOf(error) })
    } finally {
      setRunning((count) => count - 1)
    }
  }

  return { feedback, busy: running > 0, run }
}
