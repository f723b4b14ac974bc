import { existsSync } from 'node:fs'
import { turnTwoStepOff } from './accounts/server-secrets.ts'
import { openDatabase } from './database/open-database.ts'

/**
 * node scripts/run.js apps/server/src/two-step-off-command.ts <database file>
 *
 * Turns two-step sign-in off for everybody, for whoever runs the server and has lost its key. People then get in with their
 * password alone, and can turn it on again. The server should be stopped meanwhile.
 */
try {
  const [path = ''] = process.argv.slice(2)
  if (!existsSync(path)) throw new Error(`There is no vault in ${path || 'an empty path'}`)
  using db = openDatabase(path)
  console.log(`Two-step sign-in is off. Accounts that had it: ${turnTwoStepOff(db)}`)
} catch (error) {
  console.error((error as Error).message)
  process.exitCode = 1
}
