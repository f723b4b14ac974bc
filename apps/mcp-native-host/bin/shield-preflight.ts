/** Warns of risky instructions in an AGENTS.md or CLAUDE.md, or without a file of how exposed the agents' keys are. */
import { homedir } from 'node:os'
import { runPreflight } from '../src/agent-shield/preflight/preflight-command.ts'

process.exitCode = await runPreflight(process.argv.slice(2), { home: homedir(), env: process.env })
