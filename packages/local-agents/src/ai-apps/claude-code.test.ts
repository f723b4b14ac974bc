import { execFileSync } from 'node:child_process'
import { expect, it } from 'vitest'
import { claudeArguments, claudeCodeEntry, claudeCommand } from './claude-code.ts'

it('gives the shell the same words as a direct start, whatever the path holds', () => {
  const entry = claudeCodeEntry('http://127.0.0.1:8113/mcp', "/home/ada's $HOME/`headers`")
  expect(JSON.stringify(entry)).toMatch(/^{"type":"http","url":".+","headersHelper":".+"}$/)
  const script = `claude() { printf '%s\\n' "$@"; }; ${claudeCommand('claude-orvane-tavra', entry)}`
  const words = execFileSync('/bin/sh', ['-c', script], { encoding: 'utf8' }).trimEnd().split('\n')
  expect(words).toEqual(claudeArguments('claude-orvane-tavra', entry))
})

it('writes the line for the Command Prompt on Windows', () => {
  const entry = claudeCodeEntry('http://127.0.0.1:8113/mcp', 'C:\\Users\\Ada\\headers.bat')
  expect(claudeCommand('mine', entry, 'win32')).toBe(
    String.raw`claude mcp add-json mine "{\"type\":\"http\",\"url\":\"http://127.0.0.1:8113/mcp\",\"headersHelper\":\"C:\\Users\\Ada\\headers.bat\"}" --scope user`,
  )
})
