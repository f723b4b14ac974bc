/**
 * The two computations that make a password expensive to guess, each in a process of its own.
 *
 * One takes 0.15 seconds at each sign-in. The other takes up to 3 seconds, depending on the owner's key bundle. Window,
 * vault server and AI apps would have to wait for them. A thread wouldn't do: both are WebAssembly, and V8 now and then
 * crashes when several threads use the same module.
 */
import { fork } from 'node:child_process'
import { once } from 'node:events'
import { finishProof } from '@orvane-tavra/web-core/accounts'
import { derivePasswordKey } from '@orvane-tavra/web-core/vault'

export const passwordWork = { finishProof, derivePasswordKey }
export type PasswordWork = typeof passwordWork

/** For the account client. */
export const finishProofElsewhere = elsewhere('finishProof')
/** For `unlockVault`. */
export const derivePasswordKeyElsewhere = elsewhere('derivePasswordKey')

function elsewhere<Name extends keyof PasswordWork>(name: Name): PasswordWork[Name] {
  async function run(...question: [never, never, never]) {
    try {
      return await askProcess({ name, question })
    } catch (error) {
      if (error instanceof ProcessKilled) throw error
      // Where no process can be started, everybody waits, but the owner gets in.
      return passwordWork[name](...question)
    }
  }
  return run as PasswordWork[Name]
}

/** The system ends a process that needs too much memory. The main process mustn't try the same. */
class ProcessKilled extends Error {
  override message = 'the process was killed'
}

async function askProcess(asked: object): Promise<unknown> {
  const child = fork(new URL('./password-process.ts', import.meta.url), {
    // The desktop's own program runs a script only with this switch. The script needs nothing else of the environment.
    env: { ELECTRON_RUN_AS_NODE: '1' },
    execArgv: [],
    serialization: 'advanced',
    stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
  })
  // Whoever quits meanwhile needn't wait.
  child.unref()
  child.channel?.unref()
  child.send(asked)
  const failed = once(child, 'exit').then(([, signal]) => {
    throw signal ? new ProcessKilled() : new Error('the process has ended without an answer')
  })
  const [{ answer }] = await Promise.race([once(child, 'message'), failed])
  return answer
}
