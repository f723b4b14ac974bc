/** Prints the header with which Claude Code reaches the tools. */
import { runClaudeHeaders } from '../src/header-helpers/header-helper.ts'

await runClaudeHeaders()
