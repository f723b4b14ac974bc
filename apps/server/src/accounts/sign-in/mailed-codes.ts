import { randomInt } from 'node:crypto'
import type { Database } from '../../database/open-database.ts'
import { query } from '../../database/query.ts'
import { AuthError } from '../../http/auth-error.ts'
import { randomToken, sameDigest, sha256Hex } from '../../lib/tokens.ts'
import { ValidationError } from '../../validate/checks.ts'
import type { AccountLimits } from '../limits.ts'

type Purpose = 'signup'

interface CodeRow {
  salt: string
  code_hash: string
  attempts: number
  expires_at: number
}

export function assertCode(value: unknown): string {
  const code = typeof value === 'string' ? value.trim() : ''
  if (!/^[0-9]{6}$/.test(code)) throw new ValidationError('enter the 6-digit code from the email')
  return code
}

export function wrongCode(): AuthError {
  return new AuthError('that code is wrong or has expired', 400, 'invalid_code')
}

/** Six digits that prove an address. A new code replaces the older one, and each code works once. */
export function createMailedCodes(db: Database, now: () => number, limits: AccountLimits) {
  const find = query<CodeRow>(db, 'SELECT * FROM account_email_codes WHERE email = ? AND purpose = ?')
  const save = query(
    db,
    `INSERT OR REPLACE INTO account_email_codes (email, purpose, salt, code_hash, attempts, expires_at)
     VALUES (?, ?, ?, ?, 0, ?)`,
  )
  const countGuess = query(db, 'UPDATE account_email_codes SET attempts = attempts + 1 WHERE email = ? AND purpose = ?')
  const remove = query(db, 'DELETE FROM account_email_codes WHERE email = ? AND purpose = ?')

  function issue(email: string, purpose: Purpose): string {
    const code = String(randomInt(1_000_000)).padStart(6, '0')
    const salt = randomToken()
    save.run(email, purpose, salt, digestOf(salt, code), now() + limits.codeTtlMs)
    return code
  }

  /** Uses the code up, or counts a wrong guess and refuses. The caller has to commit also when this refuses. */
  function check(email: string, purpose: Purpose, code: string) {
    const stored = find.get(email, purpose)
    if (!stored || stored.expires_at <= now()) throw wrongCode()
    if (stored.attempts >= limits.codeAttempts) {
      remove.run(email, purpose)
      throw wrongCode()
    }
    if (!sameDigest(digestOf(stored.salt, code), stored.code_hash)) {
      countGuess.run(email, purpose)
      throw wrongCode()
    }
    remove.run(email, purpose)
  }

  return { issue, check }
}

function digestOf(salt: string, code: string): string {
  return sha256Hex(`${salt}:${code}`)
}
