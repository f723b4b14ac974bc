/** What the installer is asked to do, and which agents are configured afterwards. */
import { AgentId, MCP_CLIENT_ID, MCP_CLIENT_NAME } from '@orvane-tavra/local-agents/agent-ids'
import { SUPPORTED_MCP_CLIENT_IDS } from '../config/native-host-config.ts'

/**
 * Holds the values as typed. Undefined means the option was left out, while an empty string means
 * it was given with nothing after the equals sign. `requestedClientIds` checks the agent ids and
 * the name, and the installer checks the port.
 */
export interface InstallerOptions {
  /** Not checked yet, and NaN where no number was given. */
  port: number | undefined
  /**
   * Narrows which agent a run adds: this one instead of every built-in one. Agents configured
   * earlier stay either way.
   */
  clientId: string | undefined
  addClient: string | undefined
  removeClient: string | undefined
  /** The display name of the agent that is added. */
  name: string | undefined
  claudeDesktop: boolean
}

/**
 * Serves the error message alone. `--uninstall` is listed here but not matched by `OPTIONS`,
 * because `runInstaller` handles it before the arguments get this far.
 */
const OPTION_NAMES =
  '--port=, --extension-id=, --add-client=, --name=, --remove-client=, --client-id=, --claude-desktop and --uninstall'
/**
 * A value must stand in the same argument: `--port=4000` passes, but `--port 4000` is refused at
 * `--port`. The `$` also refuses `--claude-desktop=yes`.
 */
const OPTIONS = /^--(?:(?:port|client-id|add-client|remove-client|name|extension-id)=|claude-desktop$)/

export function installerOptions(argv: readonly string[]): InstallerOptions {
  const unknown = argv.find((argument) => !OPTIONS.test(argument))
  if (unknown !== undefined) {
    throw new Error(`Unknown option: ${unknown}. There are ${OPTION_NAMES}`)
  }
  const port = valueAfter(argv, '--port=')
  return {
    port: port === undefined ? undefined : Number(port),
    clientId: valueAfter(argv, '--client-id='),
    addClient: valueAfter(argv, '--add-client='),
    removeClient: valueAfter(argv, '--remove-client='),
    name: valueAfter(argv, '--name='),
    claudeDesktop: argv.includes('--claude-desktop'),
  }
}

/** Returns the agents to configure, in the order of the configuration. Those configured before stay, but for one to remove. */
export function requestedClientIds(options: InstallerOptions, previousIds: readonly string[]): string[] {
  assertOptionsFit(options)
  assertClientIds(options, previousIds)

  // A set keeps the order of insertion and ignores repeats, so earlier agents keep their places
  // and adding one again changes nothing.
  const ids = new Set(previousIds)
  if (options.removeClient !== undefined) {
    if (isBuiltIn(options.removeClient)) {
      throw new Error(`Cannot remove built-in Orvane Tavra agent: ${options.removeClient}`)
    }
    // `delete` returns false for an id that isn't there, so a mistyped id ends in an error instead
    // of a removal that did nothing.
    if (!ids.delete(options.removeClient)) {
      throw new Error(`Orvane Tavra agent is not configured: ${options.removeClient}`)
    }
  } else {
    // A removal skips this branch, so it doesn't bring back built-in agents that an earlier run
    // left out.
    for (const id of options.clientId === undefined ? SUPPORTED_MCP_CLIENT_IDS : [options.clientId]) ids.add(id)
    if (options.addClient !== undefined) ids.add(options.addClient)
  }
  if (options.claudeDesktop) ids.add(AgentId.CLAUDE_DESKTOP)

  if (ids.size === 0) throw new Error('Orvane Tavra MCP must keep at least one agent')
  // The host greets the companion extension with the built-in agents, and can't start without one.
  if (![...ids].some(isBuiltIn)) throw new Error('Orvane Tavra MCP must keep at least one built-in agent')
  return [...ids]
}

export function isBuiltIn(clientId: string): boolean {
  return SUPPORTED_MCP_CLIENT_IDS.some((id) => id === clientId)
}

function assertOptionsFit({ addClient, removeClient, name }: InstallerOptions) {
  if (addClient !== undefined && removeClient !== undefined) {
    throw new Error('Use only one of --add-client or --remove-client')
  }
  if (name === undefined) return
  if (addClient === undefined) throw new Error('--name requires --add-client')
  if (!MCP_CLIENT_NAME.test(name)) throw new Error('--name must contain 1 to 60 printable characters')
}

/**
 * Ids from the earlier configuration are checked as strictly as typed ones, since they too become
 * part of file paths.
 */
function assertClientIds({ clientId, addClient, removeClient }: InstallerOptions, previousIds: readonly string[]) {
  const given: [string, string | undefined][] = [
    ['--client-id', clientId],
    ['--add-client', addClient],
    ['--remove-client', removeClient],
    ...previousIds.map((id): [string, string] => ['Existing client identity', id]),
  ]
  for (const [what, id] of given) {
    if (id !== undefined && !MCP_CLIENT_ID.test(id)) throw new Error(`${what} must match ${MCP_CLIENT_ID}`)
  }
}

/** The first one counts. */
function valueAfter(argv: readonly string[], option: string): string | undefined {
  // Cuts off the option's own length, so `--name=a=b` gives `a=b`.
  return argv.find((argument) => argument.startsWith(option))?.slice(option.length)
}
