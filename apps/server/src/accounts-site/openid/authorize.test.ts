/*
 * Drives the authorization endpoint of a running test site and checks where the browser is sent or
 * which error it gets. The tests share one site, the session in `cookie` and a clock that they
 * move but never reset, so that session grows older from test to test. `sentTo` reads a redirect,
 * and `returnTo` builds on it for redirects to the sign-in page. Tests that expect a refusal
 * without a redirect call `site.visit` themselves.
 */
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { authorizePath, CALLBACK, ISSUER, type OpenIdSite, STATE, startOpenIdSite } from '../test/openid-site.ts'

let site: OpenIdSite
let cookie: string
beforeAll(async () => {
  site = await startOpenIdSite()
  cookie = site.cookieOf(await site.signUp('ada@example.org'))
})
afterAll(() => site.stop())

/**
 * A code differs each time, so only its form can be compared. Without padding, 32 bytes in
 * URL-safe base64 take 43 characters, since 256 / 6 is rounded up.
 */
const CODE = expect.stringMatching(/^[\w-]{43}$/)
const withCode = [CALLBACK, { code: CODE, state: STATE }]
const withError = (error: string) => [CALLBACK, { error, state: STATE }]

/** Returns the address that the browser is sent to, and its parameters. */
async function sentTo(path: string, headers: Record<string, string> = { cookie }) {
  const response = await site.visit(path, { headers })
  // Checked here so that each test that follows a redirect covers it too. The policy keeps an
  // address that holds a code or state out of the Referer header.
  expect([response.status, response.headers.get('referrer-policy')]).toEqual([302, 'no-referrer'])
  // A location that is only a path is resolved against the issuer, while an absolute one ignores
  // it.
  const { origin, pathname, searchParams } = new URL(response.headers.get('location')!, ISSUER)
  return [origin + pathname, Object.fromEntries(searchParams)]
}

/** Returns the path to which the sign-in page is told to send the browser. */
async function returnTo(path: string, headers?: Record<string, string>): Promise<string> {
  const [page, query] = await sentTo(path, headers)
  expect(page).toBe(`${ISSUER}/sign-in`)
  return (query as { returnTo: string }).returnTo
}

/**
 * The clock has to move first: a session counts as new only if it was created later than the
 * request was sent away. Within the same millisecond the times would be equal, and the return
 * would be refused.
 */
function signedInAgain() {
  site.clock.advance(1)
  return { cookie: site.cookieOf(site.signIn('ada@example.org')) }
}

it('replaces parameters of the same names in the registered address, and keeps the others', async () => {
  // Registered addresses are compared as whole strings, query included, so the test site has to
  // have this one registered in exactly this form.
  const redirectUri = `${CALLBACK}?from=sign-in&state=old`
  expect(await sentTo(authorizePath({ redirect_uri: redirectUri }))).toEqual([
    CALLBACK,
    { from: 'sign-in', code: CODE, state: STATE },
  ])
})

it('ignores unknown parameters, even repeated ones', async () => {
  expect(await sentTo(`${authorizePath()}&ui_locales=en&ui_locales=sv&login_hint=ada`)).toEqual(withCode)
})

it('brings somebody back to the very same request', async () => {
  // `display` isn't among `AUTHORIZATION_KEYS`, so finding it again shows that the query is passed
  // on as it came, not rebuilt from the parameters that were read.
  const path = `${authorizePath({ prompt: 'login' })}&display=page`
  // Without a session no marker is made, because a marker is tied to the session that the person
  // had before.
  expect(await returnTo(path, {})).toBe(path)
  // The path had no marker, so this sign-in doesn't count for `prompt=login`, and the person has to sign in once more.
  expect(await returnTo(path, signedInAgain())).toMatch(/&display=page&ot_reauth=[\w-]{43}$/)
})

it('never sends people to the sign-in page when the request forbids it', async () => {
  const path = authorizePath({ prompt: 'none' })
  expect(await sentTo(path, {})).toEqual(withError('login_required'))
  expect(await sentTo(path)).toEqual(withCode)
  // The session is now at least 11 seconds old, more than the 10 allowed, and `prompt=none` rules
  // out asking for a new sign-in.
  site.clock.advance(11_000)
  expect(await sentTo(authorizePath({ prompt: 'none', max_age: '10' }))).toEqual(withError('login_required'))
})

it('lets nobody in whose account is being deleted', async () => {
  const eve = await site.signUp('eve@example.org')
  site.beginDeletion(eve.accountId)
  // The session is still found, or the browser would have gone to the sign-in page. It is the
  // account that is refused.
  expect(await sentTo(authorizePath(), { cookie: site.cookieOf(eve) })).toEqual(withError('access_denied'))
})

describe('a request that was sent to the sign-in page', () => {
  const sendAway = () => returnTo(authorizePath({ prompt: 'login', max_age: '0' }))

  it('is good for one return with a new session', async () => {
    const path = await sendAway()
    const signedIn = signedInAgain()
    // The `max_age` of 0 is raised to 120 seconds on the way back, so a sign-in 119 seconds old
    // still passes.
    site.clock.advance(119_000)
    expect(await sentTo(path, signedIn)).toEqual(withCode)
    // The first return deleted the marker's row. The path still carries the marker, so the answer
    // is an error and not another trip to the sign-in page.
    expect(await sentTo(path, signedIn)).toEqual(withError('login_required'))
  })

  // The old session fails because its token hash is the one stored with the marker. The changed
  // scope and the missing prompt fail because the hash over the bound parameters differs. In each
  // case the row is deleted before these comparisons.
  it.each([
    ['with the old session', (path: string) => sentTo(path)],
    ['without a session', (path: string) => sentTo(path, {})],
    ['for another scope', (path: string) => sentTo(path.replace('openid+email', 'openid'), signedInAgain())],
    ['without its prompt', (path: string) => sentTo(path.replace('&prompt=login', ''), signedInAgain())],
  ])('is refused when it comes back %s, and then is spent', async (_about, comeBack) => {
    const path = await sendAway()
    expect(await comeBack(path)).toEqual(withError('login_required'))
    // This is the unchanged request with a new session, which would get a code if the marker were
    // still there.
    expect(await sentTo(path, signedInAgain())).toEqual(withError('login_required'))
  })

  // In the first case the age is 121 seconds, above the floor of 120. In the second the sign-in is
  // brand new, but the marker's 600,000 ms have run out.
  it.each([
    ['the new sign-in is more than two minutes old', 1, 121_000],
    ['ten minutes have passed', 600_000, 0],
  ])('is refused when %s', async (_about, beforeMs, afterMs) => {
    const path = await sendAway()
    site.clock.advance(beforeMs)
    const signedIn = signedInAgain()
    site.clock.advance(afterMs)
    expect(await sentTo(path, signedIn)).toEqual(withError('login_required'))
  })

  it('is refused with the old session, even when the clock was set back', async () => {
    const old = signedInAgain()
    // The request is now recorded five seconds before the old session's creation, so by the times
    // alone that session would pass as new. Only the comparison of token hashes refuses it.
    site.clock.advance(-5000)
    const path = await returnTo(authorizePath({ prompt: 'login' }), old)
    expect(await sentTo(path, old)).toEqual(withError('login_required'))
  })

  it('is spent even when something else about it is wrong', async () => {
    const path = await sendAway()
    // The marker is taken before the client is looked up, so even an answer of 400 uses it up.
    expect(await site.visit(path.replace('client_id=party', 'client_id=nobody'))).toMatchObject({ status: 400 })
    expect(await sentTo(path, signedInAgain())).toEqual(withError('login_required'))
  })
})

// The number is the time in milliseconds after which the outstanding ones no longer count.
it.each([
  ['codes', {}, 60_000, 'too many outstanding codes'],
  ['repeated sign-ins', { prompt: 'login' }, 600_000, 'too many pending re-authentications'],
])('allows a session twenty %s at a time', async (_about, more, lifeMs, description) => {
  // The limit counts per session, so a session of its own keeps what other tests left behind out
  // of the count.
  const busy = { cookie: site.cookieOf(site.signIn('ada@example.org')) }
  const ask = () => site.visit(authorizePath(more), { headers: busy })
  // Either kind is answered with 302: codes go to the client, repeated sign-ins to the sign-in
  // page. The request after these finds twenty outstanding and is refused.
  for (let count = 0; count < 20; count++) expect(await ask()).toMatchObject({ status: 302 })
  const refused = await ask()
  expect([refused.status, refused.headers.get('retry-after')]).toEqual([429, '60'])
  expect(await refused.json()).toEqual({ error: 'rate_limited', error_description: description })
  site.clock.advance(lifeMs)
  expect(await ask()).toMatchObject({ status: 302 })
})

describe('answers with an error, and does not send the browser on, for', () => {
  const invalid = (description: string) => ({ error: 'invalid_request', error_description: description })
  const noScope = {
    error: 'invalid_scope',
    error_description: 'scope must include openid and only scopes registered for this client',
  }
  const notRegistered = invalid('redirect_uri is not registered for this client')
  const wrongPrompt = invalid('prompt must be none or login')

  // Each row spoils one parameter of a valid request. Two blanks split 'openid  email' into
  // 'openid', '' and 'email', and the empty item is no registered scope. The short nonce has 7
  // characters where 8 are needed.
  it.each([
    ['an unknown client', { client_id: 'nobody' }, invalid('unknown client_id')],
    ['an address of another client', { redirect_uri: 'https://other.example/callback' }, notRegistered],
    ['an address that only begins like it', { redirect_uri: `${CALLBACK}/` }, notRegistered],
    ['plain PKCE', { code_challenge_method: 'plain' }, invalid('PKCE with S256 is required')],
    ['no PKCE', { code_challenge: undefined }, invalid('PKCE with S256 is required')],
    ['a request object', { request: 'e30.e30.' }, { error: 'request_not_supported' }],
    ["a request object's address", { request_uri: 'https://party.example' }, { error: 'request_uri_not_supported' }],
    ['a registration', { registration: '{}' }, { error: 'registration_not_supported' }],
    ['claims', { claims: '{}' }, invalid('the claims parameter is not supported')],
    ['a token asked for directly', { response_type: 'id_token' }, { error: 'unsupported_response_type' }],
    ['no scope', { scope: undefined }, noScope],
    ['two blanks between scopes', { scope: 'openid  email' }, noScope],
    ['a scope twice', { scope: 'openid openid' }, noScope],
    ['a scope that is not registered', { scope: 'openid profile' }, noScope],
    ['no state', { state: undefined }, invalid('state is required')],
    ['a line break in the state', { state: 'a\nb' }, invalid('state is required')],
    ['a short nonce', { nonce: '1234567' }, invalid('nonce must be 8-512 visible ASCII characters')],
    ['an answer as a form', { response_mode: 'form_post' }, invalid('only response_mode=query is supported')],
    ['a prompt that contradicts itself', { prompt: 'none login' }, wrongPrompt],
    ['an empty prompt', { prompt: '' }, wrongPrompt],
    ['a negative age', { max_age: '-1' }, invalid('max_age must be a non-negative integer')],
    ['a marker of another form', { ot_reauth: 'x' }, invalid('invalid re-authentication marker')],
  ])('%s', async (_about, wrong, refusal) => {
    const response = await site.visit(authorizePath(wrong), { headers: { cookie } })
    expect([response.status, response.headers.get('cache-control')]).toEqual([400, 'no-store'])
    // Some rows give only the error code, so the description is left open there.
    expect(await response.json()).toMatchObject(refusal)
  })

  it('a parameter twice', async () => {
    // The path already has a scope. Unlike an unknown parameter, a known one may not be repeated.
    const response = await site.visit(`${authorizePath()}&scope=openid`, { headers: { cookie } })
    expect([response.status, await response.json()]).toEqual([400, invalid('a parameter is repeated')])
  })
})
