/**
 * The program in which the app runs. Its npm package holds only types, and fetches the program when it is first asked where
 * that lies.
 */
import { execFile, spawn } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { hasDisplay } from './display.ts'

const APP = join(import.meta.dirname, '..')
const INSTEAD = '`npm run desktop -- --chromium` starts the app in an installed Chromium instead.'

/** Returns the path of the program. Fails with a sentence for the person. */
export async function findElectron(env: NodeJS.ProcessEnv): Promise<string> {
  if (!hasDisplay(env)) {
    throw new Error('Electron needs a display, and there is none. So does `npm run desktop -- --chromium`.')
  }
  // The program is large, and a network that swallows everything is noticed only after minutes.
  const patience = setInterval(() => console.log('Electron is being fetched, which happens only once…'), 5000)
  try {
    const { stdout } = await promisify(execFile)(process.execPath, ['-p', 'require("electron")'], { cwd: APP, env })
    return stdout.trim().split('\n').at(-1)!
  } catch {
    throw new Error(`Electron could not be fetched: ${INSTEAD}`)
  } finally {
    clearInterval(patience)
  }
}

/** Runs the app until it quits. Fails with a sentence for the person. */
export async function runInElectron(program: string, args: readonly string[], env: NodeJS.ProcessEnv): Promise<void> {
  let isStopped = false
  // Listened to before there is anything to stop. Otherwise a signal that comes with the start would leave the app behind.
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
    process.on(signal, () => {
      isStopped = true
      app.kill(signal)
    })
  }
  // In a group of its own: of two signals, Electron takes the second for an order to end at once, and Ctrl+C sends one to
  // everything in the terminal's group.
  const app = spawn(program, [APP, ...args], { env, stdio: 'inherit', detached: process.platform !== 'win32' })
  const [status] = await once(app, 'exit').catch(() => [null])
  if (status !== 0 && !isStopped) throw new Error(`Electron has failed: ${INSTEAD}`)
}
