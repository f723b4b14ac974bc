import { randomBytes } from 'node:crypto'
import type { Database } from '../../database/open-database.ts'
import { query } from '../../database/query.ts'
import { randomToken, sameDigest, sha256Hex } from '../../lib/tokens.ts'

const COUNT = 10

/** Codes that each replace the authenticator app once, for when it is lost. */
export function createRecoveryCodes(db: Database, now: () => number) {
  const save = query(db, 'INSERT INTO account_recovery_codes (account_id, salt, code_hash) VALUES (?, ?, ?)')
  const findUnused = query<{ salt: string; code_hash: string }>(
    db,
    'SELECT salt, code_hash FROM account_recovery_codes WHERE account_id = ? AND used_at IS NULL',
  )
  const markUsed = query(
    db,
    'UPDATE account_recovery_codes SET used_at = ? WHERE account_id = ? AND code_hash = ? AND used_at IS NULL',
  )
  const removeAll = query(db, 'DELETE FROM account_recovery_codes WHERE account_id = ?')

  /** Replaces the old codes with ten new ones and returns them. They are never shown again. */
  function replace(accountId: string): string[] {
    removeAll.run(accountId)
    return Array.from({ length: COUNT }, () => {
      const code = randomBytes(8).toString('hex').toUpperCase()
      const salt = randomToken()
      save.run(accountId, salt, digestOf(salt, code))
      return code.replace(/.{4}(?=.)/g, '$&-')
    })
  }

  /** Uses the code up if it is one of the account's. Letter case, spaces and dashes don't matter. */
  function use(accountId: string, typed: string): boolean {
    const code = typed.toUpperCase().replace(/[^A-Z0-9]/g, '')
    // Compares all codes, so that the time says nothing about which of them it was.
    const matches = findUnused
      .all(accountId)
      .filter(({ salt, code_hash }) => sameDigest(digestOf(salt, code), code_hash))
    return matches.some(({ code_hash }) => markUsed.run(now(), accountId, code_hash).changes === 1)
  }

  return { replace, use, removeAll: (accountId: string) => removeAll.run(accountId) }
}

function digestOf(salt: string, code: string): string {
  return sha256Hex(`${salt}:${code}`)
}
