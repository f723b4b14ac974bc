import type { ReactNode } from 'react'
import type { Answer } from './use-answer.ts'

interface AnswersProps {
  /** Who asks. Screen readers tell the buttons of several questions apart by it. */
  who: string
  /** The answer that is on its way. */
  sending: Answer | null
  /** Why the last try failed, or an empty text. */
  error: string
  isTooSoon: boolean
  onDeny: () => Promise<void>
  /** The button that says yes. */
  children: ReactNode
}

/** Both answers to a question. */
export function Answers({ who, sending, error, isTooSoon, onDeny, children }: AnswersProps) {
  return (
    <>
      {error && (
        <p className="error" role="alert">
          {error}
        </p>
      )}
      <div className="answers" data-too-soon={isTooSoon || undefined}>
        <button
          type="button"
          className="button"
          aria-label={`Deny ${who} request`}
          disabled={sending !== null}
          onClick={() => void onDeny()}
        >
          {sending === 'deny' ? 'Denying…' : 'Deny'}
        </button>
        {children}
      </div>
    </>
  )
}
