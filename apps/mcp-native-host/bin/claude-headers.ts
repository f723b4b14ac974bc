/** Prints the header with which Claude Code reaches the tools. */
import { homedir } from 'node:os'
import { runClaudeHeaders } from '../src/header-helpers/header-helper.ts'

await runClaudeHeaders(process.argv.slice(2), { home: homedir(), env: process.env })
