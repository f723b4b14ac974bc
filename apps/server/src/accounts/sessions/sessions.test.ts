/*
 * Follows sessions from issue to end: how long they live and stay fresh, when their use is noted,
 * how they are listed and what each way of signing out ends. A test clock stands in for time, so
 * limits are checked to the millisecond. `session` and `state` both authenticate, which may itself
 * note a use, so the moment at which they are called is part of a test.
 */
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { recordDeletion } from '../../../test/deletion-operation.ts'
import { query } from '../../database/query.ts'
import { anAccountService, refusal } from '../test/an-account-service.ts'

const MINUTE = 60_000
const DAY = 24 * 60 * MINUTE
const UNAUTHORISED = '401 unauthorised: unauthorised'

let accounts: ReturnType<typeof anAccountService>
let accountId: string
let first: string
beforeEach(async () => {
  accounts = anAccountService()
  ;({ accountId, sessionToken: first } = await accounts.signUp('ada@example.org'))
})
afterEach(() => accounts.close())

const session = (token: string) => accounts.service.authenticate(token)
const state = (token: string) => refusal(() => session(token))
/**
 * A sign-in may answer without a session, so the token has to be narrowed first. No test here
 * expects that case.
 */
const signIn = () => {
  const issued = accounts.signIn('ada@example.org')
  return 'sessionToken' in issued ? issued.sessionToken : ''
}

describe('a session', () => {
  it('is fresh for ten minutes and lives for thirty days', () => {
    // Exactly ten minutes is still fresh, and one millisecond more is not.
    accounts.clock.advance(10 * MINUTE)
    expect(session(first).fresh).toBe(true)
    accounts.clock.advance(1)
    expect(session(first).fresh).toBe(false)
    // Adds up to thirty days less one millisecond, the last moment at which the session works. At
    // thirty days exactly it has ended.
    accounts.clock.advance(30 * DAY - 10 * MINUTE - 2)
    expect(state(first)).toBe('accepted')
    accounts.clock.advance(1)
    expect(state(first)).toBe(UNAUTHORISED)
  })

  // All of these get the same answer, so a caller can't tell a malformed bearer from an unknown
  // one.
  it.each([
    ['no text', undefined],
    ['too short', 'a'.repeat(31)],
    ['too long', 'a'.repeat(129)],
    ['unknown', 'a'.repeat(43)],
  ])('is not found under a bearer that is %s', (_about, bearer) => {
    expect(refusal(() => accounts.service.authenticate(bearer))).toBe(UNAUTHORISED)
  })

  it('is not fresh when it was begun by a clock that was ahead', () => {
    // Setting the clock back puts the session's beginning in the future. If a negative age counted
    // as young, it would stay fresh for a day and ten minutes.
    accounts.clock.advance(-DAY)
    expect(session(first).fresh).toBe(false)
  })

  it('lets people read while nothing can be written', () => {
    // SQLite now refuses writes on this connection. After two minutes the last use is due to be
    // noted, and failing to do so must not keep the person out.
    accounts.db.exec('PRAGMA query_only = ON')
    accounts.clock.advance(2 * MINUTE)
    expect(state(first)).toBe('accepted')
  })

  it('notes its last use at most once a minute', () => {
    const lastUse = () =>
      query<{ at: number }>(accounts.db, 'SELECT last_used_at AS at FROM account_sessions').get()!.at
    const issuedAt = accounts.clock.now()
    // A full minute is not enough for a note, only more than that. The calls to `session` are
    // there for this side effect.
    accounts.clock.advance(MINUTE)
    session(first)
    expect(lastUse()).toBe(issuedAt)
    accounts.clock.advance(1)
    session(first)
    expect(lastUse()).toBe(accounts.clock.now())
  })

  it('becomes a cookie once, and only soon after it was issued', () => {
    // The second argument is the greatest age at which a session may still be established. Both
    // sessions begin at the same time, so one is tried right at the limit and the other a
    // millisecond past it.
    const establish = (token: string) => refusal(() => accounts.service.establishSession(token, 2 * MINUTE))
    const second = signIn()
    accounts.clock.advance(2 * MINUTE)
    expect(establish(first)).toBe('accepted')
    expect(establish(first)).toBe('409 already_established: this session is already established')
    accounts.clock.advance(1)
    expect(establish(second)).toBe('403 stale_session: sign in again')
  })

  it('can be issued for a native client, and then nobody gets its token', () => {
    const device = accounts.service.createDeviceSession(accountId, { method: 'cli', label: 'Build machine' })
    // The whole result is compared, so a token among its members would fail the test. Only the
    // digest comes back, as 64 hex digits.
    expect(device).toEqual({
      tokenHash: expect.stringMatching(/^[0-9a-f]{64}$/),
      accountId,
      method: 'cli',
      label: 'Build machine',
      expiresAt: accounts.clock.now() + 30 * DAY,
    })
    // The umlaut is enough to have the label refused.
    const unprintable = { method: 'cli', label: 'Büro' }
    expect(() => accounts.service.createDeviceSession(accountId, unprintable)).toThrow('invalid device session')
  })

  it('is not issued while the account is being deleted in several applications', () => {
    // A deletion recorded for another account must not stop this one from signing in.
    recordDeletion(accounts.db, 'acct-somebody-else')
    expect(refusal(signIn)).toBe('accepted')
    recordDeletion(accounts.db, accountId)
    expect(refusal(signIn)).toBe('403 account_deleting: this account is being deleted')
  })
})

describe('the session list', () => {
  it('shows the own session first, then the last used', () => {
    // Sign-up is at 12:00, the second session begins at 12:01 and the third at 12:02, so each row
    // can be told by its `createdAt`.
    accounts.clock.advance(MINUTE)
    const second = signIn()
    accounts.clock.advance(MINUTE)
    signIn()
    const { sessions } = accounts.service.listSessions(session(first))
    expect(sessions.map(({ method, current, createdAt }) => [method, current, createdAt])).toEqual([
      ['signup', true, '2026-01-15T12:00:00.000Z'],
      ['password', false, '2026-01-15T12:02:00.000Z'],
      ['password', false, '2026-01-15T12:01:00.000Z'],
    ])
    // Seen from the second session the order changes: it comes first although it was used the
    // longest ago.
    expect(accounts.service.listSessions(session(second)).sessions[0]!.createdAt).toBe('2026-01-15T12:01:00.000Z')
  })

  it('ends a session by its public id, the own one as well, and none of another account', async () => {
    // Kept from before the revocation, since authenticating again afterwards would throw.
    const own = session(first)
    const [{ id } = { id: '' }] = accounts.service.listSessions(own).sessions
    const stranger = accounts.sessionOf(await accounts.signUp('eve@example.org'))
    expect(refusal(() => accounts.service.revokeSession(stranger, { id }))).toBe('404 not_found: session not found')
    expect(state(first)).toBe('accepted')
    expect(accounts.service.revokeSession(own, { id })).toEqual({ ok: true })
    expect(state(first)).toBe(UNAUTHORISED)
  })

  // The id of 43 letters is well formed, so those rows fail for the shape of the body and not for
  // the id.
  it.each([
    ['null', null],
    ['a list', ['a'.repeat(43)]],
    ['a second member', { id: 'a'.repeat(43), all: true }],
    ['an id that is too short', { id: 'a'.repeat(31) }],
  ])('refuses to revoke by %s', (_about, body) => {
    expect(() => accounts.service.revokeSession(session(first), body)).toThrow('invalid session id')
  })
})

// `as const` keeps the method names as literal types, so that they can index the service below.
it.each([
  ['this session', 'logout', [UNAUTHORISED, 'accepted']],
  ['every other session', 'logoutOthers', ['accepted', UNAUTHORISED]],
  ['every session', 'logoutAccount', [UNAUTHORISED, UNAUTHORISED]],
] as const)('signs out %s, and nobody else', async (_about, signOut, states) => {
  const second = signIn()
  // Another account's session is checked with each way of signing out, since even the widest must
  // end at the account.
  const { sessionToken: stranger } = await accounts.signUp('eve@example.org')
  expect(accounts.service[signOut](session(first))).toEqual({ ok: true })
  expect([state(first), state(second), state(stranger)]).toEqual([...states, 'accepted'])
})
