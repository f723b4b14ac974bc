/*
 * Runs the company operations against a fresh account service and database for each test, with one
 * company that Olga founded. The helpers follow the real path: an invitation is sent, its token is
 * read from the outbox, and the token is accepted. Refusals are turned into short strings, so that
 * tables can state who may do what. Time moves only when a test advances the clock, which lets the
 * tests hit expiry and rate limits to the millisecond.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { MailOutage } from '../../accounts/mail/mailer.ts'
import { anAccountService } from '../../accounts/test/an-account-service.ts'
import { query } from '../../database/query.ts'
import type { AuthorityError } from '../common/authority-error.ts'
import type { CompanyRole } from './company-records.ts'
import { createOrgs, type Orgs } from './orgs.ts'

const MINUTE = 60_000
const DAY = 24 * 60 * MINUTE
const ORIGIN = 'https://accounts.example'

let accounts: ReturnType<typeof anAccountService>
let orgs: Orgs
/** A company that Olga owns. */
let org: string
// Founding the company writes the first event, so the event lists below begin with `olga created`.
beforeEach(() => {
  accounts = anAccountService()
  orgs = createOrgs(accounts.service)
  org = orgs.create('olga', 'Harbour').id
})
afterEach(() => accounts.close())

const addressOf = (account: string) => `${account}@example.org`

/** Returns the token that was mailed. */
async function invite(account: string, role: CompanyRole = 'member', company = org, actor = 'olga') {
  // A refused invitation rejects here, before the outbox is read, so the caller sees the refusal
  // itself.
  await orgs.invite(company, actor, addressOf(account), role, ORIGIN)
  const [, token = ''] = accounts.outbox.latest(addressOf(account))!.text.split('/companies/join#')
  return token
}
/**
 * Throws at once instead of returning a promise, so tests of a refusal wrap the call in a
 * function. The shared default for `ip` makes attempts count against one address.
 */
const accept = (account: string, token: string, ip = 'here') =>
  orgs.accept({ account, email: addressOf(account), token, ip })

async function join(account: string, role: CompanyRole) {
  // An invitation can't carry the role of owner, so a future owner comes in as admin and is raised
  // by Olga afterwards. The returned answer is the one from accepting, before that change.
  const joined = accept(account, await invite(account, role === 'owner' ? 'admin' : role))
  if (role === 'owner') orgs.change(org, 'olga', account, role)
  return joined
}

/** Returns the code of a refusal, else "accepted". */
async function outcome(work: () => unknown) {
  // Awaiting inside the `try` catches both a direct throw and a rejected promise. Errors without a
  // `code`, such as `ValidationError`, are told apart by their name.
  try {
    await work()
    return 'accepted'
  } catch (error) {
    return (error as AuthorityError).code ?? (error as Error).name
  }
}
/**
 * Ordered by `rowid`, which follows insertion here. The event ids are random, and events written
 * while the clock stands still share the same time.
 */
const events = () =>
  query<{ event: string }>(
    accounts.db,
    "SELECT actor_account_id || ' ' || action AS event FROM org_events ORDER BY rowid",
  )
    .all()
    .map(({ event }) => event)

describe('in a company with owners, admins and a member', () => {
  // Runs after the outer setup, which leaves Olga and Otto as owners, Anna and Adam as admins and
  // Mia as member.
  beforeEach(async () => {
    await join('otto', 'owner')
    await join('anna', 'admin')
    await join('adam', 'admin')
    await join('mia', 'member')
  })

  // The table is built before any setup has run, when `org` is still unset. Wrapping each case in
  // a function delays reading it until the test runs.
  it.each<[string, string, () => unknown]>([
    ['an outsider sees nothing', 'org_not_found', () => orgs.detail(org, 'eve')],
    ['an outsider invites nobody', 'org_not_found', () => invite('ida', 'member', org, 'eve')],
    ['a member does not see who belongs', 'forbidden', () => orgs.detail(org, 'mia')],
    ['a member invites nobody', 'forbidden', () => invite('ida', 'member', org, 'mia')],
    ['a member removes nobody', 'forbidden', () => orgs.remove(org, 'mia', 'anna')],
    ['a member does not rise by themselves', 'forbidden', () => orgs.change(org, 'mia', 'mia', 'admin')],
    ['a member may leave', 'accepted', () => orgs.remove(org, 'mia', 'mia')],
    ['an admin does not rename', 'forbidden', () => orgs.rename(org, 'anna', 'Port')],
    ['an admin does not delete', 'forbidden', () => orgs.delete(org, 'anna')],
    ['an admin changes no owner', 'forbidden', () => orgs.change(org, 'anna', 'otto', 'member')],
    ['an admin makes no owner', 'forbidden', () => orgs.change(org, 'anna', 'anna', 'owner')],
    ['an admin removes no owner', 'forbidden', () => orgs.remove(org, 'anna', 'otto')],
    ['an admin may remove another', 'accepted', () => orgs.remove(org, 'anna', 'adam')],
    ['an admin may step down', 'accepted', () => orgs.change(org, 'anna', 'anna', 'member')],
    ['an admin may invite', 'accepted', () => invite('ida', 'admin', org, 'anna')],
    ['an owner may remove another', 'accepted', () => orgs.remove(org, 'otto', 'olga')],
    ['an owner gives no unknown role', 'forbidden', () => orgs.change(org, 'olga', 'mia', 'king')],
    ['an owner changes nobody from elsewhere', 'org_not_found', () => orgs.change(org, 'olga', 'eve', 'admin')],
    ['an owner removes nobody from elsewhere', 'org_not_found', () => orgs.remove(org, 'olga', 'eve')],
  ])('%s', async (_about, expected, work) => {
    expect(await outcome(work)).toBe(expected)
  })

  it('the last owner can neither step down nor leave, but can delete the company', async () => {
    // With Otto an admin, Olga is the only owner left.
    orgs.change(org, 'olga', 'otto', 'admin')
    expect(await outcome(() => orgs.change(org, 'olga', 'olga', 'admin'))).toBe('last_owner')
    expect(await outcome(() => orgs.remove(org, 'olga', 'olga'))).toBe('last_owner')
    // Neither refused change touched her membership.
    expect(orgs.list('olga')).toEqual([{ id: org, name: 'Harbour', role: 'owner' }])

    // Sent before the deletion, to show that a token already mailed stops working with the
    // company.
    const token = await invite('ida')
    orgs.delete(org, 'olga')
    expect(['olga', 'mia'].flatMap((account) => orgs.list(account))).toEqual([])
    // A former owner gets the same answer as somebody who never belonged.
    expect(await outcome(() => orgs.detail(org, 'olga'))).toBe('org_not_found')
    expect(await outcome(() => accept('ida', token))).toBe('org_not_found')
  })
})

it('every change of a membership raises its generation, and rejoining keeps the first time of joining', async () => {
  const { now, advance } = accounts.clock
  const joinedAt = now()
  expect(await join('mia', 'member')).toEqual({ ok: true, orgId: org, role: 'member', generation: 1 })
  // Moves the clock so that the first time of joining differs from the time of rejoining.
  advance(DAY)
  expect(orgs.change(org, 'olga', 'mia', 'member')).toEqual({ accountId: 'mia', role: 'member', generation: 2 })
  orgs.remove(org, 'mia', 'mia')
  // Joining gives generation 1, the change to the same role 2, leaving 3 and rejoining 4.
  expect(await join('mia', 'admin')).toMatchObject({ role: 'admin', generation: 4 })
  expect(orgs.detail(org, 'olga').members).toContainEqual({
    accountId: 'mia',
    email: null,
    role: 'admin',
    generation: 4,
    joinedAt,
  })
  expect(events()).toEqual([
    'olga created',
    'olga invite_created',
    'mia invite_accepted',
    'olga role_changed',
    'mia member_left',
    'olga invite_created',
    'mia invite_accepted',
  ])
})

describe('an invitation', () => {
  it('lets in the person that it was sent to, once', async () => {
    const token = await invite('ida')
    // A refusal for the wrong address doesn't use up the token: Ida still gets in with it below.
    expect(await outcome(() => accept('eve', token))).toBe('invite_email_mismatch')
    // A second invitation to the same address is allowed and leaves the first one valid.
    const second = await invite('ida')
    // The account's address is put in lower case before it is compared, so the capitals don't
    // matter.
    expect(orgs.accept({ account: 'ida', email: 'Ida@Example.org', token, ip: 'here' })).toMatchObject({ ok: true })
    expect(await outcome(() => accept('ida', token))).toBe('org_not_found')
    // This token is still pending, so the refusal comes from the membership that Ida already has.
    expect(await outcome(() => accept('ida', second))).toBe('already_member')
  })

  it('holds for a week, unless it is cancelled', async () => {
    const [late, cancelled] = [await invite('ida'), await invite('ivo')]
    const { invites } = orgs.detail(org, 'olga')
    // Both invitations have the same creation time and random ids, so their order isn't fixed and
    // the addresses are sorted.
    expect(invites.map(({ email }) => email).toSorted()).toEqual(['ida@example.org', 'ivo@example.org'])
    const idOf = (account: string) => invites.find(({ email }) => email === addressOf(account))!.id

    // Eve passes the role check as owner of her own company. What stops her is that the invitation
    // has to belong to the company named.
    const other = orgs.create('eve', 'Elsewhere').id
    expect(await outcome(() => orgs.cancelInvite(other, 'eve', idOf('ivo')))).toBe('org_not_found')
    orgs.cancelInvite(org, 'olga', idOf('ivo'))
    expect(await outcome(() => accept('ivo', cancelled))).toBe('org_not_found')

    // Now equals `expires_at` exactly, and an invitation needs a later expiry to count as pending.
    accounts.clock.advance(7 * DAY)
    expect(orgs.detail(org, 'olga').invites).toEqual([])
    expect(await outcome(() => accept('ida', late))).toBe('org_not_found')
    // Cancelling looks only at whether the invitation was accepted or revoked, so an expired one
    // can be cancelled, but just once.
    expect(await outcome(() => orgs.cancelInvite(org, 'olga', idOf('ida')))).toBe('accepted')
    expect(await outcome(() => orgs.cancelInvite(org, 'olga', idOf('ida')))).toBe('org_not_found')
  })

  it('that could not be mailed is revoked', async () => {
    // Fails a single send, after the invitation has been stored.
    vi.spyOn(accounts.outbox, 'send').mockRejectedValueOnce(new Error('no mail today'))
    await expect(invite('ida')).rejects.toThrow('no mail today')
    expect(orgs.detail(org, 'olga').invites).toEqual([])
    // The invitation was committed before the mail was tried, so the record keeps both its
    // creation and its revocation.
    expect(events()).toEqual(['olga created', 'olga invite_created', 'olga invite_revoked'])
  })

  it('is forgotten thirty days after its end', async () => {
    accept('ida', await invite('ida'))
    await invite('ivo')
    // Passes a later time to the purge instead of moving the clock. Each call really deletes, so
    // the counts depend on the order of the times.
    const purgedAfter = (ms: number) => orgs.purgeEndedInvites(accounts.clock.now() + ms)
    // Ida's invitation ended when she accepted it, so it goes at day 30. Ivo's ends by expiring on
    // day 7 and goes at day 37. One millisecond earlier, neither is deleted.
    const times = [30 * DAY - 1, 30 * DAY, 37 * DAY - 1, 37 * DAY]
    expect(times.map(purgedAfter)).toEqual([0, 1, 0, 1])
  })

  it.each([
    ['an owner', 'ida@example.org', 'owner'],
    ['no role', 'ida@example.org', undefined],
    ['a space before the address', ' ida@example.org', 'member'],
    ['two addresses', 'ida@example.org,eve@example.org', 'member'],
    ['an address of 255 characters', `${'i'.repeat(243)}@example.org`, 'member'],
    ['no address', null, 'member'],
  ])('with %s is refused', async (_about, email, role) => {
    expect(await outcome(() => orgs.invite(org, 'olga', email, role, ORIGIN))).toBe('ValidationError')
  })
})

// `trim` doesn't remove a zero character, so that name reaches the separate check for it.
it.each([
  ['one letter', 'a', 'accepted'],
  ['80 letters between spaces', ` ${'a'.repeat(80)} `, 'accepted'],
  ['81 letters', 'a'.repeat(81), 'ValidationError'],
  ['spaces only', '   ', 'ValidationError'],
  ['a zero character', '\0Harbour', 'ValidationError'],
  ['a number', 7, 'ValidationError'],
])('a company name of %s is %s', async (_about, name, expected) => {
  expect(await outcome(() => orgs.create('olga', name))).toBe(expected)
  expect(await outcome(() => orgs.rename(org, 'olga', name))).toBe(expected)
})

it('nobody belongs to more than fifty companies', async () => {
  // Invited before the limit is reached, so the same token can be tried on both sides of it.
  const token = await invite('ida')
  const companies = Array.from({ length: 50 }, () => orgs.create('ida', 'One of many').id)
  expect(await outcome(() => orgs.create('ida', 'One too many'))).toBe('org_limit')
  expect(await outcome(() => accept('ida', token))).toBe('org_limit')
  // Deleting a company ends its memberships, which frees a place. The token still works, because
  // the refused attempt didn't mark the invitation as accepted.
  orgs.delete(companies[0]!, 'ida')
  expect(await outcome(() => accept('ida', token))).toBe('accepted')
})

describe('attempts are limited', () => {
  // Like `outcome`, but also gives the seconds to wait.
  const refusal = async (work: () => unknown) => {
    try {
      await work()
    } catch (error) {
      const { code, retryAfterSeconds } = error as AuthorityError
      return [code, retryAfterSeconds]
    }
    return 'accepted'
  }

  it('for accepting, ten in a quarter of an hour, with a valid token too', async () => {
    const token = await invite('ida')
    // Attempts are counted before the token is looked up, so wrong tokens use up the limit.
    for (let n = 0; n < 10; n++) expect(await outcome(() => accept('ida', 'wrong'))).toBe('org_not_found')
    // 5 minutes and 1 millisecond have passed, so 599.999 seconds of the quarter hour remain,
    // reported as 600. The next advance brings the total to exactly 15 minutes, when accepting
    // works again.
    accounts.clock.advance(5 * MINUTE + 1)
    expect(await refusal(() => accept('ida', token))).toEqual(['rate_limited', 600])
    accounts.clock.advance(10 * MINUTE - 1)
    expect(await refusal(() => accept('ida', token))).toBe('accepted')
  })

  it('for accepting from one address, thirty', async () => {
    // A new account each time keeps the limit per account out of play, so only the shared address
    // fills up.
    for (let n = 0; n < 30; n++) expect(await outcome(() => accept(`guest-${n}`, 'wrong'))).toBe('org_not_found')
    expect(await outcome(() => accept('guest-30', 'wrong'))).toBe('rate_limited')
    expect(await outcome(() => accept('guest-30', 'wrong', 'elsewhere'))).toBe('org_not_found')
  })

  it('for inviting, twenty an hour, and attempts of outsiders do not count', async () => {
    for (let n = 0; n < 20; n++) await invite('ida')
    // The clock hasn't moved since the first invitation, so the whole hour is still to wait.
    expect(await refusal(() => invite('ida'))).toEqual(['rate_limited', 3600])
    // Eve's missing membership is noticed before the limit is, so she isn't told that it has been
    // reached.
    expect(await outcome(() => invite('ida', 'member', org, 'eve'))).toBe('org_not_found')
    expect(accounts.outbox.messages).toHaveLength(20)
  })

  it('for inviting, without the mails that could not be sent since nobody gets any', async () => {
    const send = vi.spyOn(accounts.outbox, 'send').mockRejectedValue(new MailOutage())
    // 25 is more than the 20 allowed, so without taking failed attempts back the last ones would
    // be `rate_limited`.
    for (let n = 0; n < 25; n++) expect(await outcome(() => invite('ida'))).toBe('MailOutage')
    send.mockRestore()
    // All 20 succeed only if none of the failed attempts is still counted.
    for (let n = 0; n < 20; n++) expect(await outcome(() => invite('ida'))).toBe('accepted')
  })

  it('for the ways to write one address: one', async () => {
    // This text fits the pattern for addresses, with one `@` and no spaces, so it is
    // `assertPlainAddress` that refuses it.
    expect(await outcome(() => orgs.invite(org, 'olga', 'x1<ida@example.org>', 'member', ORIGIN))).toBe(
      'ValidationError',
    )
  })
})
