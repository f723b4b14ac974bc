/**
 * Failure tables: which answer each kind of failure gets.
 *
 * A row knows one class and its subclasses. The first row that knows the failure answers, so a subclass stands above its
 * parent.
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

/** `unforeseen` answers what no row knows. It tells the caller nothing about it. */
export function failureTable(rows: readonly FailureRow[], unforeseen: AnswerFailure): AnswerFailure {
  return (error) => {
    for (const row of rows) {
      const answer = row(error)
      if (answer) return answer
    }
    return unforeseen(error)
  }
}
