/*
 * Fills an account up to `MAX_SESSIONS` with rows written straight to the database, then signs in
 * once more and looks at which sessions still work.
 */
import { afterEach, beforeEach, expect, it } from 'vitest'
import { anAccountService, refusal } from '../test/an-account-service.ts'
import { MAX_SESSIONS } from './session-limit.ts'

let accounts: ReturnType<typeof anAccountService>
let accountId: string
let first: string
beforeEach(async () => {
  accounts = anAccountService()
  ;({ accountId, sessionToken: first } = await accounts.signUp('ada@example.org'))
})
afterEach(() => accounts.close())

const state = (token: string) => refusal(() => accounts.service.authenticate(token))
const signIn = () => {
  const issued = accounts.signIn('ada@example.org')
  return 'sessionToken' in issued ? issued.sessionToken : ''
}

/** Adds sessions, all of them unused since then, until the account has as many as it can have. */
function fill(lastUsedAt: number, revokedAt: number | null = null) {
  const insert = accounts.db.prepare(`
    INSERT INTO account_sessions (token_hash, session_id, account_id, method, created_at, last_used_at, expires_at, revoked_at)
    VALUES (?1, ?1, ?2, 'password', 0, ?3, ?4, ?5)`)
  const count = accounts.db.prepare('SELECT count(*) AS count FROM account_sessions')
  // Counts what is there already, so the table ends up exactly full and the next sign-in has to
  // remove one row: 3000 + 1 - 3000 = 1.
  const left = MAX_SESSIONS - Number(count.get()!.count)
  for (let n = 0; n < left; n++) insert.run(`other-${n}`, accountId, lastUsedAt, Number.MAX_SAFE_INTEGER, revokedAt)
}

it('lets a person in who has as many sessions as there can be, and ends the one unused for longest', () => {
  const used = signIn()
  // One millisecond later than the last use of `first`, which makes that the session unused for
  // longest.
  fill(accounts.clock.now() + 1)
  // More than a minute, so that authenticating `used` notes a new last use. Otherwise it would be
  // as old as `first`.
  accounts.clock.advance(61_000)
  expect(state(used)).toBe('accepted')
  const next = signIn()
  expect([first, used, next].map(state)).toEqual(['401 unauthorised: unauthorised', 'accepted', 'accepted'])
})

it('ends none that works while others have ended', () => {
  // These were used later than `first` but are revoked, and revoked rows go before any live one,
  // whatever their last use.
  fill(accounts.clock.now() + 1, 1)
  const next = signIn()
  expect([first, next].map(state)).toEqual(['accepted', 'accepted'])
})
