import { expect, it } from 'vitest'
import type { Answer } from './answers.ts'
import { largeJson, recordsInPieces } from './json-in-pieces.ts'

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
  const records = Array.from({ length: count }, (_, n) => ({ id: `record-${n}` }))
  const pieces = await piecesOf(recordsInPieces({ version: 1, absent: undefined }, records))
  expect(pieces.length).toBeGreaterThanOrEqual(leastPieces)
  expect(JSON.parse(pieces.join(''))).toEqual({ version: 1, records })
})

it('writes a large value as JSON.stringify does', async () => {
  const grants = Array.from({ length: 5000 }, (_, n) => ({ id: `grant-${n}`, operations: ['USE'], expiresAt: null }))
  const record = { 'a "name"': [], none: {}, absent: undefined, grants, nested: [[1, 'é'], []], last: true }
  const pieces = await piecesOf(largeJson(201, { version: 1, record }))
  expect(pieces.length).toBeGreaterThan(2)
  expect(pieces.join('')).toBe(JSON.stringify({ version: 1, record }))
  expect(await piecesOf(largeJson(200, {}))).toEqual(['{}'])
})
