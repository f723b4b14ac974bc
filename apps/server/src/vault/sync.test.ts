/*
 * Checks which cursors the sync route refuses, which changes it answers with, and how it sends a
 * feed too large for one go. One server and store serve all tests, so `bea`, `cleo` and `ada` each
 * have a feed of their own. For the large feed, a spy around `syncText` counts the pieces read and
 * notes when reading ends, which shows what the server does while a client stalls or leaves. The
 * last test deletes the changes of `ada`, so it has to stay last.
 */
import { connect } from 'node:net'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest'
import { proofOf, startTestServer, type TestServer } from '../../test/test-server.ts'
import { anItem, aVault } from '../store/test/records.ts'
import { readChanges } from './record-routes.ts'

let server: TestServer
beforeAll(async () => {
  server = await startTestServer()
})
afterAll(() => server.stop())

// Each value fails differently: -1 is below zero, 1.5 is no integer, `abc` becomes `NaN`, and
// 9007199254740992 is 2^53, one more than the largest safe integer.
it.each(['-1', '1.5', 'abc', '9007199254740992'])('the cursor %s is refused', async (after) => {
  const answer = await server.send('GET', `/api/sync?after=${after}`)
  expect(answer).toMatchObject({ status: 400, body: { error: 'invalid_request', message: 'invalid sync cursor' } })
})

it('answers with the changes after the cursor, and with the cursor for the next request', async () => {
  server.store.putVault('bea', 'one', aVault({ id: 'one', userId: 'bea' }))
  const { syncSeq } = server.store.putVault('bea', 'two', aVault({ id: 'two', userId: 'bea' }))
  const read = async (search: string) => (await server.send('GET', `/api/sync${search}`, { as: 'bea' })).body
  expect(await read('')).toMatchObject({ cursor: syncSeq, changes: [{ entityId: 'one' }, { entityId: 'two' }] })
  // An empty cursor counts as 0, just like none at all.
  expect(await read('?after=')).toEqual(await read(''))
  // The cursor itself is excluded: one less than the last change still brings `two`, the last
  // change itself brings nothing.
  expect(await read(`?after=${syncSeq - 1}`)).toMatchObject({ cursor: syncSeq, changes: [{ entityId: 'two' }] })
  expect(await read(`?after=${syncSeq}`)).toEqual({ cursor: syncSeq, changes: [] })
})

it('leaves out the earlier versions of items only for clients that ask for it', async () => {
  server.store.putVault('cleo', 'cleo-home', aVault({ id: 'cleo-home', userId: 'cleo' }))
  const item = anItem({ id: 'cleo-login', vaultId: 'cleo-home', userId: 'cleo' })
  // The last argument is the revision to be replaced: `0 || null` gives `null` for the first, and
  // the second replaces 1.
  for (const revision of [1, 2]) server.store.putItem('cleo', item.id, { ...item, revision }, revision - 1 || null)
  const read = async (search: string) => (await server.send('GET', `/api/sync${search}`, { as: 'cleo' })).body
  const { cursor, changes } = await read('')
  // The vault, then revisions 1 and 2 of the item. `changes[1]` is the one that `items=newest`
  // leaves out below, with the cursor unchanged.
  expect(changes).toHaveLength(3)
  expect(await read('?after=0&items=newest')).toEqual({ cursor, changes: [changes[0], changes[2]] })
})

describe('a feed of many megabytes', () => {
  /** How many pieces of the feed the server has read. */
  let pieces = 0
  let finished = false

  beforeAll(() => {
    // 8 characters times 60,000 make 480,000 for each item, so the 60 items hold 28.8 million.
    const encryptedPayload = { ...anItem().encryptedPayload, ciphertext: 'c2VhbGVk'.repeat(60_000) }
    server.store.putVault('ada', 'ada-home', aVault())
    for (let number = 1; number <= 60; number++) {
      const id = `item-${number}`
      server.store.putItem('ada', id, anItem({ id, encryptedPayload }))
    }

    // Bound before the spy takes its place; otherwise the mock would call itself.
    const syncText = server.store.syncText.bind(server.store)
    vi.spyOn(server.store, 'syncText').mockImplementation(function* (...question) {
      // A generator's body starts with its first `next()`, so the counters are reset when a
      // reading begins, not when `syncText` is called.
      pieces = 0
      finished = false
      try {
        for (const piece of syncText(...question)) {
          pieces++
          yield piece
        }
      } finally {
        // Reached also when the consumer stops early, since closing a generator that waits at
        // `yield` runs its `finally`.
        finished = true
      }
    })
  })

  it('arrives whole, and others get their turn between its pieces', async () => {
    let turns = 0
    // Each callback books the next one, so `turns` grows whenever the event loop gets round to it.
    // `immediate` holds the latest, which is the one to clear.
    let immediate = setImmediate(function takeTurn() {
      turns++
      immediate = setImmediate(takeTurn)
    })
    const principal = { kind: 'user', userId: 'ada', session: null } as const
    const { body } = readChanges({ store: server.store, query: new URLSearchParams(), principal })
    let text = ''
    for await (const piece of body as AsyncIterable<string>) text += piece
    clearImmediate(immediate)

    expect(JSON.parse(text)).toEqual(server.store.sync('ada'))
    expect(pieces).toBeGreaterThan(20)
    // Between n pieces there are n - 1 gaps, and each must have let others in.
    expect(turns).toBeGreaterThanOrEqual(pieces - 1)
  })

  /** Whatever the server still does by itself, it does within these turns. */
  async function someTurns() {
    for (let turn = 0; turn < 200; turn++) await nextTurn()
  }

  it('is read no faster than the client takes it, and no further once the client has left', async () => {
    const { authorization } = proofOf('ada')
    const client = connect(server.port, '127.0.0.1').pause()
    client.write(
      `GET /api/sync HTTP/1.1\r\nhost: a\r\nauthorization: ${authorization}\r\nx-orvane-tavra-user: ada\r\n\r\n`,
    )
    await expect.poll(() => pieces).toBeGreaterThan(0)
    // Time enough for a server that ignored the stalled client to read on to the end.
    await someTurns()
    expect(finished).toBe(false)
    client.resetAndDestroy()
    await expect.poll(() => finished).toBe(true)
    // The whole feed takes more than 20 pieces, as the first test of this group shows.
    expect(pieces).toBeLessThan(20)
  })

  it('is read only once at a time when a client sends many requests on one connection without waiting', async () => {
    const readings = vi.mocked(server.store.syncText).mock.calls
    // Earlier tests have read the feed too, so only the calls from here on count.
    const readBefore = readings.length
    const client = connect(server.port, '127.0.0.1').pause()
    const { authorization } = proofOf('ada')
    const headers = `host: a\r\nauthorization: ${authorization}\r\nx-orvane-tavra-user: ada\r\n`
    client.write(`GET /api/sync HTTP/1.1\r\n${headers}\r\n`.repeat(20))
    await expect.poll(() => readings.length).toBeGreaterThan(readBefore)
    await someTurns()
    // The paused client never takes the first answer, so the other 19 requests must not have
    // started a reading.
    expect(readings.length - readBefore).toBe(1)
    client.resetAndDestroy()
  })

  it('never looks complete to the client when it breaks off', async () => {
    const response = await fetch(`${server.url}/api/sync`, { headers: proofOf('ada') })
    // `fetch` resolves once the headers are there, so this changes the feed while it is still
    // being sent. The status can no longer tell of it; only a broken body can.
    server.store.db.exec("DELETE FROM sync_changes WHERE user_id = 'ada'")
    await expect(response.text()).rejects.toThrow()
    expect(await server.send('GET', '/api/sync')).toMatchObject({ status: 200, body: { changes: [] } })
  })
})
