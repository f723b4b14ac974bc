/** How flows wait: whatever takes time is a `Step`, so that a lock wins over everything under way. */
import { sentenceOf } from '../lib/sentence-of.ts'
import { type App, update } from './app.ts'
import { explain } from './connection.ts'

/** A lock came while something was under way. It has nothing more to store or to show. */
export class LockedMeanwhile extends Error {
  override name = 'LockedMeanwhile'
  constructor() {
    super('vault is locked')
  }
}

/** Waits for a piece of work, and goes on with its result only when no lock came meanwhile. */
export type Step = <T>(work: Promise<T>, discard?: (result: T) => void) => Promise<T>

/**
 * The steps of one flow. After a lock the next one fails with `LockedMeanwhile`, whatever it had to answer; `discard`
 * gets a result that nobody will use, such as a session that must be locked.
 */
export function stepsOf({ state }: App): Step {
  const { generation } = state.get()
  const isOvertaken = () => state.get().generation !== generation

  return async (work, discard) => {
    try {
      const result = await work
      if (!isOvertaken()) return result
      discard?.(result)
    } catch (error) {
      if (!isOvertaken()) throw error
    }
    throw new LockedMeanwhile()
  }
}

/** Runs what a screen started. A failure becomes the error line, unless a lock has overtaken it. */
export async function runFlow<T>(
  app: App,
  flow: (step: Step) => Promise<T>,
  sentence: (error: unknown) => string = sentenceOf,
): Promise<T | undefined> {
  update(app, { error: '' })
  try {
    return await flow(stepsOf(app))
  } catch (error) {
    if (!(error instanceof LockedMeanwhile)) update(app, { error: explain(error, sentence) })
    return undefined
  }
}

/** Words the failure of one part of a flow. */
export async function worded<T>(work: Promise<T>, sentence: (error: unknown) => string): Promise<T> {
  try {
    return await work
  } catch (error) {
    if (error instanceof LockedMeanwhile) throw error
    throw new Error(explain(error, sentence), { cause: error })
  }
}
