/**
 * The MCP server that a local AI app talks to.
 *
 * It runs in the app's own container and holds no key. Whatever it asks goes to the owner's browser, through a pipe whose
 * host learns from Windows which app is asking.
 */
import { createShieldMcpServer } from './shield-mcp-server.ts'
import { shieldPipePath } from './shield-pipe.ts'
import { createShieldPipeService } from './shield-pipe-service.ts'

/**
 * Serves until the app closes the input. The process ends once every call has been answered. The host gives it the name of the
 * pipe, and nothing else.
 */
export function runShieldMcpAgent({ ORVANE_TAVRA_SHIELD_PIPE: pipeName }: NodeJS.ProcessEnv): void {
  const { stdin, stdout } = process
  const path = shieldPipePath(pipeName)
  const service = createShieldPipeService({ path, turnMs: 10_000, answerMs: 40_000 })
  const server = createShieldMcpServer({
    service,
    write: (message) => void stdout.write(`${JSON.stringify(message)}\n`),
  })
  stdin.setEncoding('utf8')
  stdin.on('data', (text: string) => {
    if (server.feed(text)) return
    process.exitCode = 1
    stdin.destroy()
  })
  // The app is gone. Whatever still waits for its turn is never sent: nobody would hear what became of it.
  stdout.on('error', () => process.exit())
}
