import type { IncomingMessage } from 'node:http'
import type { Steps } from '../lib/steps.ts'
import { assertStillCalls, countedAs } from './callers.ts'
import { watchWork } from './long-work.ts'
import { keepTurn } from './turns.ts'
import { takeMemory } from './working-memory.ts'

/**
 * Does long work for a request, and returns its result. This is the one place that pays for it: others have their turn
 * between the steps, the memory counts until the answer is made, and a step that holds everybody up counts for its caller.
 *
 * The caller may lose their access while others have their turn. Then the work ends at once, and changes nothing any more.
 */
export async function inTurns<Result>(request: IncomingMessage, steps: Steps<Result>): Promise<Result> {
  const { group } = countedAs(request)
  try {
    watchWork(group)
    for (;;) {
      const step = steps.next()
      if (step.done) return step.value
      if (step.value !== undefined) await takeMemory(request, step.value)
      const turn = keepTurn(request)
      if (!turn && step.value === undefined) continue
      await turn
      assertStillCalls(request)
      watchWork(group)
    }
  } finally {
    // What the work has begun is cleared away.
    steps.return(undefined as Result)
  }
}
