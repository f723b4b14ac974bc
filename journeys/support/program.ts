import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'

interface ProgramOptions {
  args?: string[]
  /** What the program says once it is ready. */
  greeting?: string
}

/** Starts a program, by default one that serves the vault, and waits until it is ready or has ended. */
export async function startProgram(
  file: string,
  env: Record<string, string>,
  { args = [], greeting = 'Ctrl+C stops it' }: ProgramOptions = {},
) {
  let output = ''
  let program: ChildProcess
  let ended: Promise<void>

  async function start() {
    program = spawn(process.execPath, [file, ...args], {
      env: { ...process.env, NODE_ENV: '', ...env },
      stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
    })
    const before = output.length
    for (const stream of [program.stdout!, program.stderr!]) {
      stream.setEncoding('utf8').on('data', (text) => {
        output += text
      })
    }
    let isRunning = true
    ended = once(program, 'close').then(() => {
      isRunning = false
    })
    while (!output.includes(greeting, before) && isRunning) {
      await Promise.race([ended, once(program.stdout!, 'data')])
    }
  }

  async function end(signal: NodeJS.Signals) {
    program.kill(signal)
    await ended
  }

  await start()
  return {
    get program() {
      return program
    },
    output: () => output,
    stop: () => end('SIGTERM'),
    /** Ends it at once, in the middle of whatever it does. */
    kill: () => end('SIGKILL'),
    /** Starts it again as it was. */
    restart: start,
  }
}
