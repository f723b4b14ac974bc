import type { Database } from '../database/open-database.ts'
import { query } from '../database/query.ts'

export interface AccountRow {
  id: string
  email: string
  /** What OPAQUE knows the account by: made from its address, or for the oldest accounts their id. */
  identifier: string
  /** The OPAQUE record by which the vault password can be checked. */
  password_record: string
  /** The OPAQUE record of the Recovery Key; null until one is registered. */
  recovery_record: string | null
  created_at: number
  credentials_updated_at: number
  /** Rises with every change of password or Recovery Key, which voids the proofs under way. */
  credential_revision: number
  /** 0 until the account's first key bundle is stored. */
  vault_initialized: 0 | 1
}

export type AccountRecords = ReturnType<typeof createAccountRecords>

export function createAccountRecords(db: Database) {
  /**
   * Finds an account by one of its columns. Where there is none, the next account in order is read and left aside, since
   * an answer for which nothing is read comes sooner.
   */
  function finder(column: 'id' | 'email') {
    const find = query<AccountRow>(
      db,
      `SELECT *, coalesce(opaque_identifier, id) AS identifier FROM accounts WHERE rowid = coalesce(
         (SELECT rowid FROM accounts WHERE ${column} >= ? ORDER BY ${column} LIMIT 1), (SELECT min(rowid) FROM accounts))`,
    )
    return (value: string) => {
      const row = find.get(value)
      return row?.[column] === value ? row : undefined
    }
  }

  return { byEmail: finder('email'), byId: finder('id') }
}
