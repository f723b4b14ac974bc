/*
 * Starts the real `main.ts` in a Node process of its own, with a fake in place of Electron, to see
 * that an uncaught error doesn't end the app.
 */
import { execFile } from 'node:child_process'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { expect, it } from 'vitest'

/** Stands in for Electron in a second start of the app, where something fails after a moment. */
const ELECTRON = `
  const app = { setName() {}, on() {}, requestSingleInstanceLock: () => false, quit() {} }
  export default { app, protocol: { registerSchemesAsPrivileged() {} } }
  setTimeout(() => { throw new Error('an odd answer') }, 50)
  setTimeout(() => console.log('goes on'), 100)`

/**
 * The fake is encoded here and once more with the hooks around it, so decoding the outer URL
 * leaves the inner one intact.
 */
const HOOKS = `
  import { registerHooks } from 'node:module'
  const url = 'data:text/javascript,' + ${JSON.stringify(encodeURIComponent(ELECTRON))}
  registerHooks({ resolve: (name, context, next) =>
    name === 'electron' ? { url, shortCircuit: true } : next(name, context) })`

it('goes on after a failure that nobody has caught', async () => {
  const hooks = `data:text/javascript,${encodeURIComponent(HOOKS)}`
  const run = promisify(execFile)(process.execPath, ['--import', hooks, join(import.meta.dirname, 'main.ts')])
  // Without the handler in `main.ts`, Node would exit with an error at 50 ms: the promise would
  // reject, and the line due at 100 ms would be missing.
  await expect(run).resolves.toEqual({ stdout: 'goes on\n', stderr: expect.stringContaining('an odd answer') })
})
