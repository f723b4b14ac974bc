/*
 * Pins down the short texts shown for items: subtitles, ages, dates and grouped card numbers. The
 * tables hold the edges where one wording gives way to another, and unreadable or incomplete
 * input.
 */
import type { ItemPayload } from '@orvane-tavra/web-core'
import { expect, it } from 'vitest'
import { formatItemDate, groupCardNumber, itemSubtitle, shortTimeAgo, timeAgo } from './item-texts.ts'

// An empty text counts as absent, so the next field or the type's label steps in. Three digits are
// too few for the last four, so that card shows neither brand nor number.
it.each<[string, ItemPayload, string]>([
  ['a login', { type: 'login', username: 'maya', url: 'https://a.example' }, 'maya'],
  ['a login without a user name', { type: 'login', url: 'https://a.example' }, 'https://a.example'],
  ['an empty login', { type: 'login', username: '' }, 'Login'],
  ['an API secret', { type: 'api_secret', endpoint: 'https://api.example' }, 'https://api.example'],
  ['a card', { type: 'card', number: '4111 1111 1111 1111', expiry: '12/30' }, 'Visa •••• 1111 · exp 12/30'],
  ['a card with three digits', { type: 'card', number: '411', expiry: '12/30' }, 'Card · exp 12/30'],
  ['an identity', { type: 'identity', documentType: 'Passport', fullName: 'Maya' }, 'Passport · Maya'],
  ['an identity without a document', { type: 'identity', fullName: 'Maya' }, 'Maya'],
  ['a note', { type: 'secure_note', notes: 'secret' }, 'Secure note'],
  ['a type of a newer client', { type: 'constructor' }, 'Item'],
])('says of %s what tells it from others', (_case, payload, subtitle) => {
  expect(itemSubtitle(payload)).toBe(subtitle)
})

/**
 * A fixed moment, passed in as the present, keeps the ages independent of the clock.
 */
const now = Date.parse('2026-03-31T12:00:00.000Z')
const DAY = 86_400

// Ages are rounded to whole seconds first, then counted down to full units: 59.6 becomes 60 and so
// a minute, while 7199 / 3600 is 1.99 and stays one hour. Months count 30 days, so 61 days make
// two.
it.each([
  ['a future time', -3600, 'just now', 'just now'],
  ['less than a minute, rounded', 59.4, 'just now', 'just now'],
  ['a minute, rounded', 59.6, '1m ago', '1 minute ago'],
  ['almost two hours', 7199, '1h ago', '1 hour ago'],
  ['a day less a second', DAY - 1, '23h ago', '23 hours ago'],
  ['seven days', 7 * DAY, '1w ago', '1 week ago'],
  ['two months', 61 * DAY, '2mo ago', '2 months ago'],
  ['three years', 1100 * DAY, '3y ago', '3 years ago'],
])('tells an age of %s', (_case, seconds, short, long) => {
  const time = new Date(now - seconds * 1000).toISOString()
  expect(shortTimeAgo(time, now)).toBe(short)
  expect(timeAgo(time, now)).toBe(long)
})

it('writes a date, and nothing for a time that cannot be read', () => {
  // Month 7 is August. The date is made and written in local time, so the day holds in whatever
  // zone the test runs.
  expect(formatItemDate(new Date(2025, 7, 4).toISOString())).toBe('4 Aug 2025')
  for (const time of [undefined, '', 'yesterday']) {
    expect([formatItemDate(time), shortTimeAgo(time), timeAgo(time)]).toEqual(['', '', ''])
  }
})

// Blanks are dropped before grouping. Fifteen digits beginning with 34 or 37 split 4-6-5, others
// by fours with a shorter last group. Fewer than twelve characters, or a letter, leave the text
// untouched.
it.each([
  ['sixteen digits', '4111111111111111', '4111 1111 1111 1111'],
  ['blanks in other places', '41111 11111 11111 1', '4111 1111 1111 1111'],
  ['fifteen digits that begin with 37', '371449635398431', '3714 496353 98431'],
  ['fifteen other digits', '411144963539843', '4111 4496 3539 843'],
  ['eleven digits', '41111111111', '41111111111'],
  ['a letter', '4111x11111111111', '4111x11111111111'],
])('groups a card number of %s', (_case, number, grouped) => {
  expect(groupCardNumber(number)).toBe(grouped)
})
