import { spawn } from 'node:child_process'
import { randomInt } from 'node:crypto'
import { once } from 'node:events'
import { createServer } from 'node:http'

/**
 * Returns a port that nobody uses at this moment. It is below those that systems give to outgoing connections: one of them
 * could take it before the program that it is for.
 */
export async function freePort(): Promise<number> {
  const port = randomInt(20_000, 32_000)
  const probe = createServer().listen(port, '127.0.0.1')
  try {
    await once(probe, 'listening')
  } catch {
    return freePort()
  }
  await once(probe.close(), 'close')
  return port
}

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
