/*
 * Runs the API client against a real HTTP server on the loopback address, so that request lines,
 * headers and bodies are checked as they arrive. The server pushes each request to `received` and
 * replies with what `answer` holds at that moment. A test therefore changes `answer` first, makes
 * its call, and then looks at the result or at `received`. Both variables and the client are
 * renewed before each test, so no test depends on an earlier one. Where the connection itself has
 * to fail, the client's `fetch` field is replaced instead.
 */
import { once } from 'node:events'
import { createServer, type IncomingHttpHeaders } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { afterAll, afterEach, beforeEach, expect, it, vi } from 'vitest'
import type {
  ItemRecord,
  ItemShare,
  KeyBundle,
  SharingIdentity,
  VaultKeyEnvelope,
  VaultMembership,
  VaultRecord,
  VaultRotationPlan,
} from '../records/index.ts'
import { ApiRequestError } from './api-requests.ts'
import { OrvaneTavraApi } from './client.ts'

/**
 * The body stays text, so that an absent body shows as an empty string and JSON is compared
 * character by character.
 */
interface ReceivedRequest {
  line: string
  headers: IncomingHttpHeaders
  body: string
}

let received: ReceivedRequest[] = []
let answer = { status: 200, body: '{}' }

/**
 * The push waits for the whole body, and the reply goes out after it. Once a call has settled with
 * an answer, its request is therefore in `received`.
 */
const server = createServer(async (request, response) => {
  received.push({ line: `${request.method} ${request.url}`, headers: request.headers, body: await text(request) })
  response.writeHead(answer.status).end(answer.body)
})
// Port 0 lets the system pick a free port. It is known only once the server listens, so `baseUrl`
// can't be built earlier.
await once(server.listen(0, '127.0.0.1'), 'listening')
const baseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`

let api: OrvaneTavraApi

beforeEach(() => {
  received = []
  // Has a `record`, `records` and `changes` of the right types, so one body gets past the checks
  // of every call in the table below.
  answer = { status: 200, body: '{"record":{},"records":[],"changes":[]}' }
  api = new OrvaneTavraApi({ baseUrl, token: 'session-token', userId: 'ada' })
})
afterEach(() => vi.unstubAllGlobals())
afterAll(() => {
  server.close()
  // `fetch` may keep connections open for reuse, and `close` alone only stops new ones from being
  // accepted.
  server.closeAllConnections()
})

// The client doesn't look into records, so the tests send the smallest ones that can be told apart.
const keyBundle = { kind: 'userKeyBundle' } as KeyBundle
/**
 * The space here and the slash in the item's id show that ids are percent-encoded: `a/b` has to
 * arrive as `a%2Fb`, or it would be two segments of the path.
 */
const vault = { kind: 'vault', id: 'my home' } as VaultRecord
const item = { kind: 'item', id: 'a/b' } as ItemRecord
const identity = { kind: 'sharingIdentity' } as SharingIdentity
const share = { kind: 'itemShare' } as ItemShare
const plan = { vault } as VaultRotationPlan
const itemPlan = { item, shares: [share] }
const membership = { kind: 'vaultMembership' } as VaultMembership
const envelope = { kind: 'vaultKeyEnvelope' } as VaultKeyEnvelope

// A row holds the expected request line, the call, and the expected body, with null for none.
// Left-out revisions are expected as `"ifRevision":null`, since JSON would drop an undefined one.
// Asking for the identity of `ada` gives the same path as asking for none, because that is the
// client's own `userId`.
it.each<[string, () => Promise<unknown>, object | null]>([
  ['GET /api/key-bundle', () => api.getKeyBundle(), null],
  ['GET /api/sync?after=0', () => api.sync(), null],
  ['GET /api/sync?after=41', () => api.sync(41), null],
  ['GET /api/sync?after=0&items=newest', () => api.sync(0, { newestItems: true }), null],
  ['PUT /api/key-bundle', () => api.putKeyBundle(keyBundle, 3), { record: keyBundle, ifRevision: 3 }],
  ['PUT /api/vaults/my%20home', () => api.putVault(vault), { record: vault, ifRevision: null }],
  ['PUT /api/items/a%2Fb', () => api.putItem(item), { record: item, ifRevision: null }],
  ['GET /api/sharing/identity', () => api.getSharingIdentity(), null],
  ['GET /api/sharing/identity', () => api.getSharingIdentity('ada'), null],
  ['GET /api/sharing/identity/ben', () => api.getSharingIdentity('ben'), null],
  ['POST /api/site-continuity/check', () => api.checkSiteContinuity('a.example'), { domain: 'a.example' }],
  ['PUT /api/sharing/identity', () => api.putSharingIdentity(identity), { record: identity, ifRevision: null }],
  [
    'PUT /api/sharing/vaults/home/shares',
    () => api.commitVaultShare('home', membership, envelope, 1),
    { membership, envelope, ifRevision: 1 },
  ],
  ['GET /api/sharing/vaults/home/members', () => api.listVaultMemberships('home'), null],
  ['PUT /api/sharing/vaults/home/rotate', () => api.commitVaultRotation('home', plan), { plan }],
  ['GET /api/sharing/vaults/home/snapshot', () => api.getSharedVaultSnapshot('home'), null],
  ['GET /api/sharing/incoming/vaults', () => api.listIncomingVaultShares(), null],
  ['GET /api/sharing/incoming/items', () => api.listIncomingItemShares(), null],
  [
    'PUT /api/sharing/items/bank/recipients/ben',
    () => api.putItemShare('bank', 'ben', share),
    { record: share, ifRevision: null },
  ],
  ['GET /api/sharing/items/bank/recipients', () => api.listItemShares('bank'), null],
  ['PUT /api/sharing/items/bank/rotate', () => api.commitItemShareRotation('bank', itemPlan), { plan: itemPlan }],
  ['GET /api/sharing/items/bank', () => api.getSharedItem('bank'), null],
  ['POST /api/auth/account/delete/start', () => api.startAccountDeletion('proof'), { startLoginRequest: 'proof' }],
  [
    'POST /api/auth/account/delete/finish',
    () => api.finishAccountDeletion('login-1', 'proof'),
    { loginId: 'login-1', finishLoginRequest: 'proof' },
  ],
])('sends %s', async (line, call, body) => {
  await call()
  // Compares the whole list, so a repeated or additional request fails the test too.
  expect(received).toEqual([{ line, headers: expect.anything(), body: body ? JSON.stringify(body) : '' }])
  expect(received[0]!.headers).toMatchObject({
    authorization: 'Bearer session-token',
    'x-orvane-tavra-user': 'ada',
    'content-type': 'application/json',
  })
})

it('returns the whole answer, or only the record or records that were asked for', async () => {
  // One body serves three calls: the write returns all of it, `getKeyBundle` takes out `record`,
  // and `listItemShares` takes out `records`.
  answer.body = JSON.stringify({ record: { revision: 2 }, records: [{ revision: 3 }], syncSeq: 9 })
  expect(await api.putItem(item, 1)).toEqual({ record: { revision: 2 }, records: [{ revision: 3 }], syncSeq: 9 })
  expect(await api.getKeyBundle()).toEqual({ revision: 2 })
  expect(await api.listItemShares('bank')).toEqual([{ revision: 3 }])
})

it('reads its fields when a request starts', async () => {
  // Assigned after construction, so the constructor's trimming of a final slash doesn't apply to
  // this `baseUrl`.
  Object.assign(api, { baseUrl: `${baseUrl}/vault`, token: null, userId: 'ben' })
  await api.sync()
  expect(received[0]!.line).toBe('GET /vault/api/sync?after=0')
  // A null token has to leave the header out altogether, not send `Bearer null`.
  expect(received[0]!.headers).not.toHaveProperty('authorization')
  expect(received[0]!.headers['x-orvane-tavra-user']).toBe('ben')
})

it('lets a call add headers and replace its own', async () => {
  await api.request('/api/agent', { method: 'POST', headers: { 'content-type': 'text/plain', 'x-extra': '2' } })
  expect(received[0]).toMatchObject({
    line: 'POST /api/agent',
    headers: { 'content-type': 'text/plain', 'x-extra': '2' },
  })
})

it('takes a base address with or without a slash at its end', async () => {
  // Without the trimming, the path would arrive as `//api/sync?after=0`.
  await new OrvaneTavraApi({ baseUrl: `${baseUrl}/` }).sync()
  expect(received[0]!.line).toBe('GET /api/sync?after=0')
})

it('brings no token along unless the build defines one', () => {
  expect(new OrvaneTavraApi().token).toBeNull()
  // The client reads this name as a free global through `typeof`, so a stub is enough to stand for
  // a build that defines it.
  vi.stubGlobal('__TAVRA_DEV_TOKEN__', 'token-of-this-build')
  expect(new OrvaneTavraApi().token).toBe('token-of-this-build')
  // A default value replaces only undefined. An explicit null stays null, even while the stub
  // defines a token.
  expect(new OrvaneTavraApi({ token: null }).token).toBeNull()
})

// The message is the first that exists of the answer's `message`, its `error`, and `HTTP` with the
// status. The last two rows have neither field, so they fall through to the status, and `code`
// stays undefined.
it.each([
  [
    'a revision conflict',
    409,
    '{"error":"revision_conflict","currentRevision":7}',
    { message: 'revision_conflict', code: 'revision_conflict', currentRevision: 7 },
  ],
  [
    'a refusal with a sentence',
    400,
    '{"error":"invalid_request","message":"invalid item kind"}',
    { message: 'invalid item kind', code: 'invalid_request', currentRevision: undefined },
  ],
  ["a proxy's page", 502, '<h1>Bad gateway</h1>', { message: 'HTTP 502', code: undefined }],
  ['JSON that is no object', 500, 'null', { message: 'HTTP 500', code: undefined }],
])('fails with what the server said: %s', async (_case, status, body, expected) => {
  answer = { status, body }
  // Turns the failure into a value. If the write succeeded, its answer would land here and fail
  // the next check.
  const failure = await api.putItem(item).catch((error) => error)
  expect(failure).toBeInstanceOf(ApiRequestError)
  expect(failure).toMatchObject({ status, ...expected })
})

it('calls `onUnauthorised` at every 401, and at nothing else', async () => {
  const onUnauthorised = vi.fn()
  api.onUnauthorised = onUnauthorised
  answer = { status: 403, body: '{"error":"forbidden"}' }
  await expect(api.sync()).rejects.toThrow('forbidden')
  expect(onUnauthorised).not.toHaveBeenCalled()

  answer = { status: 401, body: '' }
  await expect(api.sync()).rejects.toThrow('HTTP 401')
  // The mock isn't reset after the 403, so this count covers both requests.
  expect(onUnauthorised).toHaveBeenCalledExactlyOnceWith()
})

it('reads a missing key bundle or sharing identity as null, and other missing things as failures', async () => {
  answer = { status: 404, body: '{"error":"not_found"}' }
  expect(await api.getKeyBundle()).toBeNull()
  expect(await api.getSharingIdentity('ben')).toBeNull()
  await expect(api.getSharedItem('bank')).rejects.toMatchObject({ status: 404, code: 'not_found' })
  // The body still says `not_found`. Only together with status 404 does that code mean null.
  answer.status = 403
  await expect(api.getKeyBundle()).rejects.toMatchObject({ status: 403 })
})

it.each<[string, () => Promise<unknown>]>([
  ['no key bundle', () => api.getKeyBundle()],
  ['no sharing identity', () => api.getSharingIdentity('ben')],
  ['no changes', () => api.sync()],
  ['no members', () => api.listVaultMemberships('home')],
  ['no recipients', () => api.listItemShares('bank')],
  ['nothing shared', () => api.listIncomingVaultShares()],
])('never reads %s from an answer that is not the vault server’s', async (_what, read) => {
  // The first two bodies aren't JSON, and the next three lack the expected field. The last has the
  // right names with wrong types: taken at its word, `"record":null` would pass for a key bundle
  // that doesn't exist.
  for (const body of [
    '<h1>Sign in to the network</h1>',
    '',
    '{}',
    '[]',
    '"Not found"',
    '{"record":null,"records":{}}',
  ]) {
    answer = { status: 200, body }
    await expect(read()).rejects.toThrow('The answer did not come from the vault server.')
  }
  // Lacks the code `not_found`, so even the calls that can return null have to fail.
  answer = { status: 404, body: '<h1>No such page</h1>' }
  await expect(read()).rejects.toMatchObject({ status: 404 })
})

it.each<[string, () => Promise<unknown>]>([
  ['a key bundle', () => api.putKeyBundle(keyBundle)],
  ['a vault', () => api.putVault(vault)],
  ['an item', () => api.putItem(item)],
  ['a revocation', () => api.commitVaultRotation('home', plan)],
  ['a shared vault', () => api.getSharedVaultSnapshot('home')],
  ['a shared item', () => api.getSharedItem('bank')],
])("does not take a proxy's page for the server's answer: %s", async (_case, call) => {
  // `{}` isn't among these bodies, because these calls require JSON but don't check its fields.
  for (const body of ['<h1>Sign in to the network</h1>', '']) {
    answer.body = body
    await expect(call()).rejects.toThrow('The answer did not come from the vault server.')
  }
})

it('reads a success without JSON as an empty answer when the caller needs none', async () => {
  // `request` called directly leaves `needsAnswer` false, unlike the calls made through `read` and
  // `send`.
  answer.body = ''
  expect(await api.request('/api/anything')).toEqual({})
})

it('passes on a failure of the transport, before the answer and in the middle of it', async () => {
  const lost = new TypeError('connection lost')
  api.fetch = () => Promise.reject(lost)
  await expect(api.getKeyBundle()).rejects.toBe(lost)
  // The status promises success but the body breaks off. The same error object has to come out,
  // not the complaint about a foreign answer.
  api.fetch = async () => ({ ok: true, status: 200, json: () => Promise.reject(lost) })
  await expect(api.getKeyBundle()).rejects.toBe(lost)
  // The status of a refusal has arrived, and that is enough.
  api.fetch = async () => ({ ok: false, status: 409, json: () => Promise.reject(lost) })
  await expect(api.getKeyBundle()).rejects.toMatchObject({ status: 409 })
})

it('can be aborted', async () => {
  // Already aborted before the call, so nothing may reach the server.
  const signal = AbortSignal.abort()
  await expect(api.request('/api/sync', { signal })).rejects.toMatchObject({ name: 'AbortError' })
  expect(received).toEqual([])
})
