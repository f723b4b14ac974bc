/**
 * Failure tables: which answer each kind of failure gets.
 *
 * A row holds for one class and its subclasses. The first row that fits gives the answer, so a subclass stands above
 * its parent.
 */
import type { Answer } from './answers.ts'

export type FailureRow = (error: unknown) => Answer | undefined
export type AnswerFailure = (error: unknown) => Answer

export function failure<Failure extends Error>(
  type: new (...values: never[]) => Failure,
  answer: (error: Failure) => Answer,
): FailureRow {
  return (error) => (error instanceof type ? answer(error) : undefined)
}

/** `unforeseen` gives the answer when no row fits. That answer tells the client nothing about the failure. */
export function failureTable(rows: readonly FailureRow[], unforeseen: AnswerFailure): AnswerFailure {
  return (error) => {
    for (const row of rows) {
      const answer = row(error)
      if (answer) return answer
    }
    return unforeseen(error)
  }
}
