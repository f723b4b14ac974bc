#!/usr/bin/env node
/** The one file that an agent's machine needs. Run, it is the command; imported, it is the library and starts nothing. */
import { realpathSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import { main } from './command/main.ts'

export * from './browser/browser-client.ts'
export * from './command/arguments.ts'
export * from './proxy/agent-proxy.ts'
export * from './proxy/connect-pinned.ts'
export * from './relay/open-relay-stream.ts'
export * from './relay/relay-stream.ts'
export * from './ticket/ticket-string.ts'
export { main }

if (isRun()) {
  main(process.argv.slice(2), process.env).then((code) => {
    if (code !== 0) process.exitCode = code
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
