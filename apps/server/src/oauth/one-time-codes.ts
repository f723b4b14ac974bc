/**
 * Codes that the browser brings to a client, which exchanges them for tokens (RFC 6749, section 4.1.2).
 *
 * A code works once, and only for a short time. The database has its hash alone, so whoever reads it can exchange nothing.
 * A used code stays there until it expires, so that a second use is noticed.
 */
import type { Database } from '../database/open-database.ts'
import { query } from '../database/query.ts'
import { randomToken, sha256Hex } from '../lib/tokens.ts'

interface CodeTable<Grant> {
  /** Beside `columns`, it has `code_hash`, `expires_at` and `used_at`. */
  table: string
  columns: readonly (keyof Grant & string)[]
  lifetimeMs: number
}

export type Issued<Grant> = Grant & { code_hash: string }

/** `Grant` is what a code stands for, and what the client has to show again to exchange it. */
export function createOneTimeCodes<Grant extends Record<keyof Grant, string | number | null>>(
  db: Database,
  now: () => number,
  { table, columns, lifetimeMs }: CodeTable<Grant>,
) {
  const filled = ['code_hash', 'expires_at', ...columns]
  const save = query(db, `INSERT INTO ${table} (${filled}) VALUES (${filled.map(() => '?')})`)
  const findUnused = query<Issued<Grant>>(
    db,
    `SELECT * FROM ${table} WHERE code_hash = ? AND used_at IS NULL AND expires_at > ?`,
  )
  const findUsed = query(db, `SELECT 1 FROM ${table} WHERE code_hash = ? AND used_at IS NOT NULL`)
  const use = query<Issued<Grant>>(
    db,
    `UPDATE ${table} SET used_at = ?1 WHERE code_hash = ?2 AND used_at IS NULL AND expires_at > ?1 RETURNING *`,
  )

  /** A server whose codes have a form of their own makes the `code` itself. */
  function issue(grant: Grant, code = randomToken()): string {
    save.run(sha256Hex(code), now() + lifetimeMs, ...columns.map((column) => grant[column]))
    return code
  }

  /** Returns what a code stands for that can still be exchanged. */
  function find(code: string) {
    return findUnused.get(sha256Hex(code), now())
  }

  /**
   * Uses a code up. Returns what it stands for, or undefined when it can't be exchanged any more. A code that comes a second
   * time may have been stolen: `endTokens` gets its hash, to end what was issued for it.
   */
  function redeem(code: string, endTokens?: (codeHash: string) => void) {
    const codeHash = sha256Hex(code)
    const found = use.get(now(), codeHash)
    if (!found && findUsed.get(codeHash)) endTokens?.(codeHash)
    return found
  }

  return { issue, find, redeem }
}
