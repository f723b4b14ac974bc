import type { FeedbackLine } from './use-feedback.ts'

/** Stands there also while there is nothing to say: then a message moves nothing, and screen readers hear it come. */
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
