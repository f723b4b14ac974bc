/*
 * Checks how changes become a draft and then an update, and how an end date and a rule map to the
 * choices on offer.
 */
import { expect, it } from 'vitest'
import { aTicket, at, DAY, NOW } from '../test/shield-records.ts'
import { draftOf, endChoiceOf, nextRule, ticketUpdate } from './ticket-changes.ts'

// Up to 1.5 days left gives '1d', up to 10 gives '7d', and more gives '30d'. A time already past
// also falls under '1d'.
it.each([
  [null, 'never'],
  [at(-DAY), '1d'],
  [at(1.5 * DAY), '1d'],
  [at(6 * DAY), '7d'],
  [at(11 * DAY), '30d'],
])('takes an access until %s for the choice %s', (expiresAt, choice) => {
  expect(endChoiceOf({ expiresAt }, NOW)).toBe(choice)
})

it('saves the whole ticket, but its end only where the owner has chosen a new one', () => {
  const ticket = aTicket({ rules: { openai: 'never', anthropic: 'allowed' } })
  const saved = (changes: Parameters<typeof draftOf>[1]) => ticketUpdate(draftOf(ticket, changes, NOW), changes)
  expect(saved({})).toEqual({ rules: ticket.rules, dailyCap: ticket.dailyCap })
  expect(saved({ rules: { openai: 'allowed' }, expiresIn: '7d' })).toEqual({
    rules: { openai: 'allowed', anthropic: 'allowed' },
    dailyCap: ticket.dailyCap,
    expiresIn: '7d',
  })
})

it('goes between Allowed and Never, also from a rule that isn’t offered any more', () => {
  // Whatever isn't 'allowed' becomes 'allowed', which is how 'ask' gets out.
  expect((['allowed', 'never', 'ask'] as const).map(nextRule)).toEqual(['never', 'allowed', 'allowed'])
})
