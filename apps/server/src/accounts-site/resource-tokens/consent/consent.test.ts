/*
 * Runs the consent step against one site that all tests share, with ada as a person who stays
 * signed in. A request for a code is either read, which should show the question, or answered with
 * allow or deny, which should send the browser back to the client. `target` takes such a redirect
 * apart and `back` builds what the client should receive, so most tests compare the two. Refusals
 * come in two kinds: some go back to the client as a redirect with an error, others stay here as a
 * 400 with a description.
 */
import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest'
import { recordDeletion } from '../../../../test/deletion-operation.ts'
import { authorizePath, CALLBACK, PLANS, type ResourceSite, STATE, startResourceSite } from '../test/resource-site.ts'

let site: ResourceSite
let client: string
let ada: Awaited<ReturnType<ResourceSite['person']>>
beforeAll(async () => {
  site = await startResourceSite()
  client = await site.client()
  ada = await site.person('ada@example.org')
})
afterAll(() => site.stop())
// Codes last a minute, so this lets the codes of earlier tests expire. Otherwise the two that the
// first test allows would still count when another one fills the limit of twenty.
beforeEach(() => site.clock.advance(60_000))

/** Returns the address that an answer sends the browser to, and its parameters. */
function target({ status, headers }: { status: number; headers: Headers }) {
  expect([status, headers.get('referrer-policy'), headers.get('cache-control')]).toEqual([
    302,
    'no-referrer',
    'no-store',
  ])
  const { origin, pathname, searchParams } = new URL(headers.get('location')!, 'http://own')
  return [origin + pathname, Object.fromEntries(searchParams)]
}
/**
 * Compared with `toEqual`, so a parameter beyond the outcome and the state makes a test fail.
 */
const back = (outcome: object) => [CALLBACK, { ...outcome, state: STATE }]
const CODE = expect.stringMatching(/^[\w-]{43}$/)

describe('somebody who is signed in', () => {
  it('is asked before the client learns anything, every time', async () => {
    // The second round comes after a yes and a no. It shows that neither is remembered: the page
    // appears again, and each answer still counts only for its own request.
    for (let time = 0; time < 2; time++) {
      expect(await ada.read(authorizePath(client))).toMatchObject({ status: 200 })
      expect(target(await ada.answer(authorizePath(client), 'allow'))).toEqual(back({ code: CODE }))
      expect(target(await ada.answer(authorizePath(client), 'deny'))).toEqual(back({ error: 'access_denied' }))
    }
  })

  it('sees who asks for what, as plain text, on a page that can not be put into a frame', async () => {
    // The name holds every character that could end a text or an attribute in HTML, so a single
    // one left unescaped breaks the match below.
    const named = await site.client({ client_name: `<b>"Ada's" & co</b>`, redirect_uris: ['https://app.example/cb'] })
    const path = authorizePath(named, { redirect_uri: 'https://app.example/cb', resource: PLANS })
    const { headers, body } = await ada.read(path)
    expect(body).toContain('&lt;b&gt;&quot;Ada&#39;s&quot; &amp; co&lt;/b&gt;')
    // The `<` right after `app.example` shows that the text ends with the host, without the `/cb`
    // of the address.
    for (const shown of ['app.example<', PLANS, '<dd>plan</dd><dd>read</dd>']) expect(body).toContain(shown)
    // Anchored at both ends, so an added or loosened directive fails too. Scripts run only if
    // their hash matches, and `frame-ancestors 'none'` is what keeps the page out of frames.
    expect(headers.get('content-security-policy')).toMatch(
      /^default-src 'none'; script-src 'sha256-\S+'; style-src 'self'; img-src data:; base-uri 'none'; frame-ancestors 'none'$/,
    )
    expect(body).toContain('<link rel="icon" href="data:,">')
    const styles = await site.send('/oidc/consent.css')
    expect([styles.status, styles.headers.get('content-type')]).toEqual([200, 'text/css; charset=utf-8'])
  })

  it.each([
    ['without the CSRF token of the page', { csrf: '' }],
    ["with somebody else's CSRF token", { csrf: 'a'.repeat(43) }],
  ])('is asked again when an answer comes %s', async (_about, changed) => {
    // `decide` compares the token before it looks at the answer, so even an "allow" only leads to
    // the question again: status 200 and a page, with no redirect and no code.
    const { status, body } = await ada.answer(authorizePath(client), 'allow', changed)
    expect([status, body]).toEqual([200, expect.stringContaining('Allow access?')])
  })

  it('is refused while their account is being deleted', async () => {
    // A person of her own, because the recorded deletion would make ada's account unusable for the
    // tests after this one.
    const eve = await site.person('eve@example.org')
    recordDeletion(site.db, eve.accountId)
    // Merely opening the page is enough, since `forPerson` checks the account before it builds the
    // question.
    expect(target(await eve.read(authorizePath(client)))).toEqual(back({ error: 'access_denied' }))
  })

  it('can allow twenty codes at a time', async () => {
    const allow = () => ada.answer(authorizePath(client), 'allow')
    // The clock stands still meanwhile, so all twenty codes are outstanding when the next one is
    // asked for.
    for (let count = 0; count < 20; count++) expect(await allow()).toMatchObject({ status: 302 })
    const { status, headers, body } = await allow()
    expect([status, headers.get('retry-after'), body.error_description]).toEqual([
      429,
      '60',
      'too many outstanding codes',
    ])
    // As long as `retry-after` said. By then the twenty codes have expired and there is room
    // again.
    site.clock.advance(60_000)
    expect(await allow()).toMatchObject({ status: 302 })
  })
})

it('sends whoever is not signed in to the sign-in page, and from there back to the question', async () => {
  const path = authorizePath(client)
  expect(target(await site.send(path))).toEqual(['http://own/sign-in', { returnTo: path }])
  // Only the first "authorize" is replaced, the one in the path, so the query stays the same. The
  // form has no CSRF token, but the missing session is noticed first. The way back leads to the
  // question, not to the address that the form was sent to.
  const answered = await site.send(path.replace('authorize', 'consent'), {
    body: new URLSearchParams({ answer: 'allow' }),
  })
  expect(target(answered)).toEqual(['http://own/sign-in', { returnTo: path }])
})

it('refuses a request that wants an answer without the person being asked', async () => {
  // Ada is signed in and still gets `login_required`, because `forPerson` turns silent requests
  // away before it looks for a session.
  expect(target(await ada.read(authorizePath(client, { prompt: 'none' })))).toEqual(back({ error: 'login_required' }))
})

it('lets a program listen on any port', async () => {
  const redirect_uri = 'http://127.0.0.1:50123/cb'
  // Compares only the address, since `back` expects `CALLBACK` and this answer has to reach the
  // port that the request named.
  expect(target(await ada.answer(authorizePath(client, { redirect_uri }), 'allow'))[0]).toBe(redirect_uri)
})

describe('answers with an error, and does not send the browser on, for', () => {
  // Each case changes one parameter of a request that is otherwise good. `HTTP` instead of `http`
  // means the same to a URL parser, so that case shows that addresses are compared as text. An
  // S256 challenge has 43 characters, so 42 are too few. The scope `plan` belongs to `PLANS`, not
  // to the resource that is asked for here.
  it.each([
    [
      'an address that is not registered',
      { redirect_uri: 'https://elsewhere.example/cb' },
      'invalid_request',
      'redirect_uri is not',
    ],
    [
      'a registered address, written another way',
      { redirect_uri: CALLBACK.replace('http', 'HTTP') },
      'invalid_request',
      'redirect_uri is not',
    ],
    ['a request object', { request: 'a' }, 'request_not_supported', 'request objects are not supported'],
    ["a request object's address", { request_uri: 'a' }, 'request_uri_not_supported', 'request_uri is not supported'],
    ['a token asked for directly', { response_type: 'token' }, 'unsupported_response_type', 'only response_type=code'],
    ['plain PKCE', { code_challenge_method: 'plain' }, 'invalid_request', 'PKCE with S256 is required'],
    ['half a challenge', { code_challenge: 'c'.repeat(42) }, 'invalid_request', 'PKCE with S256 is required'],
    ['no state', { state: '' }, 'invalid_request', 'state is required'],
    [
      'an answer as a fragment',
      { response_mode: 'fragment' },
      'invalid_request',
      'only response_mode=query is supported',
    ],
    ['a maximum age', { max_age: '0' }, 'invalid_request', 'max_age is not supported for resource tokens'],
    ['a resource with a slash after it', { resource: `${PLANS}/` }, 'invalid_target', 'resource is required and must'],
    [
      'a scope of another resource',
      { scope: 'read plan' },
      'invalid_scope',
      'scope must be a non-empty list of scopes',
    ],
    ['no scope', { scope: '' }, 'invalid_scope', 'scope must be a non-empty list of scopes'],
    ['another prompt', { prompt: 'login' }, 'invalid_request', 'prompt is not supported for resource tokens'],
  ])('%s', async (_about, change, error, description) => {
    const { status, body } = await ada.read(authorizePath(client, change))
    expect([status, body.error]).toEqual([400, error])
    expect(body.error_description).toContain(description)
  })

  it('a state twice', async () => {
    const error_description = 'a parameter is repeated'
    // The path already has a state, so this one is the second. It is appended by hand in order to
    // repeat the parameter instead of changing it.
    expect(await ada.read(`${authorizePath(client)}&state=a`)).toMatchObject({
      status: 400,
      body: { error_description },
    })
  })

  it('scopes that the client did not register', async () => {
    const reader = await site.client({ scope: 'read' })
    expect(await ada.read(authorizePath(reader))).toMatchObject({ status: 200 })
    // The resource does have a scope `write`, so the refusal comes from what this client
    // registered.
    expect(await ada.read(authorizePath(reader, { scope: 'write' }))).toMatchObject({ status: 400 })
  })
})
