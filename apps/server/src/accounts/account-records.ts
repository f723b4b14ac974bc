import type { Database } from '../database/open-database.ts'
import { query } from '../database/query.ts'

export interface AccountRow {
  id: string
  email: string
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
  const findByEmail = query<AccountRow>(db, 'SELECT * FROM accounts WHERE email = ?')
  const findById = query<AccountRow>(db, 'SELECT * FROM accounts WHERE id = ?')
  return {
    byEmail: (email: string) => findByEmail.get(email),
    byId: (id: string) => findById.get(id),
  }
}
