import { spawn } from 'node:child_process'
import { once } from 'node:events'

/** Starts a program that serves the vault, and waits until it is ready or has ended. */
export async function startProgram(file: string, env: Record<string, string>) {
  const program = spawn(process.execPath, [file], {
    env: { ...process.env, NODE_ENV: '', ...env },
    stdio: ['ignore', 'pipe', 'pipe'],
  })
  let output = ''
  for (const stream of [program.stdout, program.stderr]) {
    stream.setEncoding('utf8').on('data', (text) => {
      output += text
    })
  }
  let isRunning = true
  const ended = once(program, 'close').then(() => {
    isRunning = false
  })
  while (!output.includes('Ctrl+C stops it') && isRunning) {
    await Promise.race([ended, once(program.stdout, 'data')])
  }

  async function stop() {
    program.kill('SIGTERM')
    await ended
  }
  return { program, output: () => output, stop }
}
