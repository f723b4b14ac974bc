/** The command in an AI app's settings with which it gets its header. Codex and Claude Code hand it to a shell. */
import { quoteShell } from '../launch-scripts/quoting.ts'

/**
 * Returns the command for the entry that has this address. It names the address again, since Codex doesn't tell the helper
 * to whom it will send the header.
 */
export function headersCommand(helperPath: string, url: string, platform = process.platform): string {
  return `${platform === 'win32' ? quoteWindows(helperPath) : quotePosix(helperPath)} --url=${url}`
}

function quotePosix(path: string): string {
  return /^[\w./-]+$/.test(path) ? path : quoteShell(path)
}

/** Plain paths stay without quotes, which not every app passes on to the Command Prompt as they are. */
function quoteWindows(path: string): string {
  return /^[\p{L}\p{N}_.:\\-]+$/u.test(path) ? path : `"${path}"`
}
