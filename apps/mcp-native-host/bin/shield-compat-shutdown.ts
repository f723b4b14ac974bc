/**
 * Ends the older way of local agents to the vault, for good, in the folder after `--home=`. The installer of Agent Shield runs
 * it. Nobody else should: the browser's native host ends with it.
 */
import { runCompatShutdown } from '../src/agent-shield/compat-shutdown/compat-shutdown.ts'

process.exitCode = await runCompatShutdown(process.argv.slice(2))
