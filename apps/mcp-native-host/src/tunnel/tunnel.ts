/**
 * Lets a hosted AI client reach the tools through an outside tunnel program.
 *
 * The program reads the agent's token from its private file, so that the token stands neither on a command line nor in the
 * environment.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { AgentId } from '@orvane-tavra/local-agents/agent-ids'
import { configPathInUse } from '../config/config-file.ts'
import { clientConfig, loadNativeHostConfig } from '../config/load-config.ts'
import { endpointUrl, type NativeHostConfig } from '../config/native-host-config.ts'
import { assertHostKnowsToken } from '../host-proof/host-proof.ts'
import type { SystemUser } from '../system-user.ts'

export const TUNNEL_ID = /^tunnel_[0-9a-f]{32}$/

export interface TunnelOptions {
  config?: NativeHostConfig
  tunnelId?: string
  /** The agent as which the hosted client acts. */
  clientId?: string
  /** The program to start. */
  tunnelClient?: string
  user: SystemUser
}

export function tunnelClientCommand({
  config,
  tunnelId = '',
  clientId,
  tunnelClient = 'tunnel-client',
  user: { env },
}: TunnelOptions & { config: NativeHostConfig; clientId: string }) {
  if (!TUNNEL_ID.test(tunnelId)) throw new Error('--tunnel-id must be tunnel_<32 lowercase hex>')
  if (!env.CONTROL_PLANE_API_KEY) throw new Error('CONTROL_PLANE_API_KEY must be set for tunnel-client')
  const { authorizationFile } = clientConfig(config, clientId)
  if (!authorizationFile) {
    throw new Error(`Orvane Tavra MCP authorization file is unavailable for ${clientId}; rerun install-host`)
  }
  const args = [
    'run',
    '--control-plane.tunnel-id',
    tunnelId,
    '--mcp.server-url',
    endpointUrl(config.port),
    '--mcp.extra-headers',
    `Authorization: file:${authorizationFile}`,
  ]
  return { program: tunnelClient, args, env }
}

/** Returns the exit status of the tunnel program once it has ended. */
export async function runTunnel({
  config: givenConfig,
  clientId = AgentId.CHATGPT,
  start = spawn,
  ...options
}: TunnelOptions & { start?: typeof spawn }): Promise<number> {
  const config = givenConfig ?? (await loadNativeHostConfig(configPathInUse(options.user)))
  const command = tunnelClientCommand({ ...options, config, clientId })
  await assertHostKnowsToken(endpointUrl(config.port), clientConfig(config, clientId))
  let tunnel: ChildProcess | undefined
  // Left alone, the tunnel would stay open when only this process is told to end, be it right after the start.
  const endTunnel = () => tunnel?.kill()
  process.on('SIGTERM', endTunnel)
  try {
    tunnel = start(command.program, command.args, { env: command.env, stdio: 'inherit' })
    const [status, signal] = (await once(tunnel, 'exit')) as [number | null, string | null]
    if (signal) throw new Error(`tunnel-client exited via ${signal}`)
    return status ?? 1
  } finally {
    process.off('SIGTERM', endTunnel)
  }
}

/** Runs the command with the arguments after its name, and returns its exit status. */
export async function tunnelCommand(args: readonly string[], user: SystemUser): Promise<number> {
  const given = (name: string) => {
    const prefix = `--${name}=`
    return args.find((arg) => arg.startsWith(prefix))?.slice(prefix.length)
  }
  try {
    return await runTunnel({
      tunnelId: given('tunnel-id'),
      clientId: given('client-id'),
      tunnelClient: given('tunnel-client'),
      user,
    })
  } catch (error) {
    console.error(`Orvane Tavra tunnel failed: ${(error as Error).message || 'unknown error'}`)
    return 1
  }
}
