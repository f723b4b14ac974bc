/*
 * Checks boundsInSight against two tables: sizes and places on one or two screens, and values that
 * hold no usable size. An expected result with x and y means that the saved place is kept. One
 * with only a width and a height leaves the position to the system.
 */
import { expect, it } from 'vitest'
import { boundsInSight } from './bounds-in-sight.ts'

const LAPTOP = { x: 0, y: 0, width: 1920, height: 1040 }
const SECOND = { x: 1920, y: 0, width: 2560, height: 1400 }
const saved = { x: 100, y: 50, width: 1300, height: 900 }
const { x: _x, y: _y, ...size } = saved

// With x at 1900 only 1920 - 1900 = 20 of the needed 200 are in sight, so the position is dropped.
// At -8 it is kept, being within the overhang of 20, while the width is cut from 1936 to 1920.
it.each([
  ['where it was', saved, [LAPTOP], saved],
  ['in the corner of the screen', { ...saved, x: 0, y: 0 }, [LAPTOP], { ...saved, x: 0, y: 0 }],
  ['maximised', { x: -8, y: -8, width: 1936, height: 1056 }, [LAPTOP], { x: -8, y: -8, width: 1920, height: 1040 }],
  ['on the second screen', { ...saved, x: 2500 }, [LAPTOP, SECOND], { ...saved, x: 2500 }],
  ['across both screens', { ...saved, width: 4000 }, [LAPTOP, SECOND], { ...saved, width: 4000 }],
  ['anywhere, when its screen is gone', { ...saved, x: 2500 }, [LAPTOP], size],
  ['anywhere, when only a sliver was in sight', { ...saved, x: 1900 }, [LAPTOP], size],
  ['anywhere, when its upper edge was out of reach', { ...saved, y: -500 }, [LAPTOP], size],
  ['no larger than the screen', { x: 0, y: 0, width: 1e9, height: 1e9 }, [LAPTOP], LAPTOP],
  ['no smaller than the vault can be drawn', { width: 10, height: 10 }, [LAPTOP], { width: 900, height: 600 }],
])('opens the window %s', (_where, bounds, screens, expected) => {
  expect(boundsInSight(bounds, screens)).toEqual(expected)
})

it.each([
  null,
  'wide',
  { x: null, y: 'top', width: '900', height: {} },
  { x: Number.NaN, y: 0, width: -5, height: 0 },
  { x: 5 },
])('opens the usual window when %j was saved', (bounds) => {
  expect(boundsInSight(bounds, [LAPTOP])).toEqual({ width: 1200, height: 800 })
})
