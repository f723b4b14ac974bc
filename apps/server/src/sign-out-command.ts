import { existsSync } from 'node:fs'
import { query } from './database/query.ts'
import { authFromEnv } from './settings/auth-settings.ts'
import { databasePathFromEnv } from './settings/server-settings.ts'

/**
 * Signs everybody out everywhere, for whoever runs the server: after a break-in, the sessions that were seen still work.
 * It takes the settings of the server, which should be stopped meanwhile.
 */
try {
  const path = databasePathFromEnv(process.env)
  // A server would begin a new one, and its next start wouldn't say so any more.
  if (!existsSync(path)) throw new Error(`There is no vault in ${path}`)
  const auth = await authFromEnv()
  if (auth.mode !== 'accounts') throw new Error('with the development token nobody is signed in')
  const { accounts } = auth
  const people = query<{ accountId: string }>(accounts.db, 'SELECT id AS accountId FROM accounts').all()
  for (const person of people) accounts.logoutAccount(person)
  console.log(`Everybody is signed out. Accounts: ${people.length}`)
  accounts.close()
  accounts.store.close()
} catch (error) {
  console.error((error as Error).message)
  process.exitCode = 1
}
