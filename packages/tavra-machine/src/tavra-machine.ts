#!/usr/bin/env node
/** The one file that a machine has. Run, it is the command; imported, it is the library and starts nothing. */
import { realpathSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import { runCommand } from './command.ts'

export * from './client.ts'

if (isRun()) {
  runCommand(process.argv.slice(2)).then((status) => {
    process.exitCode = status
  }, console.error)
}

/** Node 24 says this in `import.meta.main`, but machines may have an older one. */
function isRun(): boolean {
  try {
    return realpathSync(process.argv[1]!) === fileURLToPath(import.meta.url)
  } catch {
    // Code that was given on the command line has imported this file.
    return false
  }
}
