/**
 * Work on much that an account has. It can take long, and keep much in memory. So it is done in steps, and nobody gets its
 * result but through whoever pays for them: `inTurns` for a request, or `finish` for those who have no others to think of.
 *
 * Wherever it yields, others may go on. Before it begins to keep much, it yields how many bytes that will be.
 */
export type Steps<Result> = Generator<number | undefined, Result>

/** Does all of it at once. */
export function finish<Result>(steps: Steps<Result>): Result {
  for (;;) {
    const step = steps.next()
    if (step.done) return step.value
  }
}
