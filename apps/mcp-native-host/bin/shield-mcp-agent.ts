/** Serves the tools to the AI app that has started it through Agent Shield. */
import { runShieldMcpAgent } from '../src/agent-shield/adapter/shield-mcp-agent.ts'

try {
  runShieldMcpAgent(process.env)
} catch (error) {
  const { code = 'TAVRA_SHIELD_ERROR', message = 'Agent Shield adapter failed' } = error as NodeJS.ErrnoException
  console.error(`${code}: ${message}`)
  process.exitCode = 2
}
