/** Prints the header with which the agent after `--client-id=` reaches the tools. */
import { runClientHeaders } from '../src/header-helpers/header-helper.ts'

await runClientHeaders(process.argv.slice(2))
