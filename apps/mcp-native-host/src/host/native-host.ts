/** The process that the browser starts for the extension, and that lives as long as the extension keeps it. */
import { Console } from 'node:console'
import { finished } from 'node:stream'
import { NativeMessagingChannel } from '@orvane-tavra/local-agents/native-messaging'
import { configPathInUse } from '../config/config-file.ts'
import { configuredAgents, loadNativeHostConfig } from '../config/load-config.ts'
import { endpointUrl, SUPPORTED_MCP_CLIENT_IDS } from '../config/native-host-config.ts'
import type { SystemUser } from '../system-user.ts'
import { createNativeHostMcpServer } from './mcp-endpoint.ts'

/**
 * Completes once AI apps can call, and ends the process when the browser closes the standard input.
 *
 * A caller that catches a failure sets the exit status and does no more. If the channel has been built by then, the
 * extension still gets its greeting, and the process ends with its input.
 */
export async function runNativeHost(callerOrigin: string, user: SystemUser): Promise<void> {
  // The browser reads standard output, where a library's warning would break the channel.
  globalThis.console = new Console(process.stderr)
  // A browser that was started in a terminal hands on its standard error, and the terminal may be closed since.
  process.stderr.on('error', () => {})

  const config = await loadNativeHostConfig(configPathInUse(user))
  if (!config.extensionOrigins.includes(callerOrigin)) {
    throw new Error('Native host caller is not the configured Orvane Tavra extension')
  }
  const channel = new NativeMessagingChannel({
    // The extension may also serve the agents that the owner has added.
    expectedAgentIds: SUPPORTED_MCP_CLIENT_IDS.filter((id) => Object.hasOwn(config.clients, id)),
    agents: configuredAgents(config),
  })
  // A browser that has died can't be written to. Without a listener, that would end the process before its answers.
  process.stdout.on('error', (error) => channel.close(error))
  channel.onHello = ({ agentIds, unlocked }) => {
    const vault = unlocked ? 'unlocked' : 'locked'
    console.error(`Orvane Tavra MCP bridge connected (${agentIds.join(', ')}, vault ${vault})`)
  }

  let endpoint: ReturnType<typeof createNativeHostMcpServer> | undefined
  let ending = false
  async function end(status: number) {
    if (ending) return
    ending = true
    channel.close()
    await endpoint?.close().catch(() => {})
    process.exit(status)
  }
  channel.onRefusal = ({ message }) => {
    console.error(`Orvane Tavra MCP bridge closed: ${message}`)
    // The extension can only begin anew with another host, which needs the port.
    void end(1)
  }

  endpoint = createNativeHostMcpServer({ channel, config })
  await endpoint.listen()
  console.error(`Orvane Tavra MCP listening on ${endpointUrl(config.port)}`)

  // Also called if the input has ended while the endpoint was being opened.
  finished(process.stdin, { writable: false }, () => end(0))
  process.on('SIGTERM', () => end(0))
  process.on('SIGINT', () => end(0))
}
