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

export function runCodexHeaders(user: SystemUser): Promise<void> {
  return printHeaders(AgentId.CODEX, 'Codex', user)
}

export function runClaudeHeaders(user: SystemUser): Promise<void> {
  return printHeaders(AgentId.CLAUDE, 'Claude', user)
}

/** Prints the header of the agent that `--client-id=` names. */
export function runClientHeaders(args: readonly string[], user: SystemUser): Promise<void> {
  const option = '--client-id='
  const clientId = args.find((arg) => arg.startsWith(option))?.slice(option.length) ?? ''
  return printHeaders(clientId, clientId || 'agent', user)
}

function printHeaders(clientId: string, label: string, user: SystemUser): Promise<void> {
  return runHeadersHelper(label, () => clientHeaders(clientId, label, { configPath: configPathInUse(user) }))
}
