/*
 * Runs the keygen command inside the test process and checks its exit status, what it prints and
 * which files it leaves. Each test works in a new temporary folder, which is removed afterwards.
 * `runWith` puts mocks in the place of the two streams' write methods while `runCommand` runs, so
 * that the printed text can be compared exactly; `run` is the same without a fault. The cases go
 * from wrong arguments, over a path that is taken already, to an output that fails once the key
 * file exists.
 */
import { existsSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { runCommand } from './command.ts'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'machine-'))
})
afterEach(() => rmSync(folder, { recursive: true }))

const run = (...args: string[]) => runWith(undefined, args)

/** Runs the command and keeps what it prints. With `fault`, its output can't be written. */
async function runWith(fault: Error | undefined, args: string[]) {
  const [output, errors] = [process.stdout, process.stderr].map((stream) =>
    vi.spyOn(stream, 'write').mockImplementation(((_text: string, written?: (fault?: Error) => void) => {
      // A successful keygen waits for this callback before it returns, so a mock without it would
      // hang. The texts for usage, help and failure are written without one, hence the `?.`.
      written?.(fault)
      return true
    }) as typeof stream.write),
  )
  const status = await runCommand(args)
  const ran = {
    status,
    output: output!.mock.calls.map(([text]) => text).join(''),
    errors: errors!.mock.calls.map(([text]) => text).join(''),
  }
  vi.restoreAllMocks()
  return ran
}

const USAGE = 'usage: tavra-machine keygen --label <label> --out <path>\n'

it.each<[string, (path: string) => string[]]>([
  ['no arguments', () => []],
  ['four arguments', () => ['keygen', '--label', 'ci', '--out']],
  ['six arguments', (path) => ['keygen', '--label', 'ci', '--out', path, '--force']],
  ['another order', (path) => ['keygen', '--out', path, '--label', 'ci']],
  ['a label of 81 characters', (path) => ['keygen', '--label', 'a'.repeat(81), '--out', path]],
  ['a label with an underscore', (path) => ['keygen', '--label', 'build_server', '--out', path]],
  ['an empty path', () => ['keygen', '--label', 'ci', '--out', '']],
  ['a question for help in between', (path) => ['keygen', '--label', 'ci', '--out', path, '--help']],
])('shows how it is used after %s', async (_what, args) => {
  const path = join(folder, 'key.json')
  expect(await run(...args(path))).toEqual({ status: 2, output: '', errors: USAGE })
  expect(existsSync(path)).toBe(false)
})

it('helps when it is asked for nothing else', async () => {
  expect(await run('--help')).toEqual({ status: 0, output: expect.stringContaining(USAGE), errors: '' })
})

it('replaces no file, and follows no link', async () => {
  const [file, link, target] = ['key.json', 'link.json', 'target.json'].map((name) => join(folder, name))
  writeFileSync(file!, 'an older key')
  // The link points at a file that doesn't exist. An open that followed it would create
  // target.json, which the last expectation rules out.
  symlinkSync(target!, link!)
  for (const path of [file!, link!]) {
    const failure = { status: 1, output: '', errors: 'tavra-machine keygen failed\n' }
    expect(await run('keygen', '--label', 'ci', '--out', path)).toEqual(failure)
  }
  expect([readFileSync(file!, 'utf8'), existsSync(target!)]).toEqual(['an older key', false])
})

it('leaves no key file when the public key could not be printed', async () => {
  const path = join(folder, 'key.json')
  // The key file is written and closed before anything is printed. Its absence therefore shows
  // that it was removed again, not that it was never made.
  const { status, errors } = await runWith(new Error('no space left'), ['keygen', '--label', 'ci', '--out', path])
  expect([status, errors, existsSync(path)]).toEqual([1, 'tavra-machine keygen failed\n', false])
})
