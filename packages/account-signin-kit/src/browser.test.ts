/*
 * Runs `createOrvaneSignIn` against a made-up tab. `aTab` hands it a storage over a map, a fetch
 * that records requests, a clock and a location, and returns the kit's methods together with
 * `tab`. These fakes read `tab.href`, `tab.now` and `tab.answer` when they are called, so a test
 * steers the kit by assigning to them between calls. `comingBack` runs `signIn` and then puts the
 * callback address in the tab; `signedIn` goes on through `handleCallback`. The order matters,
 * because a callback needs the transaction that `signIn` stored.
 */
import { createHash } from 'node:crypto'
import { beforeAll, expect, it } from 'vitest'
import { createOrvaneSignIn, type OrvaneSignInOptions } from './browser.ts'

const CALLBACK = 'https://kol.example/auth/callback'
const HANDLE = 'h'.repeat(43)
const SESSION_KEY = 'orvane.account.session.v1:kol-web'
const TRANSACTION_KEY = 'orvane.account.transaction.v1:kol-web'

// Safari 17 lacks it.
beforeAll(() => void Object.assign(URL, { parse: undefined }))

const storageOver = (stored: Map<string, string>) => ({
  getItem: (key: string) => stored.get(key) ?? null,
  setItem: (key: string, value: string) => void stored.set(key, value),
  removeItem: (key: string) => void stored.delete(key),
})

/** A tab of a browser in front of an accounts site that answers as the test says. */
function aTab(options: Partial<OrvaneSignInOptions> = {}) {
  const stored = new Map<string, string>()
  const requests: { url: string; body: Record<string, unknown>; init: RequestInit }[] = []
  const tab = {
    stored,
    requests,
    now: Date.parse('2026-01-15T12:00:00.000Z'),
    href: 'https://kol.example/',
    wentTo: [] as string[],
    // An empty 204 is enough for a revocation, whose answer the kit ignores. A code exchange reads
    // it as null and fails with `invalid_delegation`, so `comingBack` replaces it.
    answer: (_body: Record<string, unknown>): Response | Promise<Response> => new Response(null, { status: 204 }),
  }
  const account = createOrvaneSignIn({
    issuer: 'https://accounts.example/some/page',
    clientId: 'kol-web',
    redirectUri: CALLBACK,
    scopes: ['kol:read', 'kol:run'],
    location: {
      // A getter, because the address changes after the kit was created. A plain value would leave
      // `handleCallback` reading the page's first address, which has no code.
      get href() {
        return tab.href
      },
      assign: (url: string | URL) => void tab.wentTo.push(String(url)),
    },
    history: {
      state: { entry: 7 },
      // The kit passes a path without an origin, which is resolved against the current address as
      // a browser does. The check fails the callback if the application's own history state gets
      // lost when the address is tidied.
      replaceState(state, _title, url) {
        expect(state).toEqual({ entry: 7 })
        tab.href = new URL(url!, tab.href).href
      },
    },
    storage: storageOver(stored),
    fetch: async (url, init = {}) => {
      const body = JSON.parse(String(init.body))
      requests.push({ url: String(url), body, init })
      return tab.answer(body)
    },
    now: () => tab.now,
    ...options,
  })
  return { ...account, tab }
}

/**
 * Repeats the nonce of the request, as the kit compares it with the one in the transaction.
 * `changes` come last and can override even that; a field set to undefined drops out of the JSON.
 */
function aDelegation(body: Record<string, unknown>, changes: object = {}) {
  return Response.json({
    version: 1,
    iss: 'https://accounts.example',
    aud: 'kol-web',
    handle: HANDLE,
    accountId: 'ada',
    scope: ['kol:read'],
    nonce: body.nonce,
    expiresAt: '2026-01-16T00:00:00.000Z',
    ...changes,
  })
}

/** Returns the tab of a person whom the accounts site has just sent back. */
async function comingBack(changes: Record<string, string | null> = {}) {
  const page = aTab()
  page.tab.answer = (body) => aDelegation(body)
  await page.signIn()
  const state = new URL(page.tab.wentTo[0]!).searchParams.get('state')
  // Null takes a parameter out and a text replaces or adds one: `{ code: null }` leaves just the
  // state. The `tab=2` and `#notes` below belong to the application and must survive the callback.
  const query = Object.entries({ code: 'c'.repeat(43), state, ...changes }).filter(([, value]) => value !== null)
  page.tab.href = `${CALLBACK}?${new URLSearchParams(query as string[][])}&tab=2#notes`
  return page
}

async function signedIn() {
  const page = await comingBack()
  await page.handleCallback()
  // Emptied in place: the fake fetch pushes to the array it closed over, so a new array in
  // `tab.requests` would stay empty.
  page.tab.wentTo.length = 0
  page.tab.requests.length = 0
  return page
}

it('sends the digest of a secret to the accounts site, and turns the code into a session with the secret', async () => {
  const page = await comingBack()
  const leaving = new URL(page.tab.wentTo[0]!)
  const sent = Object.fromEntries(leaving.searchParams)
  expect(leaving.origin + leaving.pathname).toBe('https://accounts.example/v1/authorise')
  expect(Object.entries(sent)).toEqual([
    ['client_id', 'kol-web'],
    ['redirect_uri', CALLBACK],
    ['response_type', 'code'],
    ['state', expect.stringMatching(/^[\w-]{43}$/)],
    ['nonce', expect.stringMatching(/^[\w-]{43}$/)],
    ['code_challenge', expect.any(String)],
    ['code_challenge_method', 'S256'],
    ['scope', 'kol:read kol:run'],
  ])

  const session = await page.handleCallback()
  expect(session).toEqual({
    handle: HANDLE,
    accountId: 'ada',
    expiresAt: '2026-01-16T00:00:00.000Z',
    scope: ['kol:read'],
  })
  expect(page.session()).toEqual(session)

  const [{ url, init, body }] = page.tab.requests as [(typeof page.tab.requests)[0]]
  expect(url).toBe('https://accounts.example/v1/public/token')
  expect(init).toMatchObject({ method: 'POST', credentials: 'omit', headers: { 'content-type': 'application/json' } })
  expect(body).toEqual({
    version: 1,
    grant_type: 'authorization_code',
    client_id: 'kol-web',
    code: 'c'.repeat(43),
    redirect_uri: CALLBACK,
    code_verifier: expect.stringMatching(/^[\w-]{43}$/),
    nonce: sent.nonce,
  })
  // Node's own hash checks the kit's digest and its base64url form independently. The verifier
  // first leaves the tab in this request; the address carried just its digest.
  expect(createHash('sha256').update(String(body.code_verifier)).digest('base64url')).toBe(sent.code_challenge)
})

// The number is how far the clock moves between leaving and coming back. A transaction lasts
// 300,000 ms inclusive, so 300,001 is the first age that is too old, and -1 gives a negative age.
// The error row still has a code and a valid state, which shows that the error is looked at first.
it.each([
  ['that carries an error, even beside a code', { error: 'membership_required' }, 0, 'authorization_error'],
  ['without a code', { code: null }, 0, 'invalid_callback'],
  ['without a state', { state: null }, 0, 'invalid_callback'],
  ['with the state of another sign-in', { state: 's'.repeat(43) }, 0, 'invalid_state'],
  ['a moment after five minutes', {}, 300_001, 'expired_transaction'],
  ['before its own sign-in', {}, -1, 'expired_transaction'],
])(
  'refuses a callback %s, sends its code nowhere and takes it off the address',
  async (_case, query, passedMs, code) => {
    const page = await comingBack({ error_description: 'why', ...query })
    page.tab.now += passedMs
    await expect(page.handleCallback()).rejects.toMatchObject({ name: 'OrvaneSignInError', code, message: code })
    expect(page.tab.requests).toEqual([])
    expect(page.tab.href).toBe(`${CALLBACK}?tab=2#notes`)
    // Even a refused callback uses up its transaction, because the entry is removed before the
    // checks begin.
    expect(page.tab.stored.size).toBe(0)
  },
)

it('takes a callback only once', async () => {
  const page = await comingBack()
  const { href } = page.tab
  await page.handleCallback()
  // The first call took the code off the address. Putting it back makes the missing transaction
  // the reason for the refusal, not a missing code.
  page.tab.href = href
  await expect(page.handleCallback()).rejects.toThrow('invalid_callback')
})

// The foreign issuer begins with the right one, so a comparison by prefix would let it through.
// The handle has 42 characters where 43 is the minimum, and the expiry equals the tab's clock,
// which already counts as expired.
it.each([
  ['by another authority', { iss: 'https://accounts.example.net' }, 'invalid_delegation'],
  ['for another client', { aud: 'mirel' }, 'invalid_delegation'],
  ['of another version', { version: 2 }, 'invalid_delegation'],
  ['for another sign-in', { nonce: 'n'.repeat(43) }, 'invalid_nonce'],
  ['with a handle that is too short', { handle: 'h'.repeat(42) }, 'invalid_delegation'],
  ['without an account', { accountId: null }, 'invalid_delegation'],
  ['that has expired', { expiresAt: '2026-01-15T12:00:00.000Z' }, 'invalid_delegation'],
  ['with a scope in one text', { scope: 'kol:read' }, 'invalid_delegation'],
])('refuses a delegation %s', async (_case, changes, code) => {
  const page = await comingBack()
  page.tab.answer = (body) => aDelegation(body, changes)
  await expect(page.handleCallback()).rejects.toMatchObject({ code })
  expect(page.session()).toBeNull()
})

it('reads a delegation without a scope as one with none, and a refusal as a failed request', async () => {
  const page = await comingBack()
  page.tab.answer = (body) => aDelegation(body, { scope: undefined })
  expect(await page.handleCallback()).toMatchObject({ scope: [] })

  const refused = await comingBack()
  refused.tab.answer = () => Response.json({ version: 1, error: 'invalid_grant' }, { status: 400 })
  await expect(refused.handleCallback()).rejects.toThrow('account_request_failed')
})

it('forgets a session that has expired or that somebody else wrote', async () => {
  const page = await signedIn()
  const stored = page.tab.stored.get(SESSION_KEY)!
  page.tab.now = Date.parse('2026-01-16T00:00:00.000Z')
  expect(page.session()).toBeNull()
  expect(page.tab.stored.has(SESSION_KEY)).toBe(false)

  // One millisecond before the expiry the stored session would be live again, so the texts below
  // are refused for their form alone: broken JSON, an array, a short handle and a scope that isn't
  // a list.
  page.tab.now -= 1
  for (const text of ['{', '[]', stored.replace(HANDLE, 'short'), stored.replace('["kol:read"]', '"kol:read"')]) {
    page.tab.stored.set(SESSION_KEY, text)
    expect(page.session()).toBeNull()
  }
})

it('ends the handle, forgets the session and leaves for the sign-out page', async () => {
  const page = await signedIn()
  await page.signOut('https://kol.example')
  expect(page.tab.requests).toMatchObject([
    {
      url: 'https://accounts.example/v1/public/revoke',
      init: { credentials: 'omit' },
      body: { version: 1, client_id: 'kol-web', handle: HANDLE },
    },
  ])
  expect(page.session()).toBeNull()

  await page.signOut('https://kol.example') // signed out already: there is nothing to end
  expect(page.tab.requests).toHaveLength(1)
  const signOutPage = 'https://accounts.example/sign-out?returnTo=https%3A%2F%2Fkol.example%2F'
  expect(page.tab.wentTo).toEqual([signOutPage, signOutPage])
})

// A 503 makes `post` throw, while the network failure comes straight from fetch. `signOut` turns
// both into `revoke_failed` before it reaches the lines that remove the session and leave the
// page.
it.each([
  ['the authority refuses', () => new Response(null, { status: 503 })],
  ['the network fails', () => Promise.reject(new TypeError('Failed to fetch'))],
])('keeps the session when %s to end its handle', async (_case, answer) => {
  const page = await signedIn()
  page.tab.answer = answer
  await expect(page.signOut('https://kol.example/')).rejects.toMatchObject({ code: 'revoke_failed' })
  expect(page.session()).not.toBeNull()
  expect(page.tab.wentTo).toEqual([])
})

it.each([
  '/',
  'http://kol.example/',
  'https://mirel.example/',
  'https://ada@kol.example/',
  'blob:https://kol.example/1',
])('refuses a sign-out that would send the browser on to %s', async (returnTo) => {
  const page = await signedIn()
  await expect(page.signOut(returnTo)).rejects.toMatchObject({ code: 'invalid_return_to' })
  expect(page.session()).not.toBeNull()
  expect(page.tab.requests).toEqual([])
})

it('keeps two clients of one page apart', async () => {
  const page = await comingBack()
  const { stored } = page.tab
  const other = aTab({ clientId: 'kol-admin', scopes: [], storage: storageOver(stored) })
  await other.signIn()
  expect(new URL(other.tab.wentTo[0]!).searchParams.has('scope')).toBe(false)
  // Both clients write to one map, which keeps the order of insertion. The callback of the first
  // must then take its own entry and store a session that the second can't see.
  expect([...stored.keys()]).toEqual([TRANSACTION_KEY, 'orvane.account.transaction.v1:kol-admin'])
  await page.handleCallback()
  expect(other.session()).toBeNull()
})

it.each([
  ['a client id with a blank', { clientId: 'kol web' }, 'invalid Orvane Account client configuration'],
  ['a redirect over plain HTTP', { redirectUri: 'http://kol.example/' }, 'invalid Orvane Account client configuration'],
  ['a scope given twice', { scopes: ['kol:read', 'kol:read'] }, 'invalid Orvane Account scopes'],
  ['a scope with a blank', { scopes: ['kol:read kol:run'] }, 'invalid Orvane Account scopes'],
  ['a page without digests', { crypto: {} as Crypto }, 'browser sign-in APIs are unavailable'],
])('refuses to start with %s', (_case, options, message) => {
  // Bad options throw while the client is being created, before a sign-in starts. `aTab` spreads
  // them last, so they replace its working values.
  expect(() => aTab(options)).toThrow(new TypeError(message))
})
