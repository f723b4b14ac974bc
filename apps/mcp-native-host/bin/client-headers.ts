/** Prints the header with which the agent after `--client-id=` reaches the tools. */
import { homedir } from 'node:os'
import { runClientHeaders } from '../src/header-helpers/header-helper.ts'

await runClientHeaders(process.argv.slice(2), { home: homedir(), env: process.env })
