import { type AgentProxyOptions, createAgentProxy } from '../proxy/agent-proxy.ts'
import { parseTicket, TicketError } from '../ticket/ticket-string.ts'
import { loadTicketString, parseArgs } from './arguments.ts'

const USAGE = 'usage: tavra-agent (--ticket-env NAME | --ticket-file PATH) [--port N]'

interface Output {
  write(text: string): unknown
}

/** Starts the command and returns its exit code. With code 0 it goes on serving until it is told to stop. */
export async function main(
  args: readonly string[],
  env: Record<string, string | undefined>,
  { out, err }: { out: Output; err: Output } = { out: process.stdout, err: process.stderr },
  options: Partial<AgentProxyOptions> = {},
): Promise<number> {
  let proxy: ReturnType<typeof createAgentProxy>
  try {
    const { port, ...source } = parseArgs(args)
    proxy = createAgentProxy({ ticket: parseTicket(loadTicketString({ env, ...source })), port, ...options })
  } catch (error) {
    err.write(`tavra-agent: ${error instanceof TicketError ? error.message : 'could not start'}\n${USAGE}\n`)
    return 2
  }

  try {
    const port = await proxy.listen()
    out.write(`tavra-agent listening on http://127.0.0.1:${port} (set your SDK base URL to it)\n`)
  } catch {
    err.write('tavra-agent: could not listen on 127.0.0.1\n')
    return 1
  }

  // Connections to the relay may still be closing. Nobody waits for those.
  const stop = () => void proxy.close().then(() => process.exit(0))
  process.once('SIGINT', stop)
  process.once('SIGTERM', stop)
  return 0
}
