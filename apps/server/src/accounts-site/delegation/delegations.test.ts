/*
 * Follows a delegation through its life without HTTP: a code is issued for a session, exchanged
 * for a handle, and the handle is introspected until something ends it. Every test gets a new
 * account service with its own database and a clock that tests move by hand, so exact times can be
 * compared. The helpers build on each other, from binding to code to handle, and tests change one
 * field or one database row to see which step refuses. The last group counts table rows to show
 * what cleaning up and deleting an account leave behind.
 */
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { runSteps } from '../../accounts/account-steps.ts'
import { anAccountService, refusal } from '../../accounts/test/an-account-service.ts'
import { accountSteps } from '../../api/all-account-steps.ts'
import { query } from '../../database/query.ts'
import { sha256Hex } from '../../lib/tokens.ts'
import {
  CHALLENGE,
  LOOPBACK_CALLBACK,
  MIREL_CALLBACK,
  NONCE,
  PAGE_CALLBACK,
  registry,
  VERIFIER,
} from '../test/accounts-site.ts'
import { createDelegations, type Delegations } from './delegations.ts'
import { deleteExpiredDelegations } from './end-delegations.ts'

const MINUTE = 60_000
const DAY = 24 * 60 * MINUTE
/**
 * Lets the helpers find the right address from the client id alone.
 */
const REDIRECTS: Record<string, string> = { mirel: MIREL_CALLBACK, page: PAGE_CALLBACK, cli: LOOPBACK_CALLBACK }

let accounts: ReturnType<typeof anAccountService>
let delegations: Delegations
let accountId: string
let first: string
// The person is enrolled in `mirel` at generation 1 and in nothing else; `page` and `cli` hand out
// handles without a membership.
beforeEach(async () => {
  accounts = anAccountService()
  const { service, store } = accounts
  delegations = createDelegations({ accounts: service, store, clients: registry.clients, issuer: 'https://issuer' })
  ;({ accountId, sessionToken: first } = await accounts.signUp('ada@example.org'))
  store.enrolApp(accountId, 'mirel', 1)
})
afterEach(() => accounts.close())

/**
 * The fields that must be the same when a code is asked for and when it is exchanged.
 */
const binding = (clientId: string) => ({ clientId, redirectUri: REDIRECTS[clientId]!, nonce: NONCE })
/**
 * Takes the session token itself and hashes it, as delegations know a session only by its hash.
 * `CHALLENGE` has to belong to the `VERIFIER` that `exchange` sends.
 */
const authorise = (clientId: string, token = first) =>
  delegations.authorise({ ...binding(clientId), parentTokenHash: sha256Hex(token), challenge: CHALLENGE, scopes: [] })
/**
 * `changes` is spread last, so a test can replace any field, even the client id. `deviceName` is
 * left out by default, which matters for `cli`.
 */
const exchange = (code: string, clientId: string, changes = {}) =>
  delegations.exchange({ ...binding(clientId), code, verifier: VERIFIER, ...changes })
const handleFor = (clientId: string, token = first) => exchange(authorise(clientId, token), clientId)
const reasonOf = (handle: string, aud: string) => {
  const answer = delegations.introspect(handle, aud)
  return answer.active ? 'active' : answer.reason
}
/**
 * Opens a second session of the same account, beside `first`.
 */
const signIn = () => (accounts.signIn('ada@example.org') as { sessionToken: string }).sessionToken
/**
 * Has no WHERE; that works because the only membership in these tests is the one made in
 * `beforeEach`.
 */
const setMembership = (change: string) => accounts.db.exec(`UPDATE account_app_memberships SET ${change}`)

it('a handle says who signed in, where and for how long', () => {
  const { now } = accounts.clock
  // The two unpredictable values are taken out, so the rest can be compared exactly and an
  // additional field would fail the test.
  const { handle, parentSessionId, ...delegation } = handleFor('mirel')
  expect(delegation).toEqual({
    version: 1,
    iss: 'https://issuer',
    aud: 'mirel',
    accountId,
    generation: 1,
    nonce: NONCE,
    issuedAt: new Date(now()).toISOString(),
    expiresAt: new Date(now() + 30 * DAY).toISOString(),
  })
  expect(delegations.introspect(handle, 'mirel')).toEqual({
    version: 1,
    active: true,
    iss: 'https://issuer',
    aud: 'mirel',
    accountId,
    parentSessionId,
    generation: 1,
    expiresAt: delegation.expiresAt,
    email: 'ada@example.org',
    displayName: null,
  })
})

it('an application that is registered for it learns which companies somebody belongs to', () => {
  // The rows go in by position, so a new column in either table breaks these inserts. `org_c` has
  // its fourth column set and the membership in `org_d` is removed, so neither may show up.
  // `org_b` is inserted before `org_a` to show that the answer is sorted by id.
  accounts.db.exec(`
    INSERT INTO orgs VALUES ('org_b', 'B', 1, NULL), ('org_a', 'A', 1, NULL), ('org_c', 'C', 1, 2), ('org_d', 'D', 1, NULL);
    INSERT INTO org_memberships VALUES ('org_b', '${accountId}', 'owner', 'active', 1, 1, 1),
      ('org_a', '${accountId}', 'member', 'active', 4, 1, 1), ('org_c', '${accountId}', 'owner', 'active', 1, 1, 1),
      ('org_d', '${accountId}', 'admin', 'removed', 2, 1, 1)`)
  const { handle } = handleFor('page')
  expect(delegations.introspect(handle, 'page')).toMatchObject({
    scope: [],
    orgs: [
      { id: 'org_a', role: 'member', generation: 4 },
      { id: 'org_b', role: 'owner', generation: 1 },
    ],
  })
})

// The id hangs on the session and not on the application: `mirel` and `page` share one, while a
// second sign-in by the same person gets another.
it('all handles of one session carry the same session id, and those of another session a different one', () => {
  const [one, two, other] = [handleFor('mirel'), handleFor('page'), handleFor('page', signIn())]
  expect(two.parentSessionId).toBe(one.parentSessionId)
  expect(other.parentSessionId).not.toBe(one.parentSessionId)
})

describe('a code', () => {
  it.each([
    ['with another verifier', { verifier: 'w'.repeat(43) }],
    ['with another nonce', { nonce: 'm'.repeat(43) }],
    ['at another address', { redirectUri: PAGE_CALLBACK }],
    ['by another application', { clientId: 'page' }],
  ])('is refused %s, and stays good for its owner', (_about, changes) => {
    // A mismatch throws before the code is marked as consumed, so the wrong attempt costs the
    // owner nothing. The right exchange then spends it, and the same request fails the second
    // time.
    const code = authorise('mirel')
    expect(refusal(() => exchange(code, 'mirel', changes))).toBe('invalid_grant')
    expect(exchange(code, 'mirel')).toMatchObject({ aud: 'mirel' })
    expect(refusal(() => exchange(code, 'mirel'))).toBe('invalid_grant')
  })

  // A code is live while its expiry is later than now. Issued at 0 it expires at 60,000, so it
  // works at 59,999 and no longer at 60,000.
  it('lives for less than a minute', () => {
    const code = authorise('mirel')
    accounts.clock.advance(MINUTE)
    expect(refusal(() => exchange(code, 'mirel'))).toBe('invalid_grant')
  })

  // The code itself still matches, so it is consumed first and the ended session is noticed
  // afterwards. That mark has to be committed although the exchange fails.
  it.each(['mirel', 'cli'])('of %s is refused after a sign-out, and spent by the attempt', (clientId) => {
    const code = authorise(clientId)
    accounts.service.logout(accounts.service.authenticate(first))
    // Needs no WHERE, as this test issues a single code.
    const spent = () => query<{ at: number | null }>(accounts.db, 'SELECT consumed_at AS at FROM v1_codes').get()!.at
    expect(refusal(() => exchange(code, clientId, { deviceName: null }))).toBe('invalid_grant')
    expect(spent()).toBe(accounts.clock.now())
    // A refused exchange may not leave a command-line session behind.
    expect(query(accounts.db, "SELECT 1 FROM account_sessions WHERE method = 'cli'").all()).toEqual([])
  })

  // The code remembers generation 1, so a membership at generation 2 counts as a different one
  // even though it is active.
  it.each([
    ['enrolled again', 'generation = 2', 'membership_required'],
    ['left', "state = 'deleted'", 'membership_required'],
    ['begun to delete their data', "state = 'suspended'", 'account_deleting'],
  ])('is refused and spent when the person has %s meanwhile', (_about, change, error) => {
    const code = authorise('mirel')
    setMembership(change)
    expect(refusal(() => exchange(code, 'mirel'))).toBe(error)
    // Puts the membership back as it was, so the second refusal can only come from the code being
    // spent.
    setMembership("generation = 1, state = 'active'")
    expect(refusal(() => exchange(code, 'mirel'))).toBe('invalid_grant')
  })

  // Leaving the field out is refused, whereas an explicit null is accepted, as the twelve-hour
  // case further down shows.
  it('of a command-line program is refused without the field for the device name', () => {
    expect(refusal(() => exchange(authorise('cli'), 'cli'))).toBe('invalid_grant')
  })
})

describe('a handle ends', () => {
  // A function, because the table below is built before `beforeEach` has set `first`. The rows
  // hold functions for the same reason.
  const signedIn = () => accounts.service.authenticate(first)

  // The last two columns are what becomes of the `mirel` handle from the first session and of the
  // `page` handle from a second one. Signing out the first session thus ends only the former, and
  // signing out the others only the latter. Changes to the membership leave `page` alone.
  it.each([
    ['when its session signs out', () => accounts.service.logout(signedIn()), 'revoked', 'active'],
    ['when the other sessions are signed out', () => accounts.service.logoutOthers(signedIn()), 'active', 'revoked'],
    ['when all sessions are signed out', () => accounts.service.logoutAccount(signedIn()), 'revoked', 'revoked'],
    ['when the Mirel data is deleted', () => setMembership("state = 'deleted'"), 'missing_membership', 'active'],
    ['while the Mirel data is being deleted', () => setMembership("state = 'suspended'"), 'deleting', 'active'],
    ['when the person enrols in Mirel again', () => setMembership('generation = 2'), 'generation_mismatch', 'active'],
    ['after thirty days', () => accounts.clock.advance(30 * DAY), 'expired', 'expired'],
  ])('%s', (_about, happen, ofMirel, ofPage) => {
    const [mirel, page] = [handleFor('mirel'), handleFor('page', signIn())]
    // Shows that both handles worked beforehand, so whatever is reported afterwards was caused by
    // `happen`.
    expect([reasonOf(mirel.handle, 'mirel'), reasonOf(page.handle, 'page')]).toEqual(['active', 'active'])
    happen()
    expect([reasonOf(mirel.handle, 'mirel'), reasonOf(page.handle, 'page')]).toEqual([ofMirel, ofPage])
  })

  it('no later than its session, and earlier if its client is registered for a shorter time', () => {
    // Leaves the session one hour of its thirty days. A `mirel` handle would last thirty days by
    // itself and is cut to that hour.
    accounts.clock.advance(30 * DAY - 60 * MINUTE)
    const endOfSession = new Date(accounts.clock.now() + 60 * MINUTE).toISOString()
    expect(handleFor('mirel').expiresAt).toBe(endOfSession)
    const fromNowOn = exchange(authorise('cli'), 'cli', { deviceName: null })
    // Twelve hours from now although the session that approved it has one hour left, so that
    // session's end doesn't limit a `cli` handle.
    expect(fromNowOn.expiresAt).toBe(new Date(accounts.clock.now() + 12 * 60 * MINUTE).toISOString())
  })

  it('when its own application revokes it, not when another one does', () => {
    const { handle } = handleFor('mirel')
    delegations.revoke(handle, 'page')
    // `page` is told "revoked" about a handle that is still active for `mirel`, so the answer
    // doesn't give away that the handle exists.
    expect([reasonOf(handle, 'page'), reasonOf(handle, 'mirel')]).toEqual(['revoked', 'active'])
    delegations.revoke(handle, 'mirel')
    expect(reasonOf(handle, 'mirel')).toBe('revoked')
  })
})

describe('nothing is kept', () => {
  const TABLES = ['v1_delegations', 'v1_codes', 'v1_parent_ids']
  const rows = () => TABLES.map((table) => query(accounts.db, `SELECT 1 FROM ${table}`).all().length)
  // The second `authorise` deletes the code that the first exchange consumed, which leaves one
  // live code, one handle and one session id.
  beforeEach(() => {
    handleFor('mirel')
    authorise('mirel')
  })

  it('of what has run out', () => {
    // Nothing has run out yet, so this first pass must leave every row in place.
    deleteExpiredDelegations(accounts.db, accounts.clock.now())
    expect(rows()).toEqual([1, 1, 1])
    accounts.clock.advance(30 * DAY)
    // The session row goes as well, so that nothing is left for the session id to belong to.
    accounts.db.exec('DELETE FROM account_sessions')
    deleteExpiredDelegations(accounts.db, accounts.clock.now())
    expect(rows()).toEqual([0, 0, 0])
  })

  it('of an account that is deleted', async () => {
    const { sessionToken } = await accounts.signUp('eve@example.org')
    handleFor('page', sessionToken)
    // The other account's code is consumed but stays in the table until the next one is issued, so
    // codes count two as well.
    expect(rows()).toEqual([2, 2, 2])
    runSteps(accountSteps.deletion, accounts.db, accountId, accounts.clock.now())
    // What remains are the rows of the other account, which shows that the deletion keeps to the
    // one it was given.
    expect(rows()).toEqual([1, 1, 1])
  })
})
