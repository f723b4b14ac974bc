import type { FeedbackLine } from './use-feedback.ts'

/** Stays on the page without a message too: so a message moves nothing, and screen readers announce it. */
export function Feedback({ feedback }: { feedback: FeedbackLine | null }) {
  return (
    <div className="feedback">
      <p role="status">{feedback?.kind === 'ok' && feedback.text}</p>
      {feedback?.kind === 'error' && (
        <p className="error" role="alert">
          {feedback.text}
        </p>
      )}
    </div>
  )
}
