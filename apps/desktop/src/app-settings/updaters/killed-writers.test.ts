/*
 * Kills writers of a settings file in the middle of their work, for both updaters, and checks that
 * one whole text is found each time. A child process writes numbered texts and prints the numbers,
 * which tell this process what the file may hold. After each kill, this process writes the next
 * text itself with the same updater.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, it, onTestFinished } from 'vitest'
import { aSettingsFile } from './test/a-settings-file.ts'
import { BOTH_UPDATERS, type UpdaterName } from './test/both-updaters.ts'
import { longText } from './test/long-text.ts'

const PROGRAM = join(import.meta.dirname, 'test/write-settings.ts')

it.each(Object.keys(BOTH_UPDATERS) as UpdaterName[])(
  'finds the old text or the new one, whole, when a writer is killed at any moment, and lets the next one write (%s)',
  async (name) => {
    // Each in a folder of its own, so that they run side by side.
    await Promise.all(Array.from({ length: 3 }, () => killWriters(name)))
  },
)

async function killWriters(name: UpdaterName) {
  const { file, text } = await aSettingsFile()
  let last = 0
  for (let kills = 0; kills < 8; kills++) {
    const options = [PROGRAM, name, file, `${last + 1}`]
    const writer = spawn(process.execPath, options, { stdio: ['ignore', 'pipe', 'inherit'] })
    onTestFinished(() => void writer.kill('SIGKILL'))
    const ended = once(writer, 'close')
    let printed = ''
    writer.stdout.setEncoding('utf8').on('data', (more) => {
      printed += more
    })
    // Waits for the first number, so that the kill can't come before the writer has got to work.
    await expect.poll(() => printed, { interval: 1 }).not.toBe('')
    await wait(Math.random() * 20)
    writer.kill('SIGKILL')
    // `close` comes only after the output has ended, so `printed` is complete.
    await ended

    // With 7 printed last, the file may hold text 7 or text 8, and nothing else.
    last = Number(printed.trim().split('\n').at(-1))
    // The next text may be there too, without its number having been printed.
    if (text() === longText(last + 1)) last++
    expect(text() === longText(last)).toBe(true)
    last++
    BOTH_UPDATERS[name](file, () => longText(last))
    expect(text() === longText(last)).toBe(true)
  }
}
