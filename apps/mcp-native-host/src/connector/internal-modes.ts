/**
 * The programs that the connector's launch scripts run: each is this same file in another mode. One more installs the
 * scripts, for an app that brings the file along.
 */
import { runClaudeDesktopBridge } from '../header-helpers/claude-desktop-bridge.ts'
import { runClaudeHeaders, runClientHeaders, runCodexHeaders } from '../header-helpers/header-helper.ts'
import { runNativeHost } from '../host/native-host.ts'
import { MODE_SWITCH } from '../install/programs.ts'
import { runInstaller } from '../install/run-installer.ts'
import type { SystemUser } from '../system-user.ts'

type Mode = (args: readonly string[], user: SystemUser, entryPath: string) => Promise<void>

const MODES: Readonly<Record<string, Mode>> = {
  'native-host': (args, user) => runNativeHost(callerOriginIn(args), user),
  'codex-headers': runCodexHeaders,
  'claude-headers': runClaudeHeaders,
  'client-headers': runClientHeaders,
  'claude-desktop-bridge': runClaudeDesktopBridge,
  'install-host': async (args, user, entryPath) => {
    const options = args.filter((argument) => !isModeSwitch(argument))
    process.exitCode = await runInstaller(options, user, entryPath)
  },
}

/** Returns the name of the mode that the arguments ask for, if they ask for one. */
export function requestedMode(args: readonly string[]): string | undefined {
  return args.find(isModeSwitch)?.slice(MODE_SWITCH.length)
}

/** Does nothing for a name that isn't one of the modes. `entryPath` is the running file. */
export async function runInternalMode(
  mode: string,
  args: readonly string[],
  user: SystemUser,
  entryPath: string,
): Promise<void> {
  if (Object.hasOwn(MODES, mode)) await MODES[mode]!(args, user, entryPath)
}

/** The launch script hands on what the browser gave it: the extension's origin, and on Windows also its window. */
function callerOriginIn(args: readonly string[]): string {
  return args[args.findIndex(isModeSwitch) + 1] ?? ''
}

function isModeSwitch(argument: string): boolean {
  return argument.startsWith(MODE_SWITCH)
}
