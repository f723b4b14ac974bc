/*
 * Tests how the app's program is looked for and run, with small shell scripts in Electron's place.
 * A failure must reach people as one sentence, while an end that the person asked for with a
 * signal counts as none.
 */
import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { expect, it } from 'vitest'
import { aFolder } from '../../../packages/local-agents/test/a-folder.ts'
import { findElectron, runInElectron } from './electron.ts'

const INSTEAD = '`npm run desktop -- --chromium` starts the app in an installed Chromium instead.'

it.each([
  [
    'there is no display',
    { DISPLAY: '', WAYLAND_DISPLAY: '' },
    'Electron needs a display, and there is none. So does `npm run desktop -- --chromium`.',
  ],
  [
    'it can not be fetched',
    // Nothing listens on this port.
    { DISPLAY: ':0', ELECTRON_MIRROR: 'http://127.0.0.1:1/' },
    `Electron could not be fetched: ${INSTEAD}`,
  ],
])('when %s, people read it in a sentence', async (_case, env, sentence) => {
  // With a cache folder of its own, the test can't be served by an earlier download.
  const config = { electron_config_cache: await aFolder() }
  // The case is spread last, so its empty DISPLAY wins over the real one. An Error given to
  // `toThrow` is compared by its whole message.
  await expect(findElectron({ ...process.env, ...config, ...env })).rejects.toThrow(new Error(sentence))
})

/** Stands in for Electron: a script that runs under its name. */
async function aProgram(script: string) {
  const path = join(await aFolder(), 'electron')
  // Another process writes it. If this one did, a child that it starts at that moment could keep the file busy.
  execFileSync('sh', ['-c', 'cat > "$0" && chmod 700 "$0"', path], { input: `#!/bin/sh\n${script}\n` })
  return path
}

// The three reach the same sentence by different ways: the status is 127, or null after a signal,
// or the start itself fails and `catch` puts null in its place.
it.each([
  ['ends with an error', () => aProgram('exit 127')],
  ['crashes', () => aProgram('kill -TRAP $$')],
  ['is no program', aFolder],
])('when Electron %s, people read it too', async (_case, program) => {
  await expect(runInElectron(await program(), [], {})).rejects.toThrow(new Error(`Electron has failed: ${INSTEAD}`))
})

it('Electron gets the arguments, and one signal when the person presses Ctrl+C', async () => {
  // `$1` is the app's folder, so the arguments begin at `$2`. The last sleep leaves time for a
  // second signal, which would print "stopped" twice. The final status 1 must not count as a
  // failure after a stop.
  const program = await aProgram(`
    trap 'signals="$signals stopped"' INT
    echo "$2 $3"
    until [ "$signals" ]; do sleep 0.05; done
    sleep 0.2
    echo "$signals"
    exit 1`)
  const script = `
    import { runInElectron } from ${JSON.stringify(join(import.meta.dirname, 'electron.ts'))}
    await runInElectron(${JSON.stringify(program)}, ['orvanetavra://open/item/abc', '--option'], process.env)`
  // The leader of a group, as a program in a terminal is.
  const starter = spawn(process.execPath, ['--input-type=module', '-e', script], { detached: true })
  const printed = text(starter.stdout)
  const errors = text(starter.stderr)
  // The script prints only after it has set its trap, so the signal can't come too early.
  await once(starter.stdout, 'data')
  // A negative number addresses the whole group, as Ctrl+C does.
  process.kill(-starter.pid!, 'SIGINT')
  await once(starter, 'exit')
  expect(await printed).toBe('orvanetavra://open/item/abc --option\n stopped\n')
  expect(await errors).toBe('')
  expect(starter.exitCode).toBe(0)
})
