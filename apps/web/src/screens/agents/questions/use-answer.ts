import { useState } from 'react'
import { messageOf, refusalOf } from '../../../lib/agent-calls.ts'

export type Answer = 'approve' | 'deny'

/** What the list of questions has for each of them. */
export interface QuestionPlace {
  /** The question has only just come to where it stands, so a press was meant for something else. */
  isTooSoon: boolean
  /** Called when nothing has come back: the answer may have arrived all the same. */
  onLost: () => void
  /**
   * Called when the server says that the question takes no answer any more. It may have the owner's own: a browser repeats a
   * request by itself when the connection breaks. Returns whether the owner was told what became of it.
   */
  onLate: () => Promise<boolean>
}

interface AnswerOptions extends QuestionPlace {
  /** The code with which the server refuses an answer that comes too late, beside the status 409. */
  lateCode?: string
}

/** How the owner's answer to one question goes: which one is on its way, and why the last try failed. */
export function useAnswer({ isTooSoon, onLost, onLate, lateCode = '' }: AnswerOptions) {
  const [{ sending, error }, setState] = useState<{ sending: Answer | null; error: string }>({
    sending: null,
    error: '',
  })

  /** Never throws. After a success the question stays busy, since it has its answer, until the list comes without it. */
  async function send<Result>(answer: Answer, work: () => Promise<Result>, onDone: (result: Result) => void) {
    // The pointer can't even reach the buttons then, but the keyboard can.
    if (isTooSoon) return
    setState({ sending: answer, error: '' })
    let result: Result
    try {
      result = await work()
    } catch (failure) {
      const { status, code } = refusalOf(failure)
      if (!status) onLost()
      const isLate = status === 409 || code === lateCode
      if (isLate && (await onLate())) return
      showError(isLate ? ALREADY_ANSWERED : messageOf(failure))
      return
    }
    onDone(result)
  }

  const showError = (reason: string) => setState({ sending: null, error: reason })

  return { sending, error, isTooSoon, send, showError }
}

const ALREADY_ANSWERED = 'This request was already answered or has expired.'
