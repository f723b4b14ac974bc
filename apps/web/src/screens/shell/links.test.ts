/*
 * Checks that linkTo returns a setting unchanged when it begins with the wanted scheme, and null
 * when it's missing or begins otherwise.
 */
import { expect, it } from 'vitest'
import { linkTo } from './links.ts'

it.each([
  ['a store listing', 'https://', 'https://store.example/tavra', 'https://store.example/tavra'],
  ['no setting', 'https://', undefined, null],
  ['an unencrypted page', 'https://', 'http://store.example', null],
  ['a script', 'mailto:', 'javascript:alert(1)', null],
] as const)('takes or refuses %s', (_what, scheme, setting, link) => {
  expect(linkTo(scheme, setting)).toBe(link)
})
