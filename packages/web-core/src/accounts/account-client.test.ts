/*
 * Runs the account client against a real account server whose clock the tests can move. The tests
 * share one account, Ada's, and build on each other: whoever changes her password, Recovery Key or
 * key bundle must update the variables below, or later sign-ins fail. The transport records each
 * path that was answered and can drop answers on purpose. The last test deletes the account, so
 * tests that need it must come before.
 */
import { TOTP } from 'otpauth'
import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest'
import { startAccountServer } from '../../../../apps/server/test/account-server.ts'
import type { KeyBundle } from '../records/index.ts'
import { createInitialVault, type VaultSession } from '../vault/index.ts'
import { AccountClient, apiForSession, type IssuedSession } from './index.ts'

const email = 'ada@example.org'
const credentialsFinish = '/api/auth/credentials/finish'

let server: Awaited<ReturnType<typeof startAccountServer>>
let client: AccountClient
/** The paths of the requests that reached the server in this test. */
let paths: string[] = []
/** How many of the next answers to a credential change get lost on their way back. */
let lostAnswers = 0

// Ada's account as the tests so far have left it
let password = 'correct horse battery staple'
let recoveryKey: string
let token: string
let vault: VaultSession
let keyBundle: KeyBundle

// Signs Ada up in the order the server needs: the mailed code first, then the session, then a
// vault made for that session's account. Saving the credentials at the end registers the Recovery
// Key and stores the first key bundle, with `ifRevision` 0 because there is none to replace yet.
beforeAll(async () => {
  server = await startAccountServer()
  client = new AccountClient({
    baseUrl: `${server.url}/`,
    retryDelayMs: 0,
    async fetchImpl(url, init) {
      const response = await fetch(url, init)
      paths.push(url.slice(server.url.length))
      // The answer is dropped after the server has handled the request, so the change is saved
      // while the client sees a network failure. The counter goes down just for this path, because
      // `&&` skips the decrement for others.
      if (url.endsWith(credentialsFinish) && lostAnswers-- > 0) throw new TypeError('Failed to fetch')
      return response
    },
  })

  await client.startSignup(email)
  const code = (await client.devCode(email)) ?? ''
  const session = await client.finishSignup({ email, code, password })
  token = session.sessionToken
  const made = await createInitialVault(password, session.accountId, undefined, undefined, { adapter: 'js' })
  vault = made.session
  recoveryKey = made.recoveryCode
  keyBundle = made.keyBundle
  await client.changeCredentials(token, { recoveryKey, keyBundle, ifRevision: 0 })
})
afterAll(() => server.stop())

beforeEach(() => {
  // Lets the rate limits that earlier tests have used up pass.
  server.clock.advance(15 * 60_000)
  paths = []
  lostAnswers = 0
})

async function signIn(): Promise<IssuedSession> {
  return (await client.login({ email, password })) as IssuedSession
}

describe('signing in', () => {
  it('takes the password and returns a session that both clients can use', async () => {
    const session = await signIn()
    await expect(client.session(session.sessionToken)).resolves.toEqual({
      accountId: keyBundle.userId,
      email,
      method: 'password',
      recoveryKeyRegistered: true,
      vaultInitialized: true,
      fresh: true,
    })
    const api = apiForSession(session, { baseUrl: server.url })
    expect(api).toMatchObject({ baseUrl: server.url, token: session.sessionToken, userId: session.accountId })
  })

  it('takes the Recovery Key however it is typed', async () => {
    // Lower case, spaces for hyphens and surrounding white space must all lead to the same key.
    const typed = ` ${recoveryKey.toLowerCase().replaceAll('-', ' ')}\n`
    const session = (await client.loginWithRecoveryKey({ email, recoveryKey: typed })) as IssuedSession
    await expect(client.session(session.sessionToken)).resolves.toMatchObject({ method: 'recovery' })
  })

  // The three cases give the same message, status and code, so the answer doesn't reveal whether
  // an address has an account. Fifty-two zeros are a well-formed Recovery Key, so that case gets
  // as far as the server.
  it.each([
    ['a wrong password', () => client.login({ email, password: 'wrong' })],
    ['an address without an account', () => client.login({ email: 'eve@example.org', password })],
    ["another's Recovery Key", () => client.loginWithRecoveryKey({ email, recoveryKey: '0'.repeat(52) })],
  ])('sends no proof for %s', async (_what, attempt) => {
    await expect(attempt()).rejects.toMatchObject({
      message: "That email and password don't match an account.",
      status: 401,
      code: 'unauthorised',
    })
    // The finish request is missing because the client sees from the first answer that the secret
    // is wrong.
    expect(paths).toEqual(['/api/auth/login/start'])
  })

  it('sends nothing for a text that is no Recovery Key', async () => {
    await expect(client.loginWithRecoveryKey({ email, recoveryKey: 'ABCD' })).rejects.toMatchObject({
      message: "That isn't a valid Recovery Key.",
      status: 400,
      code: 'invalid_recovery_key',
    })
    expect(paths).toEqual([])
  })

  it('asks for the second step when it is on', async () => {
    const { sessionToken } = await signIn()
    const { secret } = await client.twoStepSetup(sessionToken)
    // Codes depend on the time, so they are generated at the server's clock, which earlier tests
    // have moved ahead of the real one.
    const code = () => new TOTP({ secret }).generate({ timestamp: server.clock.now() })
    const { recoveryCodes } = await client.twoStepConfirm(sessionToken, code())
    await expect(client.twoStepStatus(sessionToken)).resolves.toEqual({ enabled: true })

    const challenge = await client.login({ email, password })
    if (!('twoFactorRequired' in challenge)) throw new Error('a challenge was expected')
    // A wrong code doesn't use up the challenge: the same token completes the sign-in on the next
    // line.
    await expect(client.finishTwoFactor(challenge.challengeToken, '000')).rejects.toMatchObject({ status: 401 })
    const session = await client.finishTwoFactor(challenge.challengeToken, recoveryCodes[0]!)
    // Two-step sign-in must be off again, or `signIn` would return a challenge instead of a
    // session in the tests that follow.
    await expect(client.twoStepDisable(session.sessionToken, code())).resolves.toEqual({ enabled: false })
  })
})

describe('changing credentials', () => {
  // Runs after the outer `beforeEach`, so this session starts at the advanced time and counts as
  // fresh. The paths are cleared because signing in has added its own.
  beforeEach(async () => {
    token = (await signIn()).sessionToken
    paths = []
  })

  it('learns that a change was saved although its answers were lost', async () => {
    const next = await vault.changePassword(keyBundle, 'a new password')
    // The first two attempts are saved or recognised by the server but lost on the way back; the
    // third answer arrives and says `replayed`. That makes one start and three finish requests.
    lostAnswers = 2
    const change = { password: 'a new password', keyBundle: next, ifRevision: keyBundle.revision }
    await expect(client.changeCredentials(token, change)).resolves.toMatchObject({ record: next, replayed: true })
    expect(paths).toEqual(['/api/auth/credentials/start', ...Array(3).fill(credentialsFinish)])

    await expect(signIn()).rejects.toMatchObject({ status: 401 })
    // Changed only after the old password has been refused, since `signIn` reads this variable at
    // each call.
    password = 'a new password'
    keyBundle = next
    await expect(signIn()).resolves.toHaveProperty('sessionToken')
  })

  it('returns a retry without secrets, which finds out later whether the change was saved', async () => {
    const next = await vault.regenerateRecoveryKey(keyBundle)
    const change = { recoveryKey: next.recoveryCode, keyBundle: next.keyBundle, ifRevision: keyBundle.revision }
    // Enough lost answers to outlast the client's own attempts, so it has to give up without
    // knowing the outcome.
    lostAnswers = 4
    const error = await client.changeCredentials(token, change).catch((failure) => failure)
    expect(error).toMatchObject({ code: 'credentials_outcome_unknown', retry: { body: expect.any(String) } })
    expect(JSON.stringify([error, error.message, error.stack])).not.toContain(next.recoveryCode)
    // There is no `password` member, because `JSON.stringify` leaves out undefined values. The
    // idempotency key travels in the body, so a retry repeats the very same change.
    expect(Object.keys(JSON.parse(error.retry.body))).toEqual(['recovery', 'keyBundle', 'ifRevision', 'idempotencyKey'])

    await expect(client.retryCredentialsFinish(token, error.retry)).resolves.toMatchObject({ replayed: true })
    keyBundle = next.keyBundle
    await expect(client.loginWithRecoveryKey({ email, recoveryKey: next.recoveryCode })).resolves.toBeDefined()
  })
})

describe('a sign-in that is older than ten minutes', () => {
  const refused = { status: 401, code: 'reauth_required' }
  const passkey = { credentialId: 'a'.repeat(16), prfOutput: new Uint8Array(32), prfSalt: new Uint8Array(32) }

  async function anOldSession() {
    const session = await signIn()
    // One millisecond past the ten minutes within which a sign-in counts as fresh.
    server.clock.advance(10 * 60_000 + 1)
    return apiForSession(session, { baseUrl: server.url })
  }

  it('changes the passkeys of the key bundle, and neither way in that the owner knows by heart or on paper', async () => {
    const api = await anOldSession()
    const newPassword = await vault.changePassword(keyBundle, 'of a thief')
    const { keyBundle: newRecoveryKey } = await vault.regenerateRecoveryKey(keyBundle)
    // Keeps the password and the wrapped keys but lowers the key derivation to 9 iterations, which
    // must need a fresh sign-in too.
    const weaker = { ...keyBundle, revision: keyBundle.revision + 1, kdf: { ...keyBundle.kdf, iterations: 9 } }
    for (const next of [newPassword, newRecoveryKey, weaker]) {
      await expect(api.putKeyBundle(next, keyBundle.revision)).rejects.toMatchObject(refused)
    }
    await expect(api.getKeyBundle()).resolves.toEqual(keyBundle)
    // The same bundle with an outdated revision gets 409 instead of 401, so the conflict is
    // reported ahead of the demand to sign in again.
    await expect(api.putKeyBundle(newPassword, keyBundle.revision - 1)).rejects.toMatchObject({ status: 409 })

    const added = await vault.addPasskeyUnlock(keyBundle, passkey)
    await api.putKeyBundle(added, keyBundle.revision)
    // Removing the passkey makes a further revision, so it is stored as the replacement of
    // `added`, not of the bundle before it.
    keyBundle = vault.removePasskeyUnlock(added, passkey.credentialId)
    await api.putKeyBundle(keyBundle, added.revision)
    await expect(api.getKeyBundle()).resolves.toEqual(keyBundle)
  })

  it('deletes no vault, since nothing in it could be opened then', async () => {
    const api = await anOldSession()
    const home = await vault.createVault('home')
    await api.putVault(home)
    // Deleting a vault is an ordinary write with `deleted` set. The old session may create the
    // vault one line earlier, but not do this.
    await expect(api.putVault({ ...home, revision: 2, deleted: true }, 1)).rejects.toMatchObject(refused)
  })

  it('stores the first key bundle of an account', async () => {
    await client.startSignup('ben@example.org')
    const code = (await client.devCode('ben@example.org')) ?? ''
    const session = await client.finishSignup({ email: 'ben@example.org', code, password })
    server.clock.advance(60 * 60_000)
    // Ada's bundle under the new account's id is enough here. An hour-old session may store it, as
    // no existing way in is replaced.
    const first = { ...keyBundle, userId: session.accountId, revision: 1 }
    await expect(apiForSession(session, { baseUrl: server.url }).putKeyBundle(first)).resolves.toBeDefined()
  })
})

describe('an incomplete change of credentials', () => {
  it.each([
    ['without a key bundle', { keyBundle: undefined }, 'keyBundle and ifRevision are required'],
    ['without the replaced revision', { ifRevision: undefined }, 'keyBundle and ifRevision are required'],
    ['with a negative revision', { ifRevision: -1 }, 'keyBundle and ifRevision are required'],
    ['with half a revision', { ifRevision: 1.5 }, 'keyBundle and ifRevision are required'],
    ['without any secret', { password: undefined }, 'nothing to change'],
    ['with a text that is no Recovery Key', { recoveryKey: 'ABCD' }, 'invalid recovery key'],
  ])('sends nothing %s', async (_what, fault, message) => {
    // The fault is spread last, so its undefined members override the valid ones.
    const change = { password: 'another', keyBundle, ifRevision: 1, ...fault } as never
    await expect(client.changeCredentials('token', change)).rejects.toThrow(message)
    expect(paths).toEqual([])
  })
})

describe('an answer', () => {
  // Answers with one prepared response and no server. A response body can be read once, so each
  // case brings its own.
  const clientThatGets = (response: Response) => new AccountClient({ fetchImpl: async () => response })

  it.each([
    ['its message', Response.json({ error: 'rate_limited', message: 'slow down' }, { status: 429 }), 'slow down'],
    ['its code', Response.json({ error: 'rate_limited' }, { status: 429 }), 'rate_limited'],
    ['its status when a proxy has sent it', Response.json({ error: {}, message: {} }, { status: 429 }), 'HTTP 429'],
    ['its status when it is no JSON', new Response('<html>', { status: 429 }), 'HTTP 429'],
  ])('that refuses a request becomes an error with %s', async (_what, response, message) => {
    await expect(clientThatGets(response).startSignup(email)).rejects.toMatchObject({ message, status: 429 })
  })

  it('that does not come from a vault server is no success', async () => {
    // The status is 200 by default, so the unreadable body alone must make the call fail.
    const page = new Response('<html>Sign in to the network</html>')
    await expect(clientThatGets(page).config()).rejects.toThrow("The server's answer could not be read.")
  })
})

describe('leaving', () => {
  // Any rejection counts as signed out, whatever its cause.
  const isLive = (sessionToken: string) => client.session(sessionToken).then(Boolean, () => false)

  it('signs out the other sessions, or this one', async () => {
    const [here, there] = [(await signIn()).sessionToken, (await signIn()).sessionToken]
    await client.logoutOthers(here)
    expect([await isLive(here), await isLive(there)]).toEqual([true, false])
    await client.logout(here)
    expect(await isLive(here)).toBe(false)
  })

  it('deletes the account once its password is proven', async () => {
    const { sessionToken } = await signIn()
    // Drops the sign-in's own paths, so the check below sees just the deletion's first request.
    paths = []
    await expect(client.deleteAccount(sessionToken, 'wrong')).rejects.toMatchObject({
      message: 'The vault password is incorrect.',
      status: 401,
      code: 'unauthorised',
    })
    expect(paths).toEqual(['/api/auth/account/delete/start'])
    await expect(client.deleteAccount(sessionToken, password)).resolves.toEqual({ ok: true })
    expect(await isLive(sessionToken)).toBe(false)
    await expect(signIn()).rejects.toMatchObject({ status: 401 })
  })
})
