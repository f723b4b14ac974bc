/** The settings in which AI apps on the owner's computer name our tools. */
export { claudeArguments, claudeCodeEntry, claudeCommands, claudeRemovalArguments } from './claude-code.ts'
export {
  type ClaudeDesktopServer,
  claudeDesktopConfigPath,
  SERVER_NAME,
  writeDesktopConfig,
} from './claude-desktop-config.ts'
export {
  type CodexServer,
  codexConfigBlock,
  codexConfigPath,
  UnsafeCodexConfigError,
  writeCodexConfig,
} from './codex-config.ts'
export { headersCommand } from './headers-command.ts'
export { readTomlLines, type TomlLine } from './toml-lines.ts'
