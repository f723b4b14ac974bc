/*
 * Follows a consent from the code through access and refresh tokens to its end, mostly by calling
 * the token endpoint of a running site. Each test has its own client and person, but the site, its
 * database and its clock are shared, and time passes only when a test advances the clock. Most
 * tests get a code from ada, exchange it, do something that should or shouldn't end the consent,
 * and then check both kinds of token. The last test looks at what remains in the tables.
 */
import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest'
import { recordDeletion } from '../../../test/deletion-operation.ts'
import { proving, registering } from '../../../test/opaque-client.ts'
import { PASSWORD } from '../../accounts/test/an-account-service.ts'
import { query } from '../../database/query.ts'
import { aKeyBundle } from '../../store/test/records.ts'
import { assertKeyBundleRecord } from '../../validate/vault-records.ts'
import { CALLBACK, NOTES, PLANS, type ResourceSite, startResourceSite } from './test/resource-site.ts'

const DAY = 24 * 60 * 60_000
const TOKEN = expect.stringMatching(/^[\w-]{43}$/)

let site: ResourceSite
let client: string
let ada: Awaited<ReturnType<ResourceSite['person']>>
beforeAll(async () => {
  site = await startResourceSite()
})
afterAll(() => site.stop())

/**
 * The site keeps its accounts from test to test, so each person needs an address of their own.
 */
let people = 0
// Many tests revoke grants, sign ada out or delete her account. A new pair for each keeps that
// from reaching the next test.
beforeEach(async () => {
  client = await site.client()
  ada = await site.person(`ada${++people}@example.org`)
})

/**
 * Spent, expired, foreign and mismatched codes all get this one answer, so a client can't tell
 * from it which of them it was.
 */
const invalidCode = {
  status: 400,
  body: {
    error: 'invalid_grant',
    error_description: 'the code is invalid, expired, used or not bound to this request',
  },
}
const invalidToken = {
  status: 400,
  body: { error: 'invalid_grant', error_description: 'the refresh token is invalid, expired or revoked' },
}

/**
 * Goes the whole way for the current client and person: ada allows, the client exchanges the code,
 * and the body with both tokens comes back.
 */
async function tokens(more = {}) {
  return (await site.exchange(client, await ada.codeFor(client, more))).body
}

describe('a code', () => {
  it('becomes tokens for the resource', async () => {
    const { status, headers, body } = await site.exchange(client, await ada.codeFor(client, { scope: 'write' }))
    expect([status, headers.get('cache-control'), headers.get('pragma')]).toEqual([200, 'no-store', 'no-cache'])
    const issued = { access_token: TOKEN, token_type: 'Bearer', expires_in: 900, scope: 'write' }
    // `toEqual` allows no further fields, while most other tests here use `toMatchObject` and
    // check only a part.
    expect(body).toEqual({ ...issued, refresh_token: TOKEN })
    expect(await site.isActive(body.access_token)).toBe(true)
  })

  it('used twice ends what was issued for it', async () => {
    const code = await ada.codeFor(client)
    const { access_token, refresh_token } = (await site.exchange(client, code)).body
    // A family stores the hash of its code, so a second use can be traced to the tokens that came
    // of the first. Those end too, since nobody can tell which of the two users was the right one.
    expect(await site.exchange(client, code)).toMatchObject(invalidCode)
    expect(await site.isActive(access_token)).toBe(false)
    expect(await site.refresh(client, refresh_token)).toMatchObject(invalidToken)
  })

  // The other verifier has a permitted length, so it fails because it doesn't match the challenge
  // and not because of its form.
  it.each([
    ['another address', { redirect_uri: `${CALLBACK}/` }, invalidCode],
    ['another verifier', { code_verifier: 'w'.repeat(43) }, invalidCode],
    ['another resource', { resource: PLANS }, { status: 400, body: { error: 'invalid_target' } }],
  ])('shown with %s is spent', async (_about, changed, refusal) => {
    const code = await ada.codeFor(client)
    expect(await site.exchange(client, code, changed)).toMatchObject(refusal)
    // Everything is right this time, and it still fails: the first attempt used up the code,
    // although it was refused.
    expect(await site.exchange(client, code)).toMatchObject(invalidCode)
  })

  it('is good only for its client, for a minute, and as long as the person is signed in', async () => {
    // Each of the three checks takes a fresh code, because a refused exchange spends the code as
    // well.
    expect(await site.exchange(await site.client(), await ada.codeFor(client))).toMatchObject(invalidCode)
    const late = await ada.codeFor(client)
    // Exactly a minute is already too late.
    site.clock.advance(60_000)
    expect(await site.exchange(client, late)).toMatchObject(invalidCode)
    const left = await ada.codeFor(client)
    // A code is tied to the session in which it was allowed. Tokens are not: they outlive this
    // sign-out, as a test further down shows.
    site.service.logout(ada.session)
    expect(await site.exchange(client, left)).toMatchObject(invalidCode)
  })
})

describe('a refresh token', () => {
  it('is replaced with each use, within fourteen days', async () => {
    let { refresh_token } = await tokens()
    for (let use = 0; use < 2; use++) {
      // One millisecond before the refresh token expires. After two rounds, 28 days less 2 ms have
      // passed since the exchange, which is possible only because each new token gets fourteen
      // days of its own.
      site.clock.advance(14 * DAY - 1)
      const { status, body } = await site.refresh(client, refresh_token)
      expect([status, await site.isActive(body.access_token)]).toEqual([200, true])
      refresh_token = body.refresh_token
    }
    // However often it is used, a consent ends after 30 days.
    site.clock.advance(2 * DAY + 2)
    expect(await site.refresh(client, refresh_token)).toMatchObject(invalidToken)
  })

  it('expires when it is not used', async () => {
    const { refresh_token } = await tokens()
    // Together with the test above, this fixes the limit to the millisecond: 14 days less 1 ms is
    // in time, 14 days is not.
    site.clock.advance(14 * DAY)
    expect(await site.refresh(client, refresh_token)).toMatchObject(invalidToken)
  })

  it('used twice ends its successor as well', async () => {
    const { refresh_token } = await tokens()
    const next = (await site.refresh(client, refresh_token)).body
    // The spent token is still in the table, which is how its second use is noticed. The whole
    // family ends, including the successor that was never used.
    expect(await site.refresh(client, refresh_token)).toMatchObject(invalidToken)
    expect(await site.isActive(next.access_token)).toBe(false)
    expect(await site.refresh(client, next.refresh_token)).toMatchObject(invalidToken)
  })

  it('shown by another client ends everything', async () => {
    const { access_token, refresh_token } = await tokens()
    expect(await site.refresh(await site.client(), refresh_token)).toMatchObject(invalidToken)
    expect(await site.isActive(access_token)).toBe(false)
    // The rightful client loses the grant as well, since a token in other hands has leaked.
    expect(await site.refresh(client, refresh_token)).toMatchObject(invalidToken)
  })

  it('can narrow the scopes of one access token, and stays good when a request is refused', async () => {
    const { refresh_token } = await tokens()
    const refusals = [
      [{ resource: PLANS }, 'invalid_target', 'resource does not match the grant'],
      [{ scope: 'read plan' }, 'invalid_scope', 'scope may only narrow the original grant'],
    ] as const
    // Both refusals and the refresh after them use the same token. That works only if a request is
    // checked before its token is spent; otherwise the second round would already get
    // `invalid_grant`.
    for (const [change, error, error_description] of refusals) {
      const refused = await site.refresh(client, refresh_token, change)
      expect(refused).toMatchObject({ status: 400, body: { error, error_description } })
    }
    const narrow = (await site.refresh(client, refresh_token, { scope: 'read', resource: NOTES })).body
    expect(narrow.scope).toBe('read')
    // The narrower scope applied to that one access token. The family keeps what the person
    // allowed, so the next refresh without a scope gets all of it back.
    expect((await site.refresh(client, narrow.refresh_token)).body.scope).toBe('read write')
  })

  it('is only for clients that asked for it', async () => {
    const plain = await site.client({ grant_types: ['authorization_code'] })
    const { body } = await site.exchange(plain, await ada.codeFor(plain))
    expect(body).not.toHaveProperty('refresh_token')
    const refusal = { error: 'unauthorized_client', error_description: 'this client may not use refresh tokens' }
    // No such token was ever issued. The answer is nevertheless about the client, so what the
    // client may do is checked before the token is looked up.
    expect(await site.refresh(plain, 'a'.repeat(43))).toMatchObject({ status: 400, body: refusal })
  })
})

describe('the consent', () => {
  // A family records the account but no session, so signing out single browsers leaves it alone.
  // Only the sign-out of the whole account ends it.
  it.each([
    ['outlives the sign-out of one browser', 'logout', true],
    ['outlives the sign-out of the others', 'logoutOthers', true],
    ['ends when the person signs out everywhere', 'logoutAccount', false],
  ] as const)('%s', async (_about, signOut, isActive) => {
    const { access_token, refresh_token } = await tokens()
    site.service[signOut](ada.session)
    expect(await site.isActive(access_token)).toBe(isActive)
    expect(await site.refresh(client, refresh_token)).toMatchObject({ status: isActive ? 200 : 400 })
  })

  it('ends with new credentials', async () => {
    const { access_token, refresh_token } = await tokens()
    // Left unexchanged on purpose: a code is a consent that could still become tokens, so new
    // credentials have to end it too.
    const code = await ada.codeFor(client)
    const { registrationRequest, recordFor } = registering('new password')
    // The change takes two steps. The server's reply to the first is needed to make the record
    // that the second one stores.
    const { password = '' } = site.service.credentialsStart(ada.session, { password: registrationRequest })
    const change = { password: recordFor(password), keyBundle: aKeyBundle({ userId: ada.accountId }), ifRevision: 0 }
    site.service.credentialsFinish(ada.session, change, assertKeyBundleRecord)
    expect(await site.isActive(access_token)).toBe(false)
    expect(await site.refresh(client, refresh_token)).toMatchObject(invalidToken)
    expect(await site.exchange(client, code)).toMatchObject(invalidCode)
  })

  it('is deleted with the account', async () => {
    const { access_token, refresh_token } = await tokens()
    // Leaves a code that nobody exchanges, so that the codes table has something of ada's to
    // delete.
    await ada.codeFor(client)
    const { startLoginRequest, finishFor } = proving(PASSWORD)
    const { loginId, loginResponse } = site.service.accountDeleteStart(ada.session, { startLoginRequest })
    site.service.accountDeleteFinish(ada.session, { loginId, finishLoginRequest: finishFor(loginResponse) })
    expect(await site.isActive(access_token)).toBe(false)
    expect(await site.refresh(client, refresh_token)).toMatchObject(invalidToken)
    // Revoked tokens would be refused just the same, so only the tables can show that the rows are
    // really gone.
    for (const table of ['oauth_resource_codes', 'oauth_resource_families']) {
      expect(query(site.db, `SELECT 1 FROM ${table} WHERE account_id = ?`).get(ada.accountId)).toBeUndefined()
    }
  })

  it('ends at the first request while the account is being deleted', async () => {
    const { access_token, refresh_token } = await tokens()
    recordDeletion(site.db, ada.accountId)
    expect(await site.refresh(client, refresh_token)).toMatchObject(invalidToken)
    // Takes the deletion back before the access token is checked. If the token is still dead, the
    // refused refresh has ended the consent for good, and the pending deletion wasn't merely
    // hiding it.
    site.db.exec('DELETE FROM deletion_operations')
    expect(await site.isActive(access_token)).toBe(false)
  })
})

describe('the token endpoint refuses', () => {
  // The table is built before `beforeEach` has made a client, so the `authorization` in it serves
  // only as a switch. The test builds the real header from the current client's id.
  it.each([
    [
      'credentials',
      {},
      { authorization: `Basic ${btoa('CLIENT:secret')}` },
      401,
      'this client is public and must not auth',
    ],
    ['a secret', { client_secret: 'secret' }, {}, 400, 'this client is public and must not send a client_secret'],
    ['another grant', { grant_type: 'password' }, {}, 400, 'only authorization_code and refresh_token are supported'],
    ['half a code', { grant_type: 'authorization_code' }, {}, 400, 'code, redirect_uri and code_verifier are required'],
    ['no refresh token', { grant_type: 'refresh_token' }, {}, 400, 'refresh_token is required'],
  ])('%s', async (_about, fields, { authorization }: { authorization?: string }, status, description) => {
    const headers = authorization ? { authorization: `Basic ${btoa(`${client}:secret`)}` } : undefined
    const answer = await site.token({ client_id: client, ...(fields as Record<string, string>) }, headers)
    expect(answer.status).toBe(status)
    expect(answer.body.error_description).toContain(description)
  })
  it('a code without its resource', async () => {
    const error_description = 'resource is required'
    // The code is fresh and everything else fits, so the empty resource alone causes the refusal.
    const refused = await site.exchange(client, await ada.codeFor(client), { resource: '' })
    expect(refused).toMatchObject({ status: 400, body: { error: 'invalid_request', error_description } })
  })
})

it('leaves nothing behind of what has ended', async () => {
  // Between them, these steps leave an unused refresh token, a spent one with its successor,
  // access tokens and an unexchanged code.
  await tokens()
  const { refresh_token } = await tokens()
  await site.refresh(client, refresh_token)
  await ada.codeFor(client)
  // Twice as long as a family can live, so nothing from this test or an earlier one is still good.
  site.clock.advance(60 * DAY)
  // The only thing that happens after the jump. The old rows have to be gone by then, although
  // nobody has shown any of their tokens again.
  await site.client()
  for (const table of ['resource_codes', 'resource_families', 'resource_access_tokens', 'refresh_tokens']) {
    const rows = query<{ count: number }>(site.db, `SELECT count(*) AS count FROM oauth_${table}`).get()
    // The table's name is compared along with the count only so that a failure says which table
    // still has rows.
    expect([table, rows]).toMatchObject([table, { count: 0 }])
  }
})
