import { snapshotDatabase } from './database/snapshot.ts'
import { databaseErrorName } from './database/sqlite-errors.ts'

/**
 * npm run snapshot -- <empty directory>
 *
 * Copies the database named by ORVANE_TAVRA_DB into the directory while the server runs. Prints nothing when it
 * succeeds, else one line with the kind of failure: never a path or data, since logs travel further than backups.
 */
process.umask(0o077)
try {
  const [directory, ...others] = process.argv.slice(2)
  const { ORVANE_TAVRA_DB: databasePath, BACKUP_LOCK_TIMEOUT_MS: lockTimeout } = process.env
  if (!directory || others.length > 0 || !databasePath) throw new Error('one directory and ORVANE_TAVRA_DB are needed')
  snapshotDatabase(databasePath, directory, { lockTimeoutMs: lockTimeout ? Number(lockTimeout) : undefined })
} catch (error) {
  console.log(`snapshot failed ${kindOfFailure(error as NodeJS.ErrnoException)}`)
  process.exitCode = 1
}

/** Returns SQLite's name for the failure, or the operating system's, or at least the class of the error. */
function kindOfFailure(error: NodeJS.ErrnoException) {
  return databaseErrorName(error) ?? error.code ?? error.name
}
