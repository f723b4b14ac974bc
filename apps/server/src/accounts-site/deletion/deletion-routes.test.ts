/*
 * Sends requests to a running host and checks how the deletion routes refuse them, both under
 * /api/auth and under /v1. A fresh host is started before each test and stopped after it. The
 * shape of a refusal shows which layer spoke: one carries a version, the other a message, so a
 * check made in the wrong order or place fails the comparison.
 */
import { randomUUID } from 'node:crypto'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { type Host, ORIGIN, startHost } from './test/host.ts'

const COMMIT = '/api/auth/deletions'
/**
 * No deletion has this random id, so a signed-in reader gets operation_not_found.
 */
const STATUS = `${COMMIT}/${randomUUID()}`
const START = '/api/auth/deletion-intents/start'
const FINISH = '/api/auth/deletion-intents/finish'

let host: Host
beforeEach(async () => {
  host = await startHost()
})
afterEach(() => host.stop())

const refused = (status: number, error: string) => ({ status, body: { version: 1, error } })
/** The form in which the other routes of the vault server refuse. */
const refusedSaying = (status: number, error: string, message: string) => ({ status, body: { error, message } })
const commit = { version: 1, intent: 'x' }
/**
 * A function, because the tables below are built before beforeEach has assigned the host.
 */
const signedIn = () => host.bearer

it.each([
  ['with a wrong status token', () => ({ authorization: 'DeletionStatus x' }), refused(401, 'unauthorised')],
  ['by somebody else', signedIn, refused(404, 'operation_not_found')],
  ['by a caller who is not signed in', () => ({}), refusedSaying(401, 'unauthorised', 'unauthorised')],
])('reading the status is refused %s', async (_about, headers, answer) => {
  expect(await host.send('GET', STATUS, headers())).toMatchObject(answer)
})

// The long token makes a header of 7 + 194 = 201 characters, one above the limit of 200, so it
// isn't taken for an ended session. The body '{' is broken JSON: had it been read first, the
// answer would be about the body and not about the caller or origin.
it.each([
  ['a malformed intent', COMMIT, signedIn, commit, refused(401, 'invalid_intent')],
  ['a body that is no commit', COMMIT, signedIn, {}, refused(400, 'invalid_request')],
  [
    'a session token that is too long',
    COMMIT,
    () => ({ authorization: `Bearer ${'x'.repeat(194)}` }),
    commit,
    refusedSaying(401, 'unauthorised', 'unauthorised'),
  ],
  [
    "another site's page, before the body is read",
    COMMIT,
    () => ({ ...host.bearer, origin: ORIGIN }),
    '{',
    refusedSaying(403, 'forbidden', 'request origin is not allowed'),
  ],
  [
    'a caller who is not signed in, before the body is read',
    START,
    () => ({}),
    '{',
    refusedSaying(401, 'unauthorised', 'unauthorised'),
  ],
  ['a malformed proof', FINISH, signedIn, null, refusedSaying(400, 'invalid_request', 'invalid deletion request')],
  ['a caller without a cookie on the accounts site', '/v1/deletions', () => ({}), commit, refused(401, 'unauthorised')],
  [
    "another site's page on the accounts site",
    '/v1/deletions',
    () => ({ ...host.cookie, 'x-csrf-token': '' }),
    commit,
    refused(403, 'csrf_failed'),
  ],
])('the deletion routes refuse %s', async (_about, path, headers, body, answer) => {
  expect(await host.send('POST', path, headers(), body)).toMatchObject(answer)
})

// The intent is proved while the session lives. After the logout the bearer token still passes as
// that of an ended session, which may only repeat a commit, so the refusal has the versioned form.
it('a session that is over begins nothing new', async () => {
  const body = { version: 1, intent: await host.prove() }
  await host.send('POST', '/api/auth/logout', host.bearer)
  expect(await host.send('POST', COMMIT, host.bearer, body)).toMatchObject(refused(401, 'unauthorised'))
  expect(await host.send('POST', '/v1/deletions', host.cookie, body)).toMatchObject(refused(401, 'unauthorised'))
})

it('the routes do not exist unless the host has switched them on', async () => {
  const alone = await startHost({ hasDeletionRoutes: false })
  for (const path of ['/deletions', '/deletion-intents/start', '/deletion-intents/finish']) {
    expect(await alone.send('POST', `/api/auth${path}`, alone.bearer, commit)).toMatchObject({ status: 404 })
    expect(await alone.send('POST', `/v1${path}`, alone.cookie, commit)).toMatchObject({ status: 404 })
  }
  // The error is not_found and not operation_not_found, so the route itself is absent.
  expect(await alone.send('GET', STATUS, alone.bearer)).toMatchObject({ status: 404, body: { error: 'not_found' } })
  // The afterEach hook stops only the shared host.
  await alone.stop()
})
