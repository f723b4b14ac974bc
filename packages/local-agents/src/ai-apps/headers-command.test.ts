/*
 * Runs the command from `headersCommand` in a real shell for POSIX paths, and compares only the
 * text for Windows. The helper prints each argument on its own line, so the exact output shows
 * that one argument arrived.
 */
import { execFileSync } from 'node:child_process'
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { aFolder } from '../../test/a-folder.ts'
import { headersCommand } from './headers-command.ts'

const URL = 'http://127.0.0.1:8113/mcp'

it.each(['headers', 'ada lovelace', "ada's $HOME & `more`"])('a shell starts the helper "%s"', async (name) => {
  const helper = join(await aFolder(), name)
  await writeFile(helper, '#!/bin/sh\nprintf "%s\\n" "$@"', { mode: 0o700 })
  const printed = execFileSync('/bin/sh', ['-c', headersCommand(helper, URL)], { encoding: 'utf8' })
  expect(printed).toBe(`--url=${URL}\n`)
})

// A space or "&" brings quotes; "ü" counts as a letter and needs none.
it.each([
  ['C:\\Users\\Jürgen\\headers.bat', 'C:\\Users\\Jürgen\\headers.bat'],
  ['C:\\Users\\Ada L\\headers.bat', '"C:\\Users\\Ada L\\headers.bat"'],
  ['C:\\Users\\A&B\\headers.bat', '"C:\\Users\\A&B\\headers.bat"'],
])('on Windows, %s becomes one word', (helper, word) => {
  expect(headersCommand(helper, URL, 'win32')).toBe(`${word} --url=${URL}`)
})
