/** SQLite's names of its result codes, in the order of their numbers. */
// biome-ignore format: the numbers are easier to follow in rows
const RESULT_NAMES = [
  'OK', 'ERROR', 'INTERNAL', 'PERM', 'ABORT', 'BUSY', 'LOCKED', 'NOMEM', 'READONLY', 'INTERRUPT',
  'IOERR', 'CORRUPT', 'NOTFOUND', 'FULL', 'CANTOPEN', 'PROTOCOL', 'EMPTY', 'SCHEMA', 'TOOBIG', 'CONSTRAINT',
  'MISMATCH', 'MISUSE', 'NOLFS', 'AUTH', 'FORMAT', 'RANGE', 'NOTADB',
]

/**
 * Returns the name of a database error in SQLite's own documentation, such as "SQLITE_FULL", or undefined for any other
 * error. All database errors have the same `code`: the low byte of `errcode` says what happened, and the higher bytes
 * say more about the cause.
 */
export function databaseErrorName(error: unknown): string | undefined {
  const { errcode } = (error ?? {}) as { errcode?: unknown }
  if (typeof errcode !== 'number') return undefined
  return `SQLITE_${RESULT_NAMES[errcode & 0xff] ?? errcode}`
}

/** True when a statement failed because another connection holds the lock. */
export function isBusy(error: unknown): boolean {
  const name = databaseErrorName(error)
  if (name === 'SQLITE_BUSY' || name === 'SQLITE_LOCKED') return true
  // VACUUM runs other statements inside itself. When one of them fails, its error may keep nothing but the message.
  return error instanceof Error && /database (table )?is locked|SQLITE_BUSY/i.test(error.message)
}
