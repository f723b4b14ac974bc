/** SQLite's names of its result codes, in the order of their numbers. */
// biome-ignore format: the numbers are easier to follow in rows
const RESULT_NAMES = [
  'OK', 'ERROR', 'INTERNAL', 'PERM', 'ABORT', 'BUSY', 'LOCKED', 'NOMEM', 'READONLY', 'INTERRUPT',
  'IOERR', 'CORRUPT', 'NOTFOUND', 'FULL', 'CANTOPEN', 'PROTOCOL', 'EMPTY', 'SCHEMA', 'TOOBIG', 'CONSTRAINT',
  'MISMATCH', 'MISUSE', 'NOLFS', 'AUTH', 'FORMAT', 'RANGE', 'NOTADB',
]

/**
 * What a failed statement is called in SQLite's own documentation, such as "SQLITE_FULL"; nothing for an error that
 * didn't come from the database. All database errors share one `code`: what happened stands in the low byte of
 * `errcode`, the rest of it says more about the cause.
 */
export function databaseErrorName(error: unknown): string | undefined {
  const { errcode } = (error ?? {}) as { errcode?: unknown }
  if (typeof errcode !== 'number') return undefined
  return `SQLITE_${RESULT_NAMES[errcode & 0xff] ?? errcode}`
}

/** True for a failure because another connection holds the lock. */
export function isBusy(error: unknown): boolean {
  const name = databaseErrorName(error)
  if (name === 'SQLITE_BUSY' || name === 'SQLITE_LOCKED') return true
  // A statement that runs others inside itself, such as VACUUM, may pass on no more than their message.
  return error instanceof Error && /database (table )?is locked|SQLITE_BUSY/i.test(error.message)
}

export function isConstraint(error: unknown): boolean {
  return databaseErrorName(error) === 'SQLITE_CONSTRAINT'
}
