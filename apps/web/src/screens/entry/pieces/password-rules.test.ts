/*
 * Checks the score and the word for one sample password per row, and that `meetsAllRules` agrees
 * with a score of 4.
 */
import { expect, it } from 'vitest'
import { meetsAllRules, rulesMet } from './password-rules.ts'

// Six emoji have a length of 12, so they meet two rules, length and symbol.
it.each([
  ['nothing typed', '', 0, ''],
  ['lower-case letters only, but enough of them', 'abcdefghijkl', 1, 'Weak'],
  ['letters of both cases and spaces: white space is no symbol', 'Open the front door', 2, 'Fair'],
  ['everything but the length', 'Abcdefgh12!', 3, 'Good'],
  ['everything', 'Abcdefghi12!', 4, 'Strong'],
  ['an accented letter, which counts as a symbol', 'Cafébesuch2026', 4, 'Strong'],
  ['six emoji: each is two code units long and no letter', '🌲🌲🌲🌲🌲🌲', 2, 'Fair'],
])('%s', (_case, password, score, word) => {
  expect(rulesMet(password)).toEqual({ score, word })
  expect(meetsAllRules(password)).toBe(score === 4)
})
