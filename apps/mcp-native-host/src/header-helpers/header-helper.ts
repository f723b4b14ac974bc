/**
 * Programs that an AI app starts when it needs the header for the tools. So the token stands in none of the app's
 * settings, in no command line and in no environment.
 */
import { AgentId } from '@orvane-tavra/local-agents/agent-ids'
import { bearerToken, readNativeAuthorizationFile } from '@orvane-tavra/local-agents/bearer-files'
import { loadEndpointPort, loadNativeClientAuthorization } from '../config/client-authorization.ts'
import { configPathInUse } from '../config/config-file.ts'
import { clientConfig } from '../config/load-config.ts'
import { endpointUrl, type NativeHostConfig } from '../config/native-host-config.ts'
import { assertLegacyNativeTransportPermitted } from '../config/security-mode.ts'
import { assertHostKnowsToken } from '../host-proof/host-proof.ts'
import type { SystemUser } from '../system-user.ts'

export interface ClientHeaders {
  Authorization: string
}

export interface ClientHeadersOptions {
  configPath: string
  /** The configuration, where it is loaded already. Then the file isn't read. */
  config?: NativeHostConfig
  /** Where the header will be sent, if not to the configured port. */
  url?: string
}

/**
 * Returns the header of one agent, once whoever listens at the address has proved that they know its token. The label
 * names the agent in failures, which are fit to show.
 */
export async function clientHeaders(
  clientId: string,
  label: string,
  { config, configPath, url }: ClientHeadersOptions,
): Promise<ClientHeaders> {
  const headers = config
    ? await headersIn(config, clientId, label)
    : await loadNativeClientAuthorization(clientId, configPath)
  const address = url ?? endpointUrl(config?.port ?? (await loadEndpointPort(configPath)))
  await assertHostKnowsToken(address, { clientId, token: bearerToken(headers.Authorization)! })
  return headers
}

async function headersIn(config: NativeHostConfig, clientId: string, label: string): Promise<ClientHeaders> {
  assertLegacyNativeTransportPermitted(config)
  const { authorizationFile } = clientConfig(config, clientId)
  if (!authorizationFile) {
    throw new Error(`Orvane Tavra ${label} authorization file is unavailable; rerun install-host`)
  }
  const text = await readNativeAuthorizationFile(authorizationFile).catch(() => {
    throw new Error(`Orvane Tavra ${label} authorization file is unavailable`)
  })
  if (!bearerToken(text)) throw new Error(`Orvane Tavra ${label} authorization file is invalid`)
  return { Authorization: text }
}

/** Prints the header as one line. After a failure nothing is printed that an AI app could take for a header. */
export async function runHeadersHelper(label: string, headers: () => Promise<ClientHeaders>): Promise<void> {
  try {
    process.stdout.write(`${JSON.stringify(await headers())}\n`)
  } catch (error) {
    const reason = (error as Error | undefined)?.message || 'unknown error'
    process.stderr.write(`Orvane Tavra ${label} header helper failed: ${reason}\n`)
    process.exitCode = 1
  }
}

export function runCodexHeaders(args: readonly string[], user: SystemUser): Promise<void> {
  return printHeaders(AgentId.CODEX, 'Codex', args, user)
}

export function runClaudeHeaders(args: readonly string[], user: SystemUser): Promise<void> {
  return printHeaders(AgentId.CLAUDE, 'Claude', args, user)
}

/** Prints the header of the agent that `--client-id=` names. */
export function runClientHeaders(args: readonly string[], user: SystemUser): Promise<void> {
  const clientId = valueAfter(args, '--client-id=') ?? ''
  return printHeaders(clientId, clientId || 'agent', args, user)
}

function printHeaders(clientId: string, label: string, args: readonly string[], user: SystemUser): Promise<void> {
  const configPath = configPathInUse(user)
  // Claude Code says by itself where the header will go. The command in an app's settings does so for every other.
  const sentTo = user.env.CLAUDE_CODE_MCP_SERVER_URL || valueAfter(args, '--url=')
  return runHeadersHelper(label, async () => {
    if (sentTo) await assertAddressInUse(sentTo, configPath)
    return clientHeaders(clientId, label, { configPath })
  })
}

/** After a change of the port, an app that hasn't been told would give its token to whoever listens at the earlier one. */
async function assertAddressInUse(sentTo: string, configPath: string) {
  const url = endpointUrl(await loadEndpointPort(configPath))
  if (URL.parse(sentTo)?.origin !== new URL(url).origin) {
    throw new Error(
      `the tools are at ${url}, and this app's settings name another address. Run the setup (install-host) again and replace the entry there with the one that it prints`,
    )
  }
}

function valueAfter(args: readonly string[], option: string): string | undefined {
  return args.find((arg) => arg.startsWith(option))?.slice(option.length)
}
