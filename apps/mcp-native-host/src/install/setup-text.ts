/** What the installer prints: what it has set up, and what people then tell their AI apps. */
import { claudeCodeEntry, claudeCommands, codexConfigBlock, headersCommand } from '@orvane-tavra/local-agents/ai-apps'
import { customWrapperPath } from './wrappers.ts'

/**
 * Filled by `installNativeHost` once everything is written. `bearerFiles` is made from
 * `clientIds`, so both have the same order.
 */
interface Installation {
  browsers: readonly string[]
  extensionIds: readonly string[]
  /** The address of the tools. */
  url: string
  /** Whether AI apps that are set up still ask at another one. */
  isMoved: boolean
  clientIds: readonly string[]
  configPath: string
  bearerFiles: readonly string[]
  manifests: readonly string[]
  /**
   * Null leaves out the whole Codex block, and `claudeHeadersPath` does the same for Claude Code.
   */
  codexHeadersPath: string | null
  claudeHeadersPath: string | null
  /** The custom agent that was added in this run. */
  addedAgent: string | null
  home: string
  claudeDesktopLines: readonly string[]
}

/**
 * Only builds the text; the caller decides whether to print it. Blocks for agents that aren't
 * configured are skipped, and an empty string in the list becomes a blank line.
 */
export function setupText({
  url,
  isMoved,
  codexHeadersPath,
  claudeHeadersPath,
  addedAgent,
  home,
  ...installed
}: Installation): string {
  const lines = [
    'Orvane Tavra MCP native host installed.',
    `Browsers: ${installed.browsers.join(', ')}`,
    `Extension ids: ${installed.extensionIds.join(', ')}`,
    `Endpoint: ${url}`,
    `Agent identities: ${installed.clientIds.join(', ')}`,
    `Config: ${installed.configPath}`,
    `Private bearer files: ${installed.bearerFiles.join(', ')}`,
    `Native host manifest: ${installed.manifests.join(', ')}`,
  ]
  if (codexHeadersPath) {
    // `JSON.stringify` adds the quotes and doubles backslashes, which a basic TOML string needs
    // too: `C:\host` becomes `"C:\\host"`.
    lines.push(
      `Codex HTTP headers helper: ${codexHeadersPath}`,
      '',
      'Codex config (~/.codex/config.toml, in place of an earlier entry):',
      '[mcp_servers.orvaneTavra]',
      `url = ${JSON.stringify(url)}`,
      `http_headers_helper = ${JSON.stringify(headersCommand(codexHeadersPath, url))}`,
    )
  }
  if (claudeHeadersPath) {
    lines.push(
      `Claude Code headers helper: ${claudeHeadersPath}`,
      '',
      'Claude Code (user scope; the first line removes an earlier entry, if there is one):',
      claudeCommands('orvane-tavra', claudeCodeEntry(url, headersCommand(claudeHeadersPath, url))),
    )
  }
  // Also runs when the agent was configured before, so adding it again prints its instructions
  // again.
  if (addedAgent) {
    const headersPath = customWrapperPath(home, addedAgent)
    const headersHelper = headersCommand(headersPath, url)
    // The Claude Code entry is named after the agent, so it stands beside `orvane-tavra` instead
    // of replacing it. `trimEnd` keeps the block's own line end from adding a blank line.
    lines.push(
      `Headers helper for ${addedAgent}: ${headersPath}`,
      '',
      `Claude Code (${addedAgent}, user scope; the same two steps):`,
      claudeCommands(addedAgent, claudeCodeEntry(url, headersHelper)),
      '',
      `Codex config for ${addedAgent} (~/.codex/config.toml, in place of an earlier entry):`,
      codexConfigBlock({ id: addedAgent, url, headersHelper }).trimEnd(),
    )
  }
  // The notice about a moved endpoint speaks of the entry above, so it must come after all the
  // blocks.
  lines.push(
    ...installed.claudeDesktopLines,
    ...(isMoved
      ? [
          '',
          'The endpoint has moved: in the settings of every AI app that you have set up, replace the entry with the one above.',
        ]
      : []),
    '',
    'Reload the Orvane Tavra extension in your browser, then turn on AI access in its popup.',
  )
  return `${lines.join('\n')}\n`
}
