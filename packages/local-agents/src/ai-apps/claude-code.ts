/** Claude Code keeps its own settings: they are changed through its program. */
import { quoteShell } from '../launch-scripts/quoting.ts'

export interface ClaudeCodeEntry {
  type: 'http'
  url: string
  /** The command that prints the agent's token, for a shell. */
  headersHelper: string
}

/** A server that Claude Code starts. */
interface ClaudeCodeProgram {
  command: string
  args: readonly string[]
}

export function claudeCodeEntry(url: string, headersHelper: string): ClaudeCodeEntry {
  return { type: 'http', url, headersHelper }
}

/** Returns the arguments with which the program `claude` saves a server for all of the person's projects. */
export function claudeArguments(id: string, entry: ClaudeCodeEntry | ClaudeCodeProgram): string[] {
  return ['mcp', 'add-json', id, JSON.stringify(entry), '--scope', 'user']
}

/** Returns those with which it forgets a server. It has to, before it saves another under the same name. */
export function claudeRemovalArguments(id: string): string[] {
  return ['mcp', 'remove', id, '--scope', 'user']
}

/** Returns both as lines that people paste into their shell, on Windows into the Command Prompt. */
export function claudeCommands(id: string, entry: ClaudeCodeEntry, platform = process.platform): string {
  const json = JSON.stringify(entry)
  const word = platform === 'win32' ? quoteForProgram(json) : quoteShell(json)
  return `claude ${claudeRemovalArguments(id).join(' ')}\nclaude mcp add-json ${id} ${word} --scope user`
}

/** Programs on Windows take a quote behind a backslash for a part of the word, and two backslashes before it for one. */
function quoteForProgram(text: string): string {
  return `"${text.replace(/(\\*)"/g, '$1$1\\"')}"`
}
