/** A clock that stands still until a test moves it. */
export function aClock(startMs = Date.parse('2026-01-15T12:00:00.000Z')) {
  let nowMs = startMs
  return {
    now: () => nowMs,
    advance(ms: number) {
      nowMs += ms
    },
  }
}
