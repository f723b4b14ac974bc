/*
 * Starts the generated shell scripts for real, and compares batch files as text. Most scripts also
 * go through `launchedFiles`, which has to give back the runtime and program that `launchScript`
 * was given, so the two must change together.
 */
import { execFile } from 'node:child_process'
import { chmod, mkdir, readFile, symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { expect, it } from 'vitest'
import { aFolder } from '../../test/a-folder.ts'
import { launchedFiles, launchScript } from './launch-script.ts'

const PRINT_ARGUMENTS = 'console.log(JSON.stringify(process.argv.slice(2)))'

it.each([
  ['spaces', 'My  Files '],
  ['quotes', `it's "mine"`],
  ['a variable', '$HOME $$'],
  ['a command', '$(touch run) `touch run`'],
  ['a line break', 'two\nlines'],
  ['a percent sign and a backslash', '%PATH% \\n'],
  ['other letters', 'Jürgen 日本'],
])('a script runs the program whose path holds %s', async (_what, name) => {
  const folder = join(await aFolder(), name)
  await mkdir(folder)
  // A link to Node in the same folder puts the odd characters into the runtime's path too.
  await symlink(process.execPath, join(folder, 'node'))
  await writeFile(join(folder, 'program.cjs'), PRINT_ARGUMENTS)
  const script = join(folder, 'start')
  const args = [`--fixed=${name}`]
  const paths = { runtime: join(folder, 'node'), program: join(folder, 'program.cjs') }
  await writeFile(script, launchScript({ platform: 'linux', ...paths, args }))
  // `Object.values` keeps the order of `paths`, so the runtime has to stand first there.
  expect(launchedFiles(await readFile(script, 'utf8'))).toEqual(Object.values(paths))
  await chmod(script, 0o755)

  // The script must pass on `"$@"` in quotes: without them the empty argument would vanish and "*"
  // could become file names.
  const { stdout } = await promisify(execFile)(script, [name, '', '*'])

  expect(JSON.parse(stdout)).toEqual([`--fixed=${name}`, name, '', '*'])
})

it.each([
  [
    'a plain path',
    'C:\\Users\\Ann Lee\\host.ts',
    '@echo off\r\n"C:\\node.exe" "C:\\Users\\Ann Lee\\host.ts" "--a=b" %*\r\n',
  ],
  ['a percent sign', 'C:\\100%PATH%\\host.ts', '@echo off\r\n"C:\\node.exe" "C:\\100%%PATH%%\\host.ts" "--a=b" %*\r\n'],
  [
    'letters that depend on the code page',
    'C:\\Users\\Jürgen\\host.ts',
    '@"%SystemRoot%\\System32\\chcp.com" 65001 >nul\r\n@echo off\r\n"C:\\node.exe" "C:\\Users\\Jürgen\\host.ts" "--a=b" %*\r\n',
  ],
])('a batch file for %s', (_what, program, text) => {
  expect(launchScript({ platform: 'win32', runtime: 'C:\\node.exe', program, args: ['--a=b'] })).toBe(text)
  expect(launchedFiles(text)).toEqual(['C:\\node.exe', program])
})

it('a script turns an app into the runtime of its program', async () => {
  const folder = await aFolder()
  const program = join(folder, 'program.cjs')
  await writeFile(program, 'console.log(process.env.RUN_AS_SCRIPT)')
  const launched = { runtime: process.execPath, runAsScriptSwitch: 'RUN_AS_SCRIPT', program }
  const script = join(folder, 'start')
  await writeFile(script, launchScript({ platform: 'linux', ...launched }), { mode: 0o700 })
  expect((await promisify(execFile)(script)).stdout).toBe('1\n')
  expect(launchedFiles(await readFile(script, 'utf8'))).toEqual([process.execPath, program])

  const batch = launchScript({ platform: 'win32', ...launched })
  // The variable has to be set before the command runs. `launchedFiles` passes over that line,
  // since it looks for one that begins with a quote.
  expect(batch).toMatch(/^@echo off\r\nset "RUN_AS_SCRIPT=1"\r\n"/)
  expect(launchedFiles(batch)).toEqual([process.execPath, program])
})

// The first path would end its word at the quote, the second its line, and the rest would run as a
// command.
it.each(['C:\\a" & calc & "', 'C:\\a\r\ncalc'])(
  'a batch file refuses a path that would end its word: %j',
  (program) => {
    expect(() => launchScript({ platform: 'win32', runtime: 'C:\\node.exe', program })).toThrow('a batch file can hold')
  },
)
