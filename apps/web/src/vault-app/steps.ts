/** How flows wait: whatever takes time is a `Step`, so that a lock wins over everything under way. */
import { sentenceOf } from '../lib/sentence-of.ts'
import { type App, update } from './app.ts'
import { explain } from './connection.ts'

/** Thrown in a flow that a lock has overtaken. The flow must not store or show anything more. */
export class LockedMeanwhile extends Error {
  override name = 'LockedMeanwhile'
  constructor() {
    super('vault is locked')
  }
}

/** Waits for a piece of work and returns its result, unless a lock came meanwhile. */
export type Step = <T>(work: Promise<T>, discard?: (result: T) => void) => Promise<T>

/**
 * Returns the function by which one flow waits. After a lock it throws `LockedMeanwhile`, whether the work succeeded or
 * not. `discard` gets a result that nobody will use, such as a session that must be locked.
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

/** Runs a flow that a screen started. Shows a failure on the error line, unless a lock came meanwhile. */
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

/** Waits for one part of a flow. If it fails, throws an error whose message is a sentence for the person. */
export async function explainFailure<T>(work: Promise<T>, sentence: (error: unknown) => string): Promise<T> {
  try {
    return await work
  } catch (error) {
    if (error instanceof LockedMeanwhile) throw error
    throw new Error(explain(error, sentence), { cause: error })
  }
}
