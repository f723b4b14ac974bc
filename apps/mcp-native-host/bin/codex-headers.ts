/** Prints the header with which Codex reaches the tools. */
import { homedir } from 'node:os'
import { runCodexHeaders } from '../src/header-helpers/header-helper.ts'

await runCodexHeaders(process.argv.slice(2), { home: homedir(), env: process.env })
