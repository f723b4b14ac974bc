/** Puts Agent Shield into the settings of an AI app, as the MCP server that the app starts. */
import type { LocalAgentKey } from '@orvane-tavra/local-agents/agent-ids'
import {
  claudeArguments,
  claudeRemovalArguments,
  SERVER_NAME,
  UnsafeCodexConfigError,
  writeCodexConfig,
  writeDesktopConfig,
} from '@orvane-tavra/local-agents/ai-apps'

export interface ServerEntry {
  command: string
  args: string[]
}

/** Runs a program and returns its output. */
export type RunProgram = (program: string, args: readonly string[]) => Promise<string>

interface AppSettings {
  execFile: RunProgram
  /** The settings files of the two apps that have one. */
  codexPath: string
  desktopPath: string
}

type WriteEntry = (entry: ServerEntry, settings: AppSettings) => Promise<string | null>

/** Each returns what the person has to run or paste instead, or null when it is done. */
export const WRITE_ENTRY: Readonly<Record<LocalAgentKey, WriteEntry>> = {
  async 'claude-code'(entry, { execFile }) {
    try {
      // Fails where there is no earlier entry.
      await execFile('claude', claudeRemovalArguments(SERVER_NAME)).catch((error) => {
        if (isMissing(error)) throw error
      })
      await execFile('claude', claudeArguments(SERVER_NAME, entry))
      return null
    } catch (error) {
      if (isMissing(error)) return claudeLines(entry)
      throw notSaved()
    }
  },

  async codex(entry, { codexPath }) {
    try {
      await writeCodexConfig({ id: SERVER_NAME, ...entry }, codexPath)
      return null
    } catch (error) {
      if (error instanceof UnsafeCodexConfigError) return error.block
      throw new Error("Tavra couldn't update your Codex config.")
    }
  },

  async 'claude-desktop'(entry, { desktopPath }) {
    try {
      await writeDesktopConfig(entry, desktopPath)
      return null
    } catch {
      throw new Error("Tavra couldn't update your Claude Desktop config.")
    }
  },
}

const notSaved = () => new Error("Claude Code couldn't save the connection. Try again.")

/**
 * Two lines that mean the same in every shell of Windows. The quotes around the dashes are for PowerShell, which can swallow
 * them otherwise.
 */
function claudeLines({ command, args }: ServerEntry): string {
  // Within double quotes, one shell or another takes these for something else.
  if (/[$%`!"“”„]/.test(command)) throw notSaved()
  const remove = `claude ${claudeRemovalArguments(SERVER_NAME).join(' ')}`
  return `${remove}\nclaude mcp add ${SERVER_NAME} --scope user "--" "${command}" ${args.join(' ')}`
}

/** Also where a shell would find the program, as a script that only a shell can start. */
function isMissing(error: unknown): boolean {
  return (error as NodeJS.ErrnoException | null)?.code === 'ENOENT'
}
