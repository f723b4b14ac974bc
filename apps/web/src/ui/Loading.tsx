/**
 * A quiet line that screen readers announce as a status.
 */
export function Loading() {
  return (
    <p className="quiet" role="status">
      Loading…
    </p>
  )
}
