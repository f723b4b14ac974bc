/**
 * Tells the owner that reading failed and leaves the next attempt to `onRetry`; the alert role
 * makes screen readers announce it.
 */
export function LoadError({ onRetry }: { onRetry: () => void }) {
  return (
    <div className="banner banner-danger" role="alert">
      <p>
        <b>We couldn’t load your vault</b>
        <br />
        Check your connection, then try again. Nothing has changed in your vault.
      </p>
      <button type="button" className="button" onClick={onRetry}>
        Try again
      </button>
    </div>
  )
}
