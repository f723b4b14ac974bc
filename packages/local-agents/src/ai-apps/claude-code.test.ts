/*
 * Holds the pasted command lines to the argument lists: in a real shell the words must come out
 * equal, and for the Command Prompt the exact text is compared.
 */
import { execFileSync } from 'node:child_process'
import { expect, it } from 'vitest'
import { claudeArguments, claudeCodeEntry, claudeCommands, claudeRemovalArguments } from './claude-code.ts'

it('gives the shell the same words as a direct start, whatever the path holds', () => {
  const entry = claudeCodeEntry('http://127.0.0.1:8113/mcp', "/home/ada's $HOME/`headers`")
  expect(JSON.stringify(entry)).toMatch(/^{"type":"http","url":".+","headersHelper":".+"}$/)
  // A shell function takes the place of the program and prints each argument on its own line,
  // removal first.
  const script = `claude() { printf '%s\\n' "$@"; }; ${claudeCommands('claude-orvane-tavra', entry)}`
  const words = execFileSync('/bin/sh', ['-c', script], { encoding: 'utf8' }).trimEnd().split('\n')
  const id = 'claude-orvane-tavra'
  expect(words).toEqual([...claudeRemovalArguments(id), ...claudeArguments(id, entry)])
})

it('writes the lines for the Command Prompt on Windows', () => {
  const entry = claudeCodeEntry('http://127.0.0.1:8113/mcp', '"C:\\Users\\Ada L\\headers.bat"')
  // Backslashes before a quote are doubled and one more is added, so \" turns into \\\". Those
  // inside the path stay as JSON wrote them.
  expect(claudeCommands('mine', entry, 'win32')).toBe(
    String.raw`claude mcp remove mine --scope user
claude mcp add-json mine "{\"type\":\"http\",\"url\":\"http://127.0.0.1:8113/mcp\",\"headersHelper\":\"\\\"C:\\Users\\Ada L\\headers.bat\\\"\"}" --scope user`,
  )
})
