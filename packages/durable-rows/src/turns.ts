/** Runs work one at a time, in the order in which it was asked for. A failure doesn't hold up what comes after it. */
export function createTurns() {
  let last: Promise<unknown> = Promise.resolve()

  return function inTurn<Answer>(work: () => Promise<Answer>): Promise<Answer> {
    const result = last.then(work)
    last = result.catch(() => {})
    return result
  }
}
