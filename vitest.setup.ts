/**
 * Runs before each test file. Where test code awaits `once` of `node:events` and the event never comes, the test fails at
 * that line after a minute. The code under test keeps Node's own `once`.
 */
import { ChildProcess } from 'node:child_process'
import events from 'node:events'
import { syncBuiltinESMExports } from 'node:module'

const TEST_CODE = /\.test\.ts|\/test\//
const nodeOnce = events.once
/** Long enough for a program to start on a very busy machine. */
let patienceS = 60

function once(emitter: NodeJS.EventEmitter, event: string, options?: object) {
  const failure = new Error(`no "${event}" of a ${emitter.constructor.name} within ${patienceS} seconds`)
  Error.captureStackTrace(failure, once)
  const [, caller = ''] = failure.stack!.split('\n')
  // A program may run for as long as the test that has started it.
  if (options || emitter instanceof ChildProcess || !TEST_CODE.test(caller)) return nodeOnce(emitter, event, options)
  const signal = AbortSignal.timeout(patienceS * 1000)
  return nodeOnce(emitter, event, { signal }).catch((error) => {
    if (!signal.aborted) throw error
    // What is broken often breaks most tests of a file. The first has had its time, and the others needn't take as long.
    patienceS = 5
    throw failure
  })
}

events.once = once as typeof nodeOnce
syncBuiltinESMExports()
