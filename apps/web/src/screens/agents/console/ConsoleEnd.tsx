import { useEffect } from 'react'
import { LoadError } from './LoadError.tsx'

interface ConsoleEndProps {
  toast: string
  /** Reads everything anew after that has failed. Null while there is nothing to repeat. */
  onRetry: (() => void) | null
  /** What the last change failed with. */
  error: string
  onDismiss: () => void
  onStopAll: () => void
}

/** The end of the console, which is always in sight. Messages lie above it and move nothing. */
export function ConsoleEnd({ toast, onRetry, error, onDismiss, onStopAll }: ConsoleEndProps) {
  // Otherwise the error could lie on the buttons with which the owner tries again or gives up.
  useEffect(() => {
    if (error) document.activeElement?.scrollIntoView({ block: 'nearest' })
  }, [error])

  return (
    <div className="line page-end">
      <div className="page-news">
        {onRetry && <LoadError onRetry={onRetry} />}
        {error && (
          <div className="banner banner-danger" role="alert">
            <p>
              <b>That didn’t work</b>
              <br />
              {error}
            </p>
            <button type="button" className="button" onClick={onDismiss}>
              Dismiss
            </button>
          </div>
        )}
        <div aria-live="polite">
          {toast && (
            <p className="toast" role="status">
              {toast}
            </p>
          )}
        </div>
      </div>
      <span className="note roomy">This doesn’t affect your own logins or your vault.</span>
      <button type="button" className="button" onClick={onStopAll}>
        <span className="pixel stop-sign" />
        Stop all agents
      </button>
    </div>
  )
}
