import { expect, it } from 'vitest'
import { recordsInPieces } from './json-in-pieces.ts'

it.each([
  ['no record', 0, 1],
  ['a few records in one piece', 3, 1],
  ['many records in several pieces', 20_000, 3],
])('answers %s as one JSON object', async (_about, count, leastPieces) => {
  const records = Array.from({ length: count }, (_, n) => ({ id: `record-${n}` }))
  const { body } = recordsInPieces({ version: 1, absent: undefined }, records)
  const pieces: string[] = []
  for await (const piece of typeof body === 'string' ? [body] : (body as AsyncIterable<string>)) pieces.push(piece)
  expect(pieces.length).toBeGreaterThanOrEqual(leastPieces)
  expect(JSON.parse(pieces.join(''))).toEqual({ version: 1, records })
})
