/*
 * Checks that a Recovery Key is cut into lines without losing a symbol, and that groups typed back
 * are compared field by field. One fixed key, made from 32 known bytes, serves both tests.
 */
import { encodeRecoveryKey } from '@orvane-tavra/web-core'
import { expect, it } from 'vitest'
import { groupsOf, linesOf, matchGroups } from './key-groups.ts'

const key = encodeRecoveryKey(Uint8Array.from({ length: 32 }, (_, index) => index * 7))
/**
 * The gaps leave groups 0, 3, 5 and 7, in the order of GROUPS_TO_CONFIRM, so a change to that list
 * needs one here too.
 */
const [first, , , fourth, , sixth, , eighth] = groupsOf(key) as string[]
const right = [first!, fourth!, sixth!, eighth!]

it('shows the thirteen groups in lines of four', () => {
  const lines = linesOf(key)
  expect(lines.map((line) => line.split(' - ').length)).toEqual([4, 4, 4, 1])
  expect(lines.join('-').replaceAll(' ', '')).toBe(key)
})

it.each([
  ['as shown', right, [true, true, true, true]],
  ['in lower case, with a space beside it', right.map((group) => ` ${group.toLowerCase()}`), [true, true, true, true]],
  ['with O for 0', ['OOO7', ...right.slice(1)], [false, true, true, true]],
  ['in another order', [fourth!, first!, sixth!, eighth!], [false, false, true, true]],
  ['not at all', ['', '', '', ''], [false, false, false, false]],
])('compares groups typed %s', (_case, typed, matches) => {
  expect(matchGroups(key, typed)).toEqual(matches)
})
