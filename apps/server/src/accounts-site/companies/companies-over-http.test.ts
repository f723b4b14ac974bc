/*
 * Drives company membership from outside, through HTTP requests to a running accounts site, and
 * looks into its outbox and database where an answer can't show the effect. Before each test a new
 * site starts, Ada and Bob get accounts, and Ada founds the company whose route is kept in `path`.
 * Tests therefore begin with Ada as the sole owner and Bob outside. An invitation travels as it
 * would in use: one person posts it, the token is taken from the mail, and the other person
 * accepts with it.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { proving } from '../../../test/opaque-client.ts'
import { PASSWORD } from '../../accounts/test/an-account-service.ts'
import { query } from '../../database/query.ts'
import { type AccountsSite, startAccountsSite } from '../test/accounts-site.ts'

type Person = Awaited<ReturnType<AccountsSite['person']>>

let site: AccountsSite
let ada: Person
let bob: Person
/** A company that Ada has founded. */
let path: string
beforeEach(async () => {
  site = await startAccountsSite()
  ada = await site.person('ada@example.org')
  bob = await site.person('bob@example.org')
  const { status, body } = await ada.change('POST', '/v1/orgs', { version: 1, name: ' Harbour ' })
  // The name comes back without the spaces around it. The id is compared with itself here, so only
  // the pattern below checks it.
  expect([status, body]).toEqual([201, { version: 1, id: body.id, name: 'Harbour', role: 'owner' }])
  expect(body.id).toMatch(/^org_[0-9a-f]{32}$/)
  path = `/v1/orgs/${body.id}`
})
afterEach(() => site.stop())

const companiesOf = async (person: Person) => (await person.read('/v1/orgs')).body.orgs
const memberPath = ({ accountId }: Person) => `${path}/members/${accountId}`

/** Returns the token in the link that was mailed. */
async function mailedInvitation(by: Person, email: string, role = 'member') {
  expect(await by.change('POST', `${path}/invites`, { version: 1, email, role })).toMatchObject({ status: 200 })
  const { subject, text } = site.outbox.latest(email.toLowerCase())!
  expect(subject).toBe('Orvane Account company invitation')
  // The link must end the mail, with 43 base64url characters after the `#`. A text of another form
  // makes `exec` return null, and the destructuring then fails the test.
  const [, token] = /^You .+: http:\/\/accounts\.example\/companies\/join#([\w-]{43})$/.exec(text)!
  return token
}
const accept = (person: Person, token: unknown) =>
  person.change('POST', '/v1/org-invites/accept', { version: 1, token })
/**
 * The invitation is addressed with capitals while Bob's account has them in lower case, so joining
 * also shows that case doesn't matter.
 */
const bobJoins = async () => accept(bob, await mailedInvitation(ada, 'Bob@Example.org'))

it('two people found, join, lead and leave a company', async () => {
  expect((await bobJoins()).body).toMatchObject({ version: 1, ok: true, role: 'member', generation: 1 })
  // `/v1/orgs/` has 9 characters, so the slice leaves the bare company id.
  expect(await companiesOf(bob)).toEqual([{ id: path.slice(9), name: 'Harbour', role: 'member' }])
  // A plain member gets 403 here, whereas Ada gets 404 for the same path once she has left.
  expect(await bob.read(path)).toMatchObject({ status: 403, body: { error: 'forbidden' } })
  expect(await ada.change('DELETE', memberPath(ada), { version: 1 })).toMatchObject({
    status: 409,
    body: { error: 'last_owner' },
  })

  // A second owner is what lets Ada leave. The change of role also raises Bob's generation from 1
  // to 2.
  const lead = await ada.change('PATCH', memberPath(bob), { version: 1, role: 'owner' })
  expect(lead.body).toEqual({ version: 1, accountId: bob.accountId, role: 'owner', generation: 2 })
  expect((await ada.change('DELETE', memberPath(ada), { version: 1 })).body).toEqual({ version: 1, ok: true })
  expect(await companiesOf(ada)).toEqual([])
  expect(await ada.read(path)).toMatchObject({ status: 404, body: { error: 'org_not_found' } })

  expect((await bob.change('PATCH', path, { version: 1, name: 'Port' })).body).toMatchObject({ name: 'Port' })
  expect((await bob.read(path)).body).toMatchObject({
    version: 1,
    name: 'Port',
    role: 'owner',
    members: [{ accountId: bob.accountId, email: 'bob@example.org', role: 'owner', generation: 2 }],
    invites: [],
  })
  // The last owner can't leave, but may delete the whole company.
  expect(await bob.change('DELETE', path, { version: 1 })).toMatchObject({ status: 200 })
  expect(await companiesOf(bob)).toEqual([])
})

describe('the deletion of an account', () => {
  const post = async ({ sessionToken }: Person, step: string, body: object) =>
    site.send('POST', `/api/auth/account/delete/${step}`, {
      body,
      headers: { authorization: `Bearer ${sessionToken}` },
    })

  // Runs only the first step of the OPAQUE login and returns what `finish` needs, so a test can do
  // other things between the two steps.
  async function proof(person: Person) {
    const { startLoginRequest, finishFor } = proving(PASSWORD)
    const { loginId, loginResponse } = (await post(person, 'start', { startLoginRequest })).body
    return { loginId, finishLoginRequest: finishFor(loginResponse) }
  }

  // Table names come from the schema, so a new table is compared without a change here.
  function everyRow() {
    const tables = query<{ name: string }>(site.db, "SELECT name FROM sqlite_schema WHERE type = 'table'").all()
    return tables.map(({ name }) => [name, query<object>(site.db, `SELECT * FROM "${name}"`).all()])
  }

  it('that would leave a company without an owner changes nothing, until another member owns it', async () => {
    await bobJoins()
    const alone = (await ada.change('POST', '/v1/orgs', { version: 1, name: 'Only mine' })).body.id
    // Taken before the snapshot, so that rows written by the `start` step don't count as a change
    // made by `finish`.
    const adasProof = await proof(ada)

    const before = everyRow()
    expect(await post(ada, 'finish', adasProof)).toMatchObject({ status: 409, body: { error: 'last_owner' } })
    expect(everyRow()).toEqual(before)

    await ada.change('PATCH', memberPath(bob), { version: 1, role: 'owner' })
    // The same proof is sent again, so the refusal must not have used it up.
    expect(await post(ada, 'finish', adasProof)).toMatchObject({ status: 200 })
    expect((await bob.read(path)).body.members).toMatchObject([{ accountId: bob.accountId, role: 'owner' }])
    const deleted = query<{ id: string }>(site.db, 'SELECT id FROM orgs WHERE deleted_at IS NOT NULL').all()
    expect(deleted.map(({ id }) => id)).toEqual([alone])
  })

  it('also deletes a company without other members, and revokes the invitations that the person had sent', async () => {
    // This first invitation stays unused, because `bobJoins` sends another and accepts that one.
    const toOwn = await mailedInvitation(ada, 'bob@example.org')
    await bobJoins()
    await bob.change('DELETE', memberPath(bob), { version: 1 })
    expect(await post(ada, 'finish', await proof(ada))).toMatchObject({ status: 200 })

    expect(await accept(bob, toOwn)).toMatchObject({ status: 404, body: { error: 'org_not_found' } })
    const actions = query<{ action: string }>(
      site.db,
      'SELECT action FROM org_events WHERE actor_account_id = ? ORDER BY rowid DESC LIMIT 3',
    ).all(ada.accountId)
    // Newest first: in time, the invitation was revoked before the company was deleted and Ada's
    // membership removed.
    expect(actions.map(({ action }) => action)).toEqual(['member_removed', 'deleted_with_account', 'invite_revoked'])
  })

  it('revokes the invitations that an admin had sent for a company that stays', async () => {
    await accept(bob, await mailedInvitation(ada, 'bob@example.org', 'admin'))
    await mailedInvitation(bob, 'eve@example.org')
    await mailedInvitation(ada, 'ida@example.org')
    expect(await post(bob, 'finish', await proof(bob))).toMatchObject({ status: 200 })
    const { members, invites } = (await ada.read(path)).body
    expect(members).toMatchObject([{ accountId: ada.accountId }])
    // Bob's invitation to Eve is gone, while Ada's to Ida remains.
    expect(invites).toMatchObject([{ email: 'ida@example.org' }])
  })
})

describe('the routes', () => {
  // `org_1` lacks the form of a real id and accepting isn't a GET, yet both give 401: the session
  // is checked before either. Only a path that matches no route gives 404.
  it.each([
    ['GET', '/v1/orgs', 401, 'unauthorised'],
    ['GET', '/v1/org-invites/accept', 401, 'unauthorised'],
    ['DELETE', '/v1/orgs/org_1/members/1', 401, 'unauthorised'],
    ['GET', '/v1/orgs/org_1/members/1/more', 404, 'not_found'],
  ])('refuse a caller who is not signed in: %s %s', async (method, path, status, error) => {
    expect(await site.send(method, path)).toMatchObject({ status, body: { version: 1, error } })
  })

  it('need no CSRF token for reading, but one for every change', async () => {
    expect(await ada.read('/v1/org-invites/accept')).toMatchObject({
      status: 405,
      body: { version: 1, error: 'method_not_allowed' },
    })
    expect(await ada.read(`${path}/invites`)).toMatchObject({ status: 404, body: { error: 'not_found' } })
    expect(await ada.change('PUT', path, { version: 1 })).toMatchObject({ status: 404, body: { error: 'not_found' } })
    // `assertCsrf` reads a missing header as an empty string, so this value is refused in the same
    // way.
    const withoutToken = { 'x-csrf-token': '' }
    expect(await ada.change('DELETE', path, { version: 1 }, withoutToken)).toMatchObject({
      status: 403,
      body: { error: 'csrf_failed' },
    })
    expect(await companiesOf(ada)).toHaveLength(1)
  })

  it('say that mail can not be sent, and how long to wait after too many attempts', async () => {
    // Silences a single logged line. Later calls reach the real console again.
    vi.spyOn(console, 'error').mockReturnValueOnce()
    vi.spyOn(site.outbox, 'send').mockRejectedValueOnce(new Error('no mail today'))
    const body = { version: 1, email: 'bob@example.org', role: 'member' }
    expect(await ada.change('POST', `${path}/invites`, body)).toMatchObject({ status: 503 })

    // Failed attempts count, and the account's bucket holds 10 in 15 minutes, so the eleventh is
    // refused. The wait is rounded up to whole seconds: 899,990 ms left still gives 900.
    for (let n = 0; n < 10; n++) expect(await accept(bob, 'wrong')).toMatchObject({ status: 404 })
    const { status, headers } = await accept(bob, 'wrong')
    expect([status, headers.get('retry-after')]).toEqual([429, '900'])
  })
})
