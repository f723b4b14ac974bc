/** Connects Claude Desktop, which speaks over standard input and output, to the tools. */
import { homedir } from 'node:os'
import { runClaudeDesktopBridge } from '../src/header-helpers/claude-desktop-bridge.ts'

await runClaudeDesktopBridge(process.argv.slice(2), { home: homedir(), env: process.env })
