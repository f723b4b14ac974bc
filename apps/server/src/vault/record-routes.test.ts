/*
 * Sends reads and writes of key bundles, vaults, items and the change feed to a running server and
 * compares the answers. All tests but the last share one server and its store. The first test
 * needs that store empty, because it expects no key bundle and an exact list of changes. The last
 * test starts servers of its own, since it varies their options.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import { startTestServer, type TestServer } from '../../test/test-server.ts'
import { aKeyBundle, anItem, aVault } from '../store/test/records.ts'

let server: TestServer
beforeAll(async () => {
  server = await startTestServer()
})
afterAll(() => server.stop())

const notFound = { status: 404, body: { error: 'not_found' } }
const conflictWith = (currentRevision: number) => ({
  status: 409,
  body: { error: 'revision_conflict', currentRevision },
})

it('stores each revision that a device writes once, and shows it only to its owner', async () => {
  expect(await server.send('GET', '/api/key-bundle')).toMatchObject(notFound)

  const bundle = aKeyBundle()
  const write = { body: { record: bundle } }
  expect(await server.send('PUT', '/api/key-bundle', write)).toMatchObject({
    status: 200,
    body: { record: bundle, syncSeq: expect.any(Number) },
  })
  // Without ifRevision a write claims that nothing is stored yet, so repeating it conflicts with
  // the stored revision 1.
  expect(await server.send('PUT', '/api/key-bundle', write)).toMatchObject(conflictWith(1))
  expect(await server.send('GET', '/api/key-bundle')).toMatchObject({ status: 200, body: { record: bundle } })

  const vault = aVault()
  const item = anItem()
  expect(await server.send('PUT', `/api/items/${item.id}`, { body: { record: item } })).toMatchObject(notFound)
  expect(await server.send('PUT', `/api/vaults/${vault.id}`, { body: { record: vault } })).toMatchObject({
    status: 200,
    body: { record: vault, syncSeq: expect.any(Number) },
  })
  expect(await server.send('PUT', `/api/items/${item.id}`, { body: { record: item } })).toMatchObject({
    status: 200,
    body: { record: item, syncSeq: expect.any(Number) },
  })
  const next = { record: { ...item, revision: 2 }, ifRevision: 1 }
  expect(await server.send('PUT', `/api/items/${item.id}`, { body: next })).toMatchObject({ status: 200 })

  // The record names eve as its user and so matches the caller. The refusal has to come from the
  // store, which holds this vault for ada.
  const theft = { record: { ...vault, userId: 'eve' } }
  expect(await server.send('PUT', `/api/vaults/${vault.id}`, { as: 'eve', body: theft })).toMatchObject(notFound)
  // The route table has only a PUT for a single vault, so even its owner gets a 404 here.
  expect(await server.send('GET', `/api/vaults/${vault.id}`)).toMatchObject(notFound)

  const { body } = await server.send('GET', '/api/sync')
  expect(body).toEqual(server.store.sync('ada'))
  // The changes come in the order of the writes, with both revisions of the item, as the request
  // doesn't ask for items=newest.
  expect(body.changes.map((change: { record: unknown }) => change.record)).toEqual([bundle, vault, item, next.record])
})

it.each([
  ['null', 'null', 'record must be an object'],
  ['a list', '[]', 'record must be an object'],
  ['no record', {}, 'record must be an object'],
  ['a record of another item', { record: anItem({ id: 'other' }) }, 'item identity mismatch'],
  ['no JSON', '{', 'invalid JSON'],
])('a write of %s is a bad request', async (_about, body, message) => {
  const answer = await server.send('PUT', '/api/items/login', { body })
  expect(answer).toMatchObject({ status: 400, body: { error: 'invalid_request', message } })
})

// No vault has the id "new", so both conflicts name revision 0. In the second row neither valueOf
// nor toString is a function, so Number() would throw on that object. The answer must still be a
// conflict and not a server error.
it.each([
  ['a later revision', 7],
  ['no number', { valueOf: 1, toString: 1 }],
])('a write that replaces %s conflicts', async (_about, ifRevision) => {
  const record = aVault({ id: 'new' })
  const answer = await server.send('PUT', '/api/vaults/new', { body: { record, ifRevision } })
  expect(answer).toMatchObject(conflictWith(0))
})

it('takes a weak password derivation only on a server that is set up for tests', async () => {
  const weak = { body: { record: aKeyBundle({ kdf: { memoryKiB: 8, iterations: 1, parallelism: 1 } }) } }
  const auth = { mode: 'dev-token', token: 'token-of-the-tests' } as const
  // The last row shows that production outweighs the option: the same weak bundle is refused
  // again.
  for (const [options, status] of [
    [{}, 400],
    [{ allowInsecureTestKdf: true }, 200],
    [{ allowInsecureTestKdf: true, auth: { ...auth, production: true } }, 400],
  ] as const) {
    const server = await startTestServer(options)
    expect(await server.send('PUT', '/api/key-bundle', weak)).toMatchObject({ status })
    await server.stop()
  }
})
