/*
 * Runs a throwaway script that kills itself, and checks that startProgram returns instead of
 * hanging and that the signal can be read afterwards.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { startProgram } from './program.ts'

it.each([
  ['while it starts', ''],
  ['once it is ready', "console.log('Ctrl+C stops it.');"],
])('sees that a program was killed by a signal %s', async (_about, before) => {
  const folder = mkdtempSync(join(tmpdir(), 'journey-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const file = join(folder, 'killed.ts')
  writeFileSync(file, `${before} process.kill(process.pid, 'SIGKILL')`)

  const { program, stop } = await startProgram(file, {})
  // With the greeting, startProgram can return before the process is gone, so the signal is polled
  // for.
  await expect.poll(() => program.signalCode).toBe('SIGKILL')
  await stop()
})
