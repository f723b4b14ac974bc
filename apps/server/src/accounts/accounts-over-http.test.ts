/*
 * Starts the real server as a child process with a temporary database and talks to it only through
 * its routes and the sign-out command. Passwords stay in the OPAQUE client here; the server gets
 * the messages derived from them. Both tests share one server and one address, so each has to
 * delete its account at the end, and the helpers can be used only after beforeAll has filled in
 * the URL and the key stretching.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { fileURLToPath } from 'node:url'
import { client, ready, server } from '@serenity-kit/opaque'
import { TOTP } from 'otpauth'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { aKeyBundle } from '../store/test/records.ts'

/**
 * These tests take an account from sign-up to deletion as a client does: over HTTP, on the started server, with the
 * OPAQUE library and the password stretched as every client has to.
 */
const EMAIL = 'ada@example.org'
const folder = mkdtempSync(join(tmpdir(), 'accounts-'))
let program: ChildProcess
let env: Record<string, string>
let url: string
let keyStretching: 'memory-constrained'

// The order matters: the OPAQUE library has to be ready before it can create a server setup, and
// the server has to print its address before anything can be called.
beforeAll(async () => {
  await ready
  // This becomes the whole environment of the child, which inherits nothing from the test process.
  // Port 0 lets the system choose a free port.
  env = {
    ORVANE_TAVRA_DB: join(folder, 'vault.sqlite'),
    ORVANE_TAVRA_OPAQUE_SETUP: server.createSetup(),
    ORVANE_TAVRA_2FA_KEY: Buffer.alloc(32, 1).toString('base64'),
    PORT: '0',
  }
  const main = fileURLToPath(new URL('../main.ts', import.meta.url))
  program = spawn(process.execPath, [main], { env, stdio: ['ignore', 'pipe', 'ignore'] })
  // The chosen port is known only from the server's output, so the first chunk of it has to
  // contain the address.
  const [line] = await once(program.stdout!, 'data')
  url = /http:\S+/.exec(line)![0]
  // Taken from the server instead of written down here, because registration and sign-in have to
  // stretch the password in the same way.
  keyStretching = (await call('GET', '/api/auth/config')).opaque.keyStretching
})
// Waits for the exit before deleting the folder, since the running server still uses the database
// in it.
afterAll(async () => {
  program.kill()
  await once(program, 'exit')
  rmSync(folder, { recursive: true })
})

/**
 * Returns a failure as a string instead of throwing, for example '401 unauthorised', so that tests
 * can compare refusals like any other answer.
 */
async function call(method: string, path: string, body?: object, token?: string) {
  const headers = token ? { authorization: `Bearer ${token}` } : undefined
  const response = await fetch(url + path, { method, headers, body: body && JSON.stringify(body) })
  const answer = await response.json()
  return response.ok ? answer : `${response.status} ${answer.error}`
}
const post = (path: string, body?: object, token?: string) => call('POST', `/api/auth/${path}`, body, token)

/**
 * Plays both the client and the person who reads the mail: the six-digit code comes from the
 * development outbox. Returns the token of the session that sign-up opens.
 */
async function signUp(password: string): Promise<string> {
  await post('signup/start', { email: EMAIL })
  const { message } = await call('GET', `/api/dev/outbox?email=${encodeURIComponent(EMAIL)}`)
  const [code] = /\d{6}/.exec(message.text)!
  const { clientRegistrationState, registrationRequest } = client.startRegistration({ password })
  const { signupId, registrationResponse } = await post('signup/register', { email: EMAIL, code, registrationRequest })
  const answer = { password, clientRegistrationState, registrationResponse, keyStretching }
  const { registrationRecord } = client.finishRegistration(answer)
  const { sessionToken } = await post('signup/finish', { signupId, registrationRecord })
  return sessionToken
}

/** Proves the password on a pair of routes, start and finish. The client itself notices a wrong password. */
async function prove(routes: string, password: string, identity: object, token?: string) {
  const { clientLoginState, startLoginRequest } = client.startLogin({ password })
  const { loginId, loginResponse } = await post(`${routes}/start`, { ...identity, startLoginRequest }, token)
  const proof = client.finishLogin({ clientLoginState, loginResponse, password, keyStretching })
  // With a wrong password finishLogin returns nothing, so the finish route isn't called and
  // 'refused' is the client's verdict, not the server's.
  return proof ? post(`${routes}/finish`, { loginId, finishLoginRequest: proof.finishLoginRequest }, token) : 'refused'
}
const signIn = (password: string) => prove('login', password, { email: EMAIL })

/**
 * Registers the new password as sign-up does, but inside a session, and sends a key bundle made
 * out to the same account along with it.
 */
async function changePassword(password: string, accountId: string, token: string) {
  const { clientRegistrationState, registrationRequest } = client.startRegistration({ password })
  const { password: registrationResponse } = await post('credentials/start', { password: registrationRequest }, token)
  const answer = { password, clientRegistrationState, registrationResponse, keyStretching }
  const { registrationRecord } = client.finishRegistration(answer)
  const keyBundle = aKeyBundle({ userId: accountId })
  return post('credentials/finish', { password: registrationRecord, keyBundle, ifRevision: 0 }, token)
}

it('signs everybody out when the operator says so, and lets them in again', async () => {
  const token = await signUp('a password')
  // Runs as a second process with the same environment, and so on the same database, while the
  // server keeps running.
  const command = spawn(process.execPath, [fileURLToPath(new URL('../sign-out-command.ts', import.meta.url))], { env })
  expect(await text(command.stdout)).toBe('Everybody is signed out. Accounts: 1\n')
  expect(await call('GET', '/api/auth/session', undefined, token)).toBe('401 unauthorised')
  const { sessionToken } = await signIn('a password')
  // Also clears the way for the next test, which signs up with the same address.
  expect(await prove('account/delete', 'a password', {}, sessionToken)).toEqual({ ok: true })
})

it('signs up, signs in with a second step, changes the password and deletes the account', async () => {
  const { mode, opaque } = await call('GET', '/api/auth/config')
  expect([mode, opaque.suite]).toEqual(['accounts', 'ristretto255'])

  const first = await signUp('old password')
  const { accountId } = await call('GET', '/api/auth/session', undefined, first)
  const { secret } = await post('two-step/setup', undefined, first)
  const authenticator = new TOTP({ secret })
  const { recoveryCodes } = await post('two-step/confirm', { code: authenticator.generate() }, first)

  // Two full sign-ins, one finished with a code from the authenticator and one with a recovery
  // code.
  for (const code of [authenticator.generate(), recoveryCodes[0]]) {
    const { twoFactorRequired, challengeToken } = await signIn('old password')
    expect(twoFactorRequired).toBe(true)
    expect(await post('login/two-step', { challengeToken, code })).toMatchObject({ accountId })
  }

  expect(await changePassword('new password', accountId, first)).toMatchObject({ syncSeq: expect.any(Number) })
  expect(await signIn('old password')).toBe('refused')
  // The second step has to outlast the change of password.
  expect(await signIn('new password')).toMatchObject({ twoFactorRequired: true })

  // The session that changed the password is still live, as this deletion depends on it.
  expect(await prove('account/delete', 'new password', {}, first)).toEqual({ ok: true })
  // The refusal comes from the client, so login/start still has to answer for an address whose
  // account is gone.
  expect(await signIn('new password')).toBe('refused')
  expect(await call('GET', '/api/auth/session', undefined, first)).toBe('401 unauthorised')
})
