/*
 * Launches signed connectors through `launchVerifiedConnector` and the command around it,
 * `runTrustedConnect`. The system's temporary folder is swapped for an empty one, so a listing
 * afterwards shows whether a working folder was left behind. Some tests pass a `run` of their own
 * to look inside or to force a failure; others start real processes, because exit statuses and
 * signals can't be tried otherwise.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { readdir, readFile, stat } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { expect, it, onTestFinished, vi } from 'vitest'
import { aFolder } from '../../../../../packages/local-agents/test/a-folder.ts'
import { aSignedRelease } from '../test/a-release.ts'
import {
  type LaunchOptions,
  launchVerifiedConnector,
  runInThisTerminal,
  runTrustedConnect,
} from './launch-connector.ts'

/** An empty folder in the place of the system's temporary one. */
async function aTemporaryFolder() {
  const folder = await aFolder()
  // `tmpdir()` reads the variable each time it is called, so setting it after the imports is early
  // enough.
  vi.stubEnv('TMPDIR', folder)
  onTestFinished(() => void vi.unstubAllEnvs())
  return folder
}

it('a verified connector runs as a private copy, which is gone afterwards', async () => {
  // The program exits with 2 only if it is given `codex`. A status of 2 therefore shows that the
  // agent's name arrives and that a status other than zero is returned, not thrown.
  const { entryPath, trusted } = await aSignedRelease('process.exit(process.argv[2] === "codex" ? 2 : 1)')
  const temporary = await aTemporaryFolder()
  const files: [string, string, number][] = []
  const launched = await launchVerifiedConnector({
    entryPath,
    agent: 'codex',
    trusted,
    run: async (program, args, stopped) => {
      // The files have to be read in here, while the launch is waiting: once `run` settles, their
      // folder is removed.
      const folder = dirname(args[0]!)
      expect(dirname(folder)).toBe(temporary)
      for (const name of await readdir(folder)) {
        const path = join(folder, name)
        files.push([name, await readFile(path, 'utf8'), (await stat(path)).mode & 0o777])
      }
      return runInThisTerminal(program, args, stopped)
    },
  })

  expect(launched).toEqual({ status: 2, release: '1.2.3' })
  expect(files).toEqual([
    ['tavra-connect.mjs', await readFile(entryPath, 'utf8'), 0o400],
    ['tavra-connect.mjs.sha256', expect.stringMatching(/^[0-9a-f]{64} {2}tavra-connect\.mjs\n$/), 0o400],
  ])
  expect(await readdir(temporary)).toEqual([])
})

// Node reports a null status for a program that a signal ended. An error from `run` itself comes
// through unchanged, after the folder is removed.
it.each([
  ['was ended by a signal', async () => null, 'signed connector did not complete'],
  ['gave a negative status', async () => -1, 'signed connector did not complete'],
  ['could not be started', () => Promise.reject(new Error('no such program')), 'no such program'],
])('the working folder is removed when the connector %s', async (_case, run, failure) => {
  const { entryPath, trusted } = await aSignedRelease('a connector')
  const temporary = await aTemporaryFolder()
  await expect(launchVerifiedConnector({ entryPath, agent: 'codex', trusted, run })).rejects.toThrow(failure)
  expect(await readdir(temporary)).toEqual([])
})

it('a launcher that is stopped ends the connector and removes its folder', async () => {
  // Printing its process id tells the test whom to look for, and the timer keeps the connector
  // alive until it is stopped.
  const { entryPath, trusted } = await aSignedRelease('console.log(process.pid); setInterval(() => {}, 1000)')
  const temporary = await aTemporaryFolder()
  // The launcher gets a process of its own, so that the signal doesn't hit the test runner. Its
  // launch rejects once the connector is stopped, which the empty `catch` swallows.
  const program = `
    import { launchVerifiedConnector, runInThisTerminal as run } from '${import.meta.dirname}/launch-connector.ts'
    launchVerifiedConnector({ ...${JSON.stringify({ entryPath, trusted, agent: 'codex' })}, run }).catch(() => {})
  `
  const launcher = spawn(process.execPath, ['--input-type=module', '-e', program], {
    stdio: ['ignore', 'pipe', 'inherit'],
    env: { ...process.env, TMPDIR: temporary },
  })
  // The connector inherits the launcher's output, so its id arrives through this pipe. By then the
  // launcher is already listening for signals, and `SIGTERM` can't come too early.
  const [connectorId] = await once(launcher.stdout, 'data')
  launcher.kill('SIGTERM')
  await once(launcher, 'close')

  // Signal 0 only asks whether the process exists; `ESRCH` means that it doesn't.
  expect(() => process.kill(Number(connectorId), 0)).toThrow('ESRCH')
  expect(await readdir(temporary)).toEqual([])
})

it.each([
  ['agent', { agent: 'cursor' }, 'Supported agent is required'],
  ['process runner', { run: undefined }, 'trusted process launcher is required'],
])('a launch needs a known %s', async (_case, wrong, refusal) => {
  // Both options are checked before the release is read, so `entryPath` needn't lead to a file.
  const options = { entryPath: 'tavra-connect.mjs', agent: 'codex', run: async () => 0, ...wrong } as LaunchOptions
  await expect(launchVerifiedConnector(options)).rejects.toThrow(refusal)
})

it('the launcher trusts no publisher yet, and never says why it refuses', async () => {
  const { entryPath } = await aSignedRelease('process.exit(0)')
  const temporary = await aTemporaryFolder()
  const printed = vi.spyOn(process.stderr, 'write').mockReturnValue(true)
  onTestFinished(() => printed.mockRestore())

  // Only the first request is well formed, and it fails on its publisher. The others have a wrong
  // number of arguments or an unknown agent, yet all four must print the same line.
  for (const args of [[entryPath, 'codex'], [entryPath], [entryPath, 'codex', 'more'], [entryPath, 'cursor']]) {
    printed.mockClear()
    expect(await runTrustedConnect(args)).toBe(1)
    expect(printed.mock.calls).toEqual([
      ['Orvane Tavra refused an unverified connector or invalid installation request.\n'],
    ])
  }
  expect(await readdir(temporary)).toEqual([])
})
