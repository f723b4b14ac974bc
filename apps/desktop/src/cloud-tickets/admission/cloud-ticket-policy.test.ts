/*
 * Holds `cloudTicketPolicy` to its refusals and to the form of what it returns. Each case starts
 * from the valid policy that `aPolicy` builds, changes a field or two, and passes the same fixed
 * time in, so nothing hangs on the real clock.
 */
import { expect, it } from 'vitest'
import { cloudTicketPolicy } from './cloud-ticket-policy.ts'
import { aPolicy, DAY_MS } from './test/a-cloud-admission.ts'

const NOW = Date.parse('2027-03-01T12:00:00.000Z')

// Each row spoils a single field, so the code that comes back can only stem from that one.
// `constructor` is a name that plain objects inherit, so a careless lookup in a table would find
// something under it. The last row is one millisecond past 30 × 86,400,000; the next test shows
// that the exact end still passes.
it.each<[string, object, string]>([
  ['a blank label', { label: '  ' }, 'invalid_policy'],
  ['a label that hides something', { label: 'Night\u202ebuild' }, 'invalid_policy'],
  ['a label that is too long', { label: 'x'.repeat(61) }, 'invalid_policy'],
  ['a provider that nobody knows', { provider: 'constructor' }, 'invalid_policy'],
  ['no item', { itemId: '' }, 'invalid_policy'],
  ['no route', { routes: [] }, 'invalid_policy'],
  ['a route twice', { routes: ['openai/responses', 'openai/responses'] }, 'invalid_policy'],
  ['a route of another provider', { routes: ['anthropic/messages'] }, 'invalid_policy'],
  ['a route with a query', { routes: ['openai/responses?a=1'] }, 'invalid_policy'],
  ['a model twice', { models: ['gpt-5', 'gpt-5'] }, 'invalid_policy'],
  ['a model that is no text', { models: [['gpt-5']] }, 'invalid_policy'],
  ['too many models', { models: Array.from({ length: 33 }, (_, n) => `gpt-${n}`) }, 'invalid_policy'],
  ['a model without a price', { models: ['gpt-5', 'gpt-3'] }, 'model_unpriced'],
  ['a model with the price of a method', { models: ['constructor'] }, 'model_unpriced'],
  ['a daily limit of nothing', { dailyCents: 0 }, 'invalid_policy'],
  ['a part of a cent', { dailyCents: 1.5 }, 'invalid_policy'],
  ['more for a day than in total', { dailyCents: 2001 }, 'invalid_policy'],
  ['a total above the highest', { lifetimeCents: 100_001 }, 'invalid_policy'],
  ['an end that is now', { expiresAt: NOW }, 'expired_policy'],
  ['an end that is no time', { expiresAt: '2027-03-02' }, 'expired_policy'],
  ['an end after 30 days', { expiresAt: NOW + 30 * DAY_MS + 1 }, 'expiry_too_long'],
])('refuses a ticket with %s', (_what, changes, code) => {
  expect(() => cloudTicketPolicy({ ...aPolicy('openai', NOW), ...changes }, NOW)).toThrow(code)
})

it('takes a ticket for 30 days, and names it without the blanks around', () => {
  // `more` is a field that no policy has. The result is built from named fields alone, so it has
  // to fall away.
  const asked = { ...aPolicy('openai', NOW), label: ' Night build ', expiresAt: NOW + 30 * DAY_MS, more: 1 }
  const { more: _, ...policy } = asked
  expect(cloudTicketPolicy(asked, NOW)).toEqual({ ...policy, label: 'Night build' })
  expect(() => cloudTicketPolicy(null, NOW)).toThrow('invalid_policy')
})

it('asks the owner of an OpenRouter account for their word', () => {
  // A truthy text doesn't count as the owner's word; only `true` itself does.
  const asked = { ...aPolicy('openrouter', NOW), noPaidDefaultsConfirmed: 'yes' }
  expect(() => cloudTicketPolicy(asked, NOW)).toThrow('paid_defaults_unconfirmed')
})
