/** Claude Code keeps its own settings: they are changed through its program. */
import { quoteShell } from '../launch-scripts/quoting.ts'

export interface ClaudeCodeEntry {
  type: 'http'
  url: string
  /** The command that prints the agent's token, for a shell. */
  headersHelper: string
}

export function claudeCodeEntry(url: string, headersHelper: string): ClaudeCodeEntry {
  return { type: 'http', url, headersHelper }
}

/** Returns the arguments with which the program `claude` saves a server for all of the person's projects. */
export function claudeArguments(id: string, entry: ClaudeCodeEntry): string[] {
  return ['mcp', 'add-json', id, JSON.stringify(entry), '--scope', 'user']
}

/** Returns the same as a line that people paste into their shell, on Windows into the Command Prompt. */
export function claudeCommand(id: string, entry: ClaudeCodeEntry, platform = process.platform): string {
  const json = JSON.stringify(entry)
  const word = platform === 'win32' ? `"${json.replaceAll('"', '\\"')}"` : quoteShell(json)
  return `claude mcp add-json ${id} ${word} --scope user`
}
