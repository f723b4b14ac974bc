/*
 * Checks that JSON sent in pieces joins up to the text that one `JSON.stringify` would give, and
 * that the memory behind slow answers is limited. The first tests collect the pieces directly,
 * while the last one needs a real server and clients that stop reading.
 */
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, it } from 'vitest'
import { finish } from '../lib/steps.ts'
import type { Answer } from './answers.ts'
import { largeJson, recordsInPieces } from './json-in-pieces.ts'
import { createListener } from './listener.ts'

/**
 * A string body counts as one piece, so a short answer that is sent whole can be compared with a
 * streamed one.
 */
async function piecesOf({ body }: Answer) {
  const pieces: string[] = []
  for await (const piece of typeof body === 'string' ? [body] : (body as AsyncIterable<string>)) pieces.push(piece)
  return pieces
}

it.each([
  ['no record', 0, 1],
  ['a few records in one piece', 3, 1],
  ['many records in several pieces', 20_000, 3],
])('answers %s as one JSON object', async (_about, count, leastPieces) => {
  // 20,000 records make about 429,000 characters. Cut whenever 100,000 are reached, that gives
  // five pieces, while three records stay a single string.
  const records = Array.from({ length: count }, (_, n) => ({ id: `record-${n}` }))
  const pieces = await piecesOf(recordsInPieces({ version: 1, absent: undefined }, records))
  expect(pieces.length).toBeGreaterThanOrEqual(leastPieces)
  expect(JSON.parse(pieces.join(''))).toEqual({ version: 1, records })
})

it('writes a large value as JSON.stringify does', async () => {
  const grants = Array.from({ length: 5000 }, (_, n) => ({ id: `grant-${n}`, operations: ['USE'], expiresAt: null }))
  // Each member takes another path: a name that needs escaping, an empty list, an object without
  // lists, a member to leave out, a long list, and lists within a list.
  const record = { 'a "name"': [], none: {}, absent: undefined, grants, nested: [[1, 'é'], []], last: true }
  const pieces = await piecesOf(finish(largeJson(201, { version: 1, record })))
  expect(pieces.length).toBeGreaterThan(2)
  expect(pieces.join('')).toBe(JSON.stringify({ version: 1, record }))
  expect(await piecesOf(finish(largeJson(200, {})))).toEqual(['{}'])
})

it('what an answer keeps counts as held memory, until slow clients have taken all of it', async () => {
  async function* endless() {
    // The body never ends by itself, so a reader can fail only because its answer was cut off.
    for (;;) yield 'x'.repeat(100_000)
  }
  const listener = createListener(
    async () => ({ status: 200, headers: {}, cors: false, body: endless(), keeps: 100_000_000 }),
    () => ({ status: 500, headers: {}, cors: false }),
  )
  await using server = createServer(listener).listen(0, '127.0.0.1')
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  const open = () => fetch(`http://127.0.0.1:${port}`).then(({ body }) => body!.getReader())
  const [slowest, slow] = [await open(), await open()]
  await open()
  // 256 MiB hold two of them.
  await expect(readAll(slowest)).rejects.toThrow()
  expect((await slow.read()).done).toBe(false)
  // The remaining answers would never finish, and closing the server waits for open connections.
  server.closeAllConnections()
})

async function readAll(reader: ReadableStreamDefaultReader) {
  while (!(await reader.read()).done);
}
