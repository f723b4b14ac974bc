/** Prints the header with which Codex reaches the tools. */
import { runCodexHeaders } from '../src/header-helpers/header-helper.ts'

await runCodexHeaders()
