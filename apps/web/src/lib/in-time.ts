/** How long a person waits for an answer that they can do nothing without. */
const MOST_MS = 20_000

/** And how long for one that they can do without. */
export const SOON_MS = 4000

const LATE = 'The server takes too long to answer. Look whether it was done all the same before you try again.'

/** Waits for a piece of work, but not for ever: some answers never come. The work itself goes on. */
export function inTime<Result>(work: Promise<Result>, ms = MOST_MS, sentence = LATE): Promise<Result> {
  const { promise: late, reject } = Promise.withResolvers<never>()
  const timer = setTimeout(() => reject(new Error(sentence)), ms)
  return Promise.race([work, late]).finally(() => clearTimeout(timer))
}
