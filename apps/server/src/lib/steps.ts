/**
 * Work that can take long and comes to a result. Wherever it yields, other work may run before it goes on. Whoever has no
 * others to think of lets `finish` do all of it at once.
 */
export type Steps<Result> = Generator<undefined, Result>

export function finish<Result>(steps: Steps<Result>): Result {
  for (;;) {
    const step = steps.next()
    if (step.done) return step.value
  }
}
