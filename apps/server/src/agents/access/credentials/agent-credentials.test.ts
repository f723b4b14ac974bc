/*
 * Tests the life of agent credentials against a database with two accounts and a clock that moves
 * only when told to. `issue` makes a credential for an agent name, and the tests then use,
 * replace, revoke or outlive it and read the result back through `agents`. Credentials of one name
 * share an install, known by its `agentUid`, as long as one of them is live. Several tests compare
 * stored rows or lists before and after, to show that a refused or unrelated action changed
 * nothing.
 */
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { anAccountService, refusal } from '../../../accounts/test/an-account-service.ts'
import { query } from '../../../database/query.ts'
import { immediate } from '../../../database/transaction.ts'
import type { AccountSession } from '../../../http/callers.ts'
import { AgentCredentials } from './agent-credentials.ts'
import { createRevocation } from './revocation.ts'

const HOUR = 60 * 60_000
const DAY = 24 * HOUR
const UNAUTHORISED = '401 unauthorised: unauthorised'
const EXPIRED = '401 credential_expired: this agent credential has expired'

let accounts: ReturnType<typeof anAccountService>
/**
 * Some tests put their own instance here, over the same database, to switch issuing off or to fix
 * the random bytes. `issue` picks up whichever is current.
 */
let agents: AgentCredentials
let ada: AccountSession
let eve: AccountSession
beforeEach(async () => {
  accounts = anAccountService()
  agents = accounts.service.agentCredentials
  ada = accounts.sessionOf(await accounts.signUp('ada@example.org'))
  eve = accounts.sessionOf(await accounts.signUp('eve@example.org'))
})
afterEach(() => accounts.close())

/**
 * A valid request unless `over` changes it. A field given as `undefined` takes the default away,
 * which is how the case without an agent is made.
 */
const issue = (over: object = {}, session = ada) =>
  agents.issue(session, { agentId: 'worker', label: 'Laptop', channel: 'cli', ...over })

describe('a new credential', () => {
  it('is shown once, and proves who the agent is', () => {
    const { credential, record } = issue({ channel: 'mcp', expiresInDays: 1 })
    expect(credential).toMatch(/^ota_[a-z2-7]{26}_[A-Za-z0-9_-]{43}$/)
    // Compares the whole record, so a field added to it has to be added here too.
    expect(record).toEqual({
      credentialId: credential.slice(4, 30),
      agentId: 'worker',
      agentUid: expect.stringMatching(/^agt_[a-z2-7]{26}$/),
      label: 'Laptop',
      channel: 'mcp',
      status: 'active',
      createdAt: '2026-01-15T12:00:00.000Z',
      expiresAt: '2026-01-16T12:00:00.000Z',
      revokedAt: null,
      replacesId: null,
      overlapUntil: null,
      lastUsedAt: null,
      lastUsedChannel: null,
    })
    const { credentialId, agentId, agentUid, channel } = record
    const identity = { credentialId, accountId: ada.accountId, agentId, agentUid, channel }
    expect(agents.authenticate(credential)).toEqual(identity)
    // `identify` gives the same identity and also says whether the credential still works.
    expect(agents.identify(credential)).toEqual({ ...identity, live: true })

    const stored = query<object>(accounts.db, 'SELECT * FROM v1_agent_credentials').get()!
    // The secret starts at 31, after four characters of prefix, 26 of id and one underscore.
    const secret = credential.slice(31)
    expect(JSON.stringify(Object.values(stored))).not.toContain(secret)
    expect(JSON.stringify(agents.list(ada))).not.toContain(secret)
  })

  // The id's 26 characters hold 130 bits for 16 bytes, and the secret's 43 hold 258 for 32 bytes,
  // so each has two spare bits at its end. A final `b` or `B` has the value 1 and sets one of
  // them. A lenient decoder would drop that bit and accept a second spelling of the same
  // credential.
  it.each([
    ['another secret', (credential: string) => credential.slice(0, -43) + 'A'.repeat(43)],
    ['another id', (credential: string) => `ota_${'a'.repeat(26)}${credential.slice(30)}`],
    ['other bits behind the id', (credential: string) => `${credential.slice(0, 29)}b${credential.slice(30)}`],
    ['other bits behind the secret', (credential: string) => `${credential.slice(0, -1)}B`],
    ['more text', (credential: string) => credential + 'A'.repeat(60)],
    ['a line break', (credential: string) => `${credential}\n`],
    ['the form of a hosted token', () => `ota_oauth_${'A'.repeat(43)}`],
  ])('is not recognised with %s', (_about, changed) => {
    const { credential } = issue()
    expect(refusal(() => agents.authenticate(changed(credential)))).toBe(UNAUTHORISED)
    expect(refusal(() => agents.identify(changed(credential)))).toBe(UNAUTHORISED)
  })

  it('is not recognised when its stored digest is damaged', () => {
    const { credential } = issue()
    // One byte is shorter than any real digest. Node's `timingSafeEqual` throws on unequal
    // lengths, so a damaged row has to end in the ordinary refusal and not in an error of that
    // kind.
    accounts.db.exec("UPDATE v1_agent_credentials SET secret_hash = x'00'")
    expect(refusal(() => agents.authenticate(credential))).toBe(UNAUTHORISED)
  })

  // The numbers lie just outside their ranges: 0 and 91 days, 81 characters, 25 hours, 25
  // characters of an id. The overlap of 25 hours comes with an id that nobody has, and its message
  // shows that the fields are checked before the old credential is looked up.
  it.each([
    ['no agent', { agentId: undefined }, 'agentId must be an opaque id'],
    ['an agent name with a space', { agentId: 'my worker' }, 'agentId must be an opaque id'],
    ['a number for a label', { label: 7 }, 'label must be 1-80 printable characters'],
    ['an empty label', { label: '' }, 'label must be 1-80 printable characters'],
    ['a label that is too long', { label: 'a'.repeat(81) }, 'label must be 1-80 printable characters'],
    ['a label that ends in a space', { label: 'Laptop\u00a0' }, 'label must be 1-80 printable characters'],
    ['a label of two lines', { label: 'a\nb' }, 'label must be 1-80 printable characters'],
    ['an unknown channel', { channel: 'machine' }, 'channel must be one of cli, mcp, extension'],
    ['no lifetime', { expiresInDays: 0 }, 'expiresInDays must be 1-90'],
    ['a lifetime that is too long', { expiresInDays: 91 }, 'expiresInDays must be 1-90'],
    ['a lifetime as a text', { expiresInDays: '30' }, 'expiresInDays must be 1-90'],
    ['an overlap with nothing', { overlapHours: 1 }, 'overlapHours needs replaces'],
    ['an overlap that is too long', { replaces: 'a'.repeat(26), overlapHours: 25 }, 'overlapHours must be 0-24'],
    ['half an id to replace', { replaces: 'a'.repeat(25) }, 'replaces must be a credential id'],
    ['an id to replace that nobody has', { replaces: 'a'.repeat(26) }, 'replaces is not one of your credentials'],
  ])('is refused with %s', (_about, over, message) => {
    expect(refusal(() => issue(over))).toBe(message)
    // A refused request must not leave a credential behind.
    expect(agents.list(ada)).toEqual([])
  })

  it('needs somebody who has just signed in, and a server that allows it', () => {
    const old = { ...ada, fresh: false }
    // The agent name is wrong as well, yet the answer is about the sign-in, so freshness is
    // checked before the fields.
    expect(refusal(() => issue({ agentId: '' }, old))).toBe(
      '401 reauth_required: sign in again to create an agent credential',
    )
    // With issuing switched off, the same old session gets the other answer. The switch therefore
    // comes before freshness.
    agents = new AgentCredentials(accounts.db, { issueEnabled: false })
    expect(refusal(() => issue({}, old))).toBe(
      "403 agent_credentials_unavailable: agent credentials aren't available yet",
    )
  })

  it('gets another id when the first one is taken, and after four such ids nothing is stored', () => {
    // Each number fills the 16 bytes of one id. The first `issue` takes two of them, the second
    // meets the taken 1 and then gets 2, and the third meets 1 four times.
    const ids = [1, 1, 1, 2, 1, 1, 1, 1]
    // Requests of another size, such as the secret's, get sevens and use up no number. Once the
    // list is empty an id of zeros follows, which is unused, so a fifth try would succeed and fail
    // the test.
    const random = (size: number) => new Uint8Array(size).fill(size === 16 ? (ids.shift() ?? 0) : 7)
    agents = new AgentCredentials(accounts.db, { now: accounts.clock.now, random })
    const { agentUid } = issue().record // draws an id for the install too
    // Bytes of value 2 begin with the bits 00000 01000 00001, which base32 writes as `aib`.
    expect(issue().record).toMatchObject({ agentUid, credentialId: expect.stringMatching(/^aib/) })
    const before = agents.list(ada)
    const [last] = before
    expect(() => issue({ replaces: last!.credentialId })).toThrow('no unused id')
    // The old credential was about to be replaced. Its overlap must be as unset as before, since
    // no successor exists.
    expect(agents.list(ada)).toEqual(before)
  })
})

/**
 * Knows `agents` only through the shared database, so `agents` has to find the stop there.
 */
const stopAll = () => createRevocation(accounts.db).stopAll(ada.accountId, accounts.clock.now())

describe('a credential', () => {
  // Each of these happens a minute after the credential was issued, except that time may pass.
  it.each([
    ['its owner revokes it', 'revoked', UNAUTHORISED, (id: string) => agents.revoke(ada, id)],
    [
      'it revokes itself',
      'revoked',
      UNAUTHORISED,
      (credentialId: string) => agents.revokeSelf({ credentialId, userId: ada.accountId }),
    ],
    ['all agents are stopped', 'revoked', UNAUTHORISED, () => stopAll()],
    ['it is replaced at once', 'replaced', UNAUTHORISED, (replaces: string) => issue({ replaces, overlapHours: 0 })],
    ['its lifetime is over', 'expired', EXPIRED, () => accounts.clock.advance(30 * DAY)],
    [
      'its lifetime is over, and then it is revoked',
      'revoked',
      UNAUTHORISED,
      (id: string) => {
        accounts.clock.advance(30 * DAY)
        // Revoking also works after expiry and outranks it. The status becomes `revoked`, and the
        // refusal no longer says that the credential has expired.
        agents.revoke(ada, id)
      },
    ],
  ])('no longer works when %s', (_about, status, message, end) => {
    const { credential, record } = issue()
    const { credentialId, agentUid } = record
    accounts.clock.advance(1)
    expect(agents.isLive(credentialId)).toBe(true)
    expect(agents.find(credentialId)).toMatchObject({ credentialId })
    expect(agents.liveAgentUids(ada.accountId)).toEqual([agentUid])

    end(credentialId)
    // Only expiry has a message of its own. The other endings read the same as an unknown
    // credential.
    expect(refusal(() => agents.authenticate(credential))).toBe(message)
    expect(refusal(() => agents.assertLive(credentialId))).toBe(message)
    expect(agents.isLive(credentialId)).toBe(false)
    expect(agents.find(credentialId)).toBeNull()
    // `identify` still recognises a credential that has ended, where `authenticate` throws.
    expect(agents.identify(credential)).toMatchObject({ credentialId, live: false })
    expect(agents.list(ada).find((one) => one.credentialId === credentialId)).toMatchObject({ status })
    // Only the replacement leaves an active credential behind. In the other cases this list is
    // empty, and no live install may remain.
    const successors = agents.list(ada).filter((one) => one.status === 'active')
    expect(agents.liveAgentUids(ada.accountId, 'worker')).toEqual(successors.map((one) => one.agentUid))
  })

  it('that is gone doesn’t work', () => {
    expect(agents.isLive('gone')).toBe(false)
    expect(agents.find('gone')).toBeNull()
    expect(refusal(() => agents.assertLive('gone'))).toBe(UNAUTHORISED)
    // Noting a use is a side matter, so an unknown id is passed over without an error.
    expect(() => agents.noteUse('gone')).not.toThrow()
  })

  it('records its last use to the minute', () => {
    // SQLite counts the rows changed over this connection. An equal count means that nothing was
    // written, not even the same value again.
    const writes = () => query<{ count: number }>(accounts.db, 'SELECT total_changes() AS count').get()!.count
    const { credential } = issue()
    // 12:01:30 is stored as 12:01:00. The next step leads to 12:01:59.999, still the same minute,
    // so neither call writes. One more millisecond reaches 12:02:00 and brings the next write.
    accounts.clock.advance(90_000)
    agents.authenticate(credential)
    accounts.clock.advance(29_999)
    const before = writes()
    agents.identify(credential)
    agents.authenticate(credential)
    expect(writes()).toBe(before)
    expect(agents.list(ada)).toMatchObject([{ lastUsedAt: '2026-01-15T12:01:00.000Z', lastUsedChannel: 'cli' }])
    accounts.clock.advance(1)
    agents.authenticate(credential)
    expect(agents.list(ada)).toMatchObject([{ lastUsedAt: '2026-01-15T12:02:00.000Z' }])
  })

  it('still proves who the agent is when the disk takes no more', () => {
    const { credential, record } = issue()
    // SQLite now refuses every write. This first use would be recorded, and failing to do so must
    // not cost the agent its access.
    accounts.db.exec('PRAGMA query_only = true')
    expect(agents.authenticate(credential)).toMatchObject({ credentialId: record.credentialId })
  })

  it('is revoked once, by its own account, after a new sign-in', () => {
    const { credentialId } = issue().record
    // For another account the credential doesn't seem to exist: `revoke` answers null,
    // `revokeSelf` stays silent, and the credential lives on.
    expect(agents.revoke(eve, credentialId)).toBeNull()
    agents.revokeSelf({ credentialId, userId: eve.accountId })
    expect(agents.isLive(credentialId)).toBe(true)
    expect(refusal(() => agents.revoke({ ...ada, fresh: false }, credentialId))).toBe(
      '401 reauth_required: sign in again to revoke an agent credential',
    )
    // An id can't end in `b`, because that sets a spare bit. It is called malformed before anybody
    // looks for it.
    expect(refusal(() => agents.revoke(ada, `${credentialId.slice(0, -1)}b`))).toBe('credential id is malformed')

    const revoked = agents.revoke(ada, credentialId)
    expect(revoked).toMatchObject({ status: 'revoked', revokedAt: '2026-01-15T12:00:00.000Z' })
    accounts.clock.advance(DAY)
    // Revoking again a day later returns the first record, with the original time of revocation.
    expect(agents.revoke(ada, credentialId)).toEqual(revoked)
  })
})

describe('replacing a credential', () => {
  it('keeps the install, and lets both work for a while', () => {
    const first = issue()
    const { credentialId: replaces, agentUid } = first.record
    const second = issue({ replaces, overlapHours: 2 })
    expect(second.record).toMatchObject({ agentUid, replacesId: replaces })
    // The old credential still works during its overlap but can have only one successor.
    expect(refusal(() => issue({ replaces }))).toBe('replaces has already been replaced')

    // The overlap excludes its last instant: one millisecond before two hours the old credential
    // works, at exactly two hours it doesn't.
    accounts.clock.advance(2 * HOUR - 1)
    expect(agents.authenticate(first.credential)).toMatchObject({ agentUid })
    accounts.clock.advance(1)
    expect(refusal(() => agents.authenticate(first.credential))).toBe(UNAUTHORISED)
    expect(agents.authenticate(second.credential)).toMatchObject({ agentUid })
    // It has been replaced and has also ended. Being no longer live is reported first.
    expect(refusal(() => issue({ replaces }))).toBe('replaces is no longer live')
  })

  it('never makes the old one live longer', () => {
    const { credential, record } = issue({ expiresInDays: 1 })
    // One hour of life is left. The overlap that applies when none is asked for would last at
    // least that long, so it is cut to the expiry.
    accounts.clock.advance(DAY - HOUR)
    issue({ replaces: record.credentialId })
    // The list has the newest first, so the replaced credential is the last.
    expect(agents.list(ada).at(-1)).toMatchObject({ status: 'active', overlapUntil: record.expiresAt })
    accounts.clock.advance(HOUR)
    expect(refusal(() => agents.authenticate(credential))).toBe(UNAUTHORISED)
  })

  it("takes neither another agent's nor another account's", () => {
    const { credentialId: replaces } = issue().record
    expect(refusal(() => issue({ replaces, agentId: 'helper' }))).toBe('replaces belongs to a different agent')
    expect(refusal(() => issue({ replaces }, eve))).toBe('replaces is not one of your credentials')
    // Both refusals came before the old credential was given an end.
    expect(agents.list(ada)).toMatchObject([{ overlapUntil: null }])
  })
})

describe('an install', () => {
  it('gets further credentials of its name while one works, and after that another install begins', () => {
    // The first ends after one day and the second after two. When the third is issued, the second
    // is still live and keeps the install going. A day later both the second and the third have
    // ended, so the next credential starts a new install.
    const first = issue({ expiresInDays: 1 }).record
    const second = issue({ expiresInDays: 2 }).record
    const helper = issue({ agentId: 'helper' }).record
    expect(second.agentUid).toBe(first.agentUid)
    expect(helper.agentUid).not.toBe(first.agentUid)
    accounts.clock.advance(DAY)
    expect(issue({ expiresInDays: 1 }).record.agentUid).toBe(first.agentUid)

    accounts.clock.advance(DAY)
    const later = issue().record
    expect(later.agentUid).not.toBe(first.agentUid)
    // Ended installs stay on record, oldest first, while `liveAgentUids` leaves them out.
    expect(agents.installsOf(ada.accountId, 'worker')).toEqual([first.agentUid, later.agentUid])
    expect(agents.liveAgentUids(ada.accountId, 'worker')).toEqual([later.agentUid])
    // Sorted on both sides because the order across agent names doesn't matter here.
    expect(agents.liveAgentUids(ada.accountId).sort()).toEqual([helper.agentUid, later.agentUid].sort())
    expect(agents.installsOf(eve.accountId, 'worker')).toEqual([])
  })

  it('keeps a grant that it touched first', () => {
    const { accountId } = ada
    expect(agents.grantBoundTo(accountId, 'grant')).toBeNull()
    // Without an install there is nothing to bind, and the grant stays free for the next caller.
    expect(agents.bindGrant(accountId, 'grant', null)).toBe(false)
    expect(agents.bindGrant(accountId, 'grant', 'agt_1')).toBe(true)
    // The first install keeps the grant. Another one is refused, while asking again for the same
    // one succeeds.
    expect(agents.bindGrant(accountId, 'grant', 'agt_2')).toBe(false)
    expect(agents.bindGrant(accountId, 'grant', 'agt_1')).toBe(true)
    expect(agents.grantBoundTo(accountId, 'grant')).toBe('agt_1')
    // Bindings belong to an account, so the same grant id can be bound separately in another.
    expect(agents.bindGrant(eve.accountId, 'grant', 'agt_2')).toBe(true)
    expect(agents.grantBoundTo(accountId, 'grant')).toBe('agt_1')
    // With a full disk agents can still read what they may.
    accounts.db.exec('PRAGMA query_only = true')
    expect(agents.bindGrant(accountId, 'grant', 'agt_1')).toBe(true)
  })
})

it('what happens to one credential or install changes no other', () => {
  // One bystander shares the account and the other shares the agent name, so a statement that
  // filters by only one of the two would touch a row here.
  const others = [issue({ agentId: 'helper' }), issue({}, eve)].map(({ record }) => record.agentUid)
  // Takes whole rows from both tables, so that a change to any column shows.
  const stateOfOthers = () =>
    ['v1_agent_credentials', 'v1_agents'].flatMap((table) =>
      query<object>(accounts.db, `SELECT * FROM ${table} WHERE agent_uid IN (?, ?)`).all(...others),
    )
  const before = stateOfOthers()

  const { credential, record } = issue({ expiresInDays: 1 })
  agents.authenticate(credential)
  // The successor also lasts one day. After the clock moves on no credential of this install is
  // live, so the next one begins another install and the old one counts as retired.
  issue({ replaces: record.credentialId, expiresInDays: 1 })
  agents.revoke(ada, record.credentialId)
  accounts.clock.advance(DAY)
  const { agentUid } = issue().record
  expect(agents.install(ada.accountId, record.agentUid)).toMatchObject({ isRetired: true })
  expect(issue().record.agentUid).toBe(agentUid)

  expect(stateOfOthers()).toEqual(before)
  // Leaves out the first bystander, which belongs to the other account.
  expect(agents.list(eve).map((one) => one.agentUid)).toEqual(others.slice(1))
  expect(agents.liveAgentUids(eve.accountId)).toEqual(others.slice(1))
  expect([...agents.installNames(eve.accountId).keys()]).toEqual(others.slice(1))
  expect(agents.install(eve.accountId, agentUid)).toBeNull()
})

it('stopping all agents ends every credential of one account, and later ones work', () => {
  const before = [issue({ expiresInDays: 1 }), issue({ agentId: 'helper' })]
  const others = issue({}, eve)
  // Already revoked, so the stop below doesn't count it again.
  agents.revoke(ada, issue().record.credentialId)
  accounts.clock.advance(DAY)
  // The expired one was never revoked, so it counts.
  expect(stopAll()).toBe(2)
  for (const { credential } of before) expect(refusal(() => agents.authenticate(credential))).toBe(UNAUTHORISED)
  expect(agents.authenticate(others.credential)).toMatchObject({ accountId: eve.accountId })
  // The clock has not moved since the stop, yet this credential works. The test below has one
  // issued at the same instant but before the stop, and it must be dead. Comparing times alone
  // couldn't tell the two apart.
  expect(agents.authenticate(issue().credential)).toMatchObject({ accountId: ada.accountId })
  expect(agents.authenticate(issue({}, eve).credential)).toMatchObject({ accountId: eve.accountId })
})

it('what was issued before a stop stays dead, even if it was never revoked', () => {
  const { credential } = issue()
  stopAll()
  // Takes the mark off the credential itself, so that only what the stop recorded elsewhere can
  // still refuse it.
  accounts.db.exec('UPDATE v1_agent_credentials SET revoked_at = NULL')
  expect(refusal(() => agents.authenticate(credential))).toBe(UNAUTHORISED)
  expect(agents.liveAgentUids(ada.accountId)).toEqual([])
})

it('a refused credential leaves no trace in the transaction of its caller', () => {
  const { credentialId: replaces } = issue().record
  // Makes the insert of the new credential fail. `ABORT` undoes that one statement and leaves the
  // transaction open, along with anything written before it.
  accounts.db.exec(`
    CREATE TEMP TRIGGER full BEFORE INSERT ON main.v1_agent_credentials BEGIN SELECT RAISE(ABORT, 'disk full'); END`)
  // The error is caught inside the caller's transaction, which then commits. `issue` has to take
  // back its own changes, or the old credential would keep an end without having a successor.
  immediate(accounts.db, () => expect(() => issue({ replaces })).toThrow('disk full'))
  expect(agents.list(ada)).toMatchObject([{ overlapUntil: null }])
})
