/**
 * The connector: one file that people can download, and that sets up an AI app without anything else beside it.
 *
 * Setting up an app by this command is retired. The launch scripts that it has installed still run the file.
 */
import { oneLine } from '../doctor/check.ts'
import type { SystemUser } from '../system-user.ts'
import { connectAgent } from './connect-agent.ts'
import { requestedMode, runInternalMode } from './internal-modes.ts'

const LEGACY_CONNECT_RETIRED =
  'tavra-connect is retired. Local agents connect to Orvane Tavra through Agent Shield: see Agents > Connect an agent in Orvane Tavra.'

/** Runs the command with its arguments, and sets the exit status if it fails. `entryPath` is the running file. */
export async function runConnector(entryPath: string, args: readonly string[], user: SystemUser): Promise<void> {
  try {
    const mode = requestedMode(args)
    if (mode !== undefined) {
      await runInternalMode(mode, args, user, entryPath)
    } else if (user.env.ORVANE_TAVRA_LEGACY_CONNECT !== '1') {
      process.stderr.write(`${LEGACY_CONNECT_RETIRED}\n`)
      process.exitCode = 2
    } else {
      process.stdout.write(`${await connectAgent(args[0], entryPath, user)}\n`)
    }
  } catch (error) {
    process.stderr.write(`${oneLine((error as Error).message) || 'Orvane Tavra connection failed.'}\n`)
    process.exitCode = 1
  }
}
