import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { setTimeout } from 'node:timers/promises'
import { onTestFinished } from 'vitest'

/** Starts a program that works as fast as it can. `answered` returns the lines that it has printed, one for each answer. */
export async function startStorm(program: string, ...values: string[]) {
  const storm = spawn(process.execPath, [program, ...values], { stdio: ['ignore', 'pipe', 'inherit'] })
  onTestFinished(() => void storm.kill('SIGKILL'))

  let output = ''
  storm.stdout.setEncoding('utf8').on('data', (text) => {
    output += text
  })
  const answered = () => output.split('\n').slice(0, -1)
  while (answered().length < 20) await once(storm.stdout, 'data')

  async function kill() {
    // Without a wait, it would always die right after an answer.
    await setTimeout(Math.random() * 30)
    storm.kill('SIGKILL')
    await once(storm, 'close')
  }
  return { answered, kill }
}
