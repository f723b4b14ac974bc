import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { resolve } from 'node:path'
import { onTestFinished } from 'vitest'

/** Starts a program of this folder, or of any other by its whole path. `lines` grows by each line that it prints. */
export function aProcess(program: string, ...options: string[]) {
  const child = spawn(process.execPath, [resolve(import.meta.dirname, program), ...options], {
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  onTestFinished(() => void child.kill('SIGKILL'))
  let text = ''
  child.stdout.setEncoding('utf8').on('data', (more) => {
    text += more
  })
  const ended = once(child, 'close')
  return {
    child,
    /** All lines that were printed whole. */
    lines: () => text.split('\n').slice(0, -1),
    ended,
    /** Ends it as a crash would, and waits until it is gone. */
    async kill() {
      child.kill('SIGKILL')
      await ended
    },
  }
}
