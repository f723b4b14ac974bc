/*
 * Checks with plain numbers which rows are drawn and where a key leads, without a page. In the
 * ranges, end is exclusive, so 40 to 43 draws 40, 41 and 42.
 */
import { expect, it } from 'vitest'
import { drawnRows, rowAfterKey } from './row-window.ts'

it.each([
  ['the rows in view and those that are always drawn', 100, { first: 40, end: 43 }, [0, 99], [0, 40, 41, 42, 99]],
  ['no row twice', 100, { first: 0, end: 3 }, [1, 1], [0, 1, 2]],
  ['no rows beyond either end', 3, { first: -10, end: 20 }, [-1, 3], [0, 1, 2]],
  ['nothing of an empty list', 0, { first: 0, end: 30 }, [0, -1], []],
  ['the rows that are always drawn when the list now ends above the view', 5, { first: 20, end: 50 }, [2], [2]],
])('draws %s', (_case, count, inView, always, rows) => {
  expect(drawnRows(count, inView, always)).toEqual(rows)
})

// Without a focused row, given as -1, ArrowDown starts at the top and ArrowUp at the bottom. Both
// stop at the ends instead of wrapping.
it.each([
  ['ArrowDown', 3, 4],
  ['ArrowDown', 9, 9],
  ['ArrowDown', -1, 0],
  ['ArrowUp', 3, 2],
  ['ArrowUp', 0, 0],
  ['ArrowUp', -1, 9],
  ['Home', 5, 0],
  ['End', 5, 9],
  ['PageDown', 5, null],
])('%s leads from row %i of ten to %s', (key, focused, next) => {
  expect(rowAfterKey(key, focused, 10)).toBe(next)
  expect(rowAfterKey(key, -1, 0)).toBe(null)
})
