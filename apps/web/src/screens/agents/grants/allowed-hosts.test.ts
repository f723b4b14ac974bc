/*
 * Checks how typed text becomes a grant's list of hosts. Good text gives fields and an empty
 * error; bad text gives a sentence and no fields at all, even when some of its hosts were fine.
 */
import { expect, it } from 'vitest'
import { parseAllowedHosts } from './allowed-hosts.ts'

/**
 * For 2 this gives shop-0.example and shop-1.example, all different, so removing duplicates
 * doesn't lower the count.
 */
const hosts = (count: number) => Array.from({ length: count }, (_, index) => `shop-${index}.example`)

it.each([
  ['nothing', ' , ', {}],
  [
    'each host once, where it stood first',
    '  b.example, a.example  b.example,',
    { allowedHosts: ['b.example', 'a.example'] },
  ],
  ['as many as a grant can hold', hosts(20).join(' '), { allowedHosts: hosts(20) }],
])('reads %s', (_what, text, fields) => {
  expect(parseAllowedHosts(text)).toEqual({ fields, error: '' })
})

it.each([
  ['one more than a grant can hold', hosts(21).join(' '), /^List 20 hosts or fewer\.$/],
  ['an address', 'a.example https://b.example', /^The entry “https:\/\/b\.example” isn't a host Tavra can check/],
  ['a wildcard over a whole ending', '*.example', /^The entry “\*\.example” isn't a host Tavra can check/],
])('refuses %s', (_what, text, error) => {
  expect(parseAllowedHosts(text)).toEqual({ fields: {}, error: expect.stringMatching(error) })
})
