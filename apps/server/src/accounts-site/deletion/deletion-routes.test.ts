import { randomUUID } from 'node:crypto'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { type Host, ORIGIN, startHost } from './test/host.ts'

const COMMIT = '/api/auth/deletions'
const STATUS = `${COMMIT}/${randomUUID()}`
const START = '/api/auth/deletion-intents/start'
const FINISH = '/api/auth/deletion-intents/finish'

let host: Host
beforeEach(async () => {
  host = await startHost()
})
afterEach(() => host.stop())

const refused = (status: number, error: string) => ({ status, body: { version: 1, error } })
/** The other routes of the vault server answer so. */
const refusedSaying = (status: number, error: string, message: string) => ({ status, body: { error, message } })
const commit = { version: 1, intent: 'x' }
const signedIn = () => host.bearer

it.each([
  ['a wrong capability', () => ({ authorization: 'DeletionStatus x' }), refused(401, 'unauthorised')],
  ["somebody else's deletion", signedIn, refused(404, 'operation_not_found')],
  ['nobody', () => ({}), refusedSaying(401, 'unauthorised', 'unauthorised')],
])('the status answers %s', async (_about, headers, answer) => {
  expect(await host.send('GET', STATUS, headers())).toMatchObject(answer)
})

it.each([
  ['an intent that is none', COMMIT, signedIn, commit, refused(401, 'invalid_intent')],
  ['a body that is no commit', COMMIT, signedIn, {}, refused(400, 'invalid_request')],
  [
    'a text longer than any token',
    COMMIT,
    () => ({ authorization: `Bearer ${'x'.repeat(194)}` }),
    commit,
    refusedSaying(401, 'unauthorised', 'unauthorised'),
  ],
  [
    "another site's page before it has read anything",
    COMMIT,
    () => ({ ...host.bearer, origin: ORIGIN }),
    '{',
    refusedSaying(403, 'forbidden', 'request origin is not allowed'),
  ],
  ['nobody, whatever they send', START, () => ({}), '{', refusedSaying(401, 'unauthorised', 'unauthorised')],
  ['a proof that is none', FINISH, signedIn, null, refusedSaying(400, 'invalid_request', 'invalid deletion request')],
  ['no cookie on the accounts site', '/v1/deletions', () => ({}), commit, refused(401, 'unauthorised')],
  [
    "another site's page on the accounts site",
    '/v1/deletions',
    () => ({ ...host.cookie, 'x-csrf-token': '' }),
    commit,
    refused(403, 'csrf_failed'),
  ],
])('a request to delete refuses %s', async (_about, path, headers, body, answer) => {
  expect(await host.send('POST', path, headers(), body)).toMatchObject(answer)
})

it('a session that is over begins nothing new', async () => {
  const body = { version: 1, intent: await host.prove() }
  await host.send('POST', '/api/auth/logout', host.bearer)
  expect(await host.send('POST', COMMIT, host.bearer, body)).toMatchObject(refused(401, 'unauthorised'))
  expect(await host.send('POST', '/v1/deletions', host.cookie, body)).toMatchObject(refused(401, 'unauthorised'))
})

it('nothing is there where no host has switched it on', async () => {
  const alone = await startHost({ reaching: false })
  for (const path of ['/deletions', '/deletion-intents/start', '/deletion-intents/finish']) {
    expect(await alone.send('POST', `/api/auth${path}`, alone.bearer, commit)).toMatchObject({ status: 404 })
    expect(await alone.send('POST', `/v1${path}`, alone.cookie, commit)).toMatchObject({ status: 404 })
  }
  expect(await alone.send('GET', STATUS, alone.bearer)).toMatchObject({ status: 404, body: { error: 'not_found' } })
  await alone.stop()
})
