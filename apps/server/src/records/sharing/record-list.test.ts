/*
 * Feeds made-up rows through `rowsInParts` and `recordListText`, and checks that the pieces parse
 * back to the same records and stay short.
 */
import { expect, it } from 'vitest'
import { ROWS_AT_ONCE, recordListText, recordsOf, rowsInParts } from './record-list.ts'

it.each([0, 1, ROWS_AT_ONCE, 1000])(
  'a list of %i records comes in short pieces that together are all of it',
  (count) => {
    // Padded ids sort as text in the order of their numbers. Without the zeros, '100' would come
    // before '49' and be skipped.
    const records = Array.from({ length: count }, (_, n) => ({
      id: String(n).padStart(4, '0'),
      note: 'x'.repeat(4000),
    }))
    const rows = records.map((record) => ({ id: record.id, record_json: JSON.stringify(record) }))
    const parts = rowsInParts((after) => rows.filter(({ id }) => id > after).slice(0, ROWS_AT_ONCE))
    const pieces = [...recordListText(parts)]
    expect(recordsOf(pieces)).toEqual(records)
    expect(Math.max(...pieces.map((piece) => piece.length))).toBeLessThan(800_000)
  },
)
