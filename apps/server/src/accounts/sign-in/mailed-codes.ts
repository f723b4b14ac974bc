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
  expires_at: number
  /** The addresses that asked for this code, or for an earlier one that was still valid, as a JSON list. */
  asked_by: string
  /** The addresses of the wrong guesses, as a JSON list with one entry for each guess. */
  guessed_by: string
}

export function assertCode(value: unknown): string {
  const code = typeof value === 'string' ? value.trim() : ''
  if (!/^[0-9]{6}$/.test(code)) throw new ValidationError('enter the 6-digit code from the email')
  return code
}

export function newCode(): string {
  return String(randomInt(1_000_000)).padStart(6, '0')
}

export function wrongCode(): AuthError {
  return new AuthError('that code is wrong or has expired', 400, 'invalid_code')
}

/**
 * Six digits that prove an e-mail address. A new code replaces the older one, and each code works once.
 *
 * Wrong guesses end a code for the network address that made them. All addresses that didn't ask for the code have some
 * guesses together, so it stays safe from somebody who has many addresses. They can't end it for whoever asked for it.
 * Somebody whose code was replaced because a stranger asked too counts as having asked for the new one.
 */
export function createMailedCodes(db: Database, now: () => number, limits: AccountLimits) {
  const find = query<CodeRow>(db, 'SELECT * FROM account_email_codes WHERE email = ? AND purpose = ?')
  const saveCode = query(
    db,
    `INSERT OR REPLACE INTO account_email_codes (email, purpose, salt, code_hash, expires_at, asked_by)
     VALUES (?, ?, ?, ?, ?, ?)`,
  )
  const saveGuesses = query(db, 'UPDATE account_email_codes SET guessed_by = ? WHERE email = ? AND purpose = ?')
  const remove = query(db, 'DELETE FROM account_email_codes WHERE email = ? AND purpose = ?')

  /** From now on, this code proves the address. */
  function save(email: string, purpose: Purpose, code: string, clientAddress: string) {
    const salt = randomToken()
    const replaced = find.get(email, purpose)
    const earlierAskers: string[] = replaced && replaced.expires_at > now() ? JSON.parse(replaced.asked_by) : []
    const askers = JSON.stringify([...new Set([...earlierAskers, clientAddress])])
    saveCode.run(email, purpose, salt, digestOf(salt, code), now() + limits.codeTtlMs, askers)
  }

  /** Uses the code up, or counts a wrong guess and refuses. The caller has to commit also when this refuses. */
  function check(email: string, purpose: Purpose, code: string, clientAddress: string) {
    const stored = find.get(email, purpose)
    if (!stored || stored.expires_at <= now()) throw wrongCode()
    const guesses: string[] = JSON.parse(stored.guessed_by)
    if (isEnded(guesses, JSON.parse(stored.asked_by), clientAddress)) throw wrongCode()
    if (!sameDigest(digestOf(stored.salt, code), stored.code_hash)) {
      saveGuesses.run(JSON.stringify([...guesses, clientAddress]), email, purpose)
      throw wrongCode()
    }
    remove.run(email, purpose)
  }

  /** Whether wrong guesses have ended a code for this address. */
  function isEnded(guesses: string[], askers: string[], clientAddress: string): boolean {
    if (guesses.filter((address) => address === clientAddress).length >= limits.codeAttempts) return true
    const byOthers = guesses.filter((address) => !askers.includes(address))
    return !askers.includes(clientAddress) && byOthers.length >= limits.codeAttemptsOfOthers
  }

  return { save, check }
}

function digestOf(salt: string, code: string): string {
  return sha256Hex(`${salt}:${code}`)
}
