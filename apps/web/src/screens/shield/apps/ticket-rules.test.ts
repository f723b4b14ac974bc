/*
 * Checks the logic around the ticket's rules without rendering anything. draftOf lays changes over
 * a ticket, and from that draft come the update to save, the summary and the provider lines.
 * ticketMode decides separately whether access goes on, which the summary needs as input. The
 * button states and the flow policy view are checked on their own.
 */
import type { FlowPolicy } from '@orvane-tavra/desktop-bridge'
import { expect, it } from 'vitest'
import { vaultKeysByProvider } from '../pieces/vault-keys.ts'
import { aKeyItem, aTicket, at, DAY, MINUTE, NOW } from '../test/shield-records.ts'
import { flowPolicyView } from './flow-policy-view.ts'
import { ticketButtons } from './ticket-buttons.ts'
import { draftOf, endChoiceOf, nextRule, ticketUpdate } from './ticket-changes.ts'
import { ticketMode } from './ticket-mode.ts'
import { providerLines, ticketSummary } from './ticket-summary.ts'

// The limits lie between the choices: 6 days is over 1.5 and under 10, so it becomes '7d', while
// 11 days passes 10 and becomes '30d'.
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
  // The changes go in twice: draftOf merges them into the ticket, and ticketUpdate looks at them
  // again to see whether an end was chosen.
  const saved = (changes: Parameters<typeof draftOf>[1]) => ticketUpdate(draftOf(ticket, changes, NOW), changes)
  // The draft does have an end, worked out from the time left. Saving that would move the real
  // end, so it stays out of the update.
  expect(saved({})).toEqual({ rules: ticket.rules, dailyCap: ticket.dailyCap })
  // Only the OpenAI rule was touched; Anthropic's comes from the ticket.
  expect(saved({ rules: { openai: 'allowed' }, expiresIn: '7d' })).toEqual({
    rules: { openai: 'allowed', anthropic: 'allowed' },
    dailyCap: ticket.dailyCap,
    expiresIn: '7d',
  })
})

it('goes between Allowed and Never, also from a rule that isn’t offered any more', () => {
  expect((['allowed', 'never', 'ask'] as const).map(nextRule)).toEqual(['never', 'allowed', 'allowed'])
})

// 'In 7 days' is the label of the nearest choice, not the exact time left. A lock makes the mode
// 'expired', but a ticket whose own end has passed still tells that time. Revoked wins over the
// lock and hides the amount spent.
it.each([
  ['in force', {}, false, 'In 7 days', 'ISSUED', '$1.20 of $5.00'],
  ['that ran out', { expiresAt: at(-120 * MINUTE) }, false, 'Ended 2 hours ago', 'EXPIRED', '$1.20 of $5.00'],
  ['that a lock has ended', {}, true, 'Ended when tavra locked', 'EXPIRED', '$1.20 of $5.00'],
  ['that ran out before the lock', { expiresAt: at(-DAY) }, true, 'Ended 1 day ago', 'EXPIRED', '$1.20 of $5.00'],
  ['without an end', { expiresAt: null }, false, 'When you revoke it', 'ISSUED', '$1.20 of $5.00'],
  ['that was revoked', { revokedAt: at(-DAY) }, true, 'Revoked', 'REVOKED', '—'],
])('sums up a ticket %s', (_what, changes, locked, valid, stamp, spent) => {
  const ticket = aTicket(changes)
  const mode = ticketMode(ticket, { locked, now: NOW })
  // No changes are passed, so the cap and rules are the ticket's own. The blocked names come
  // sorted by name.
  expect(ticketSummary(ticket, draftOf(ticket, {}, NOW), mode, NOW)).toEqual({
    to: 'Anthropic',
    never: 'OpenAI and OpenRouter',
    cap: '$5.00 a day',
    valid,
    stamp,
    spent,
  })
})

it('says which key each provider’s calls would use, and which would fail', () => {
  // OpenRouter has no rule here and so counts as 'never'.
  const ticket = aTicket({ rules: { openai: 'allowed', anthropic: 'allowed' } })
  const lines = providerLines(draftOf(ticket, {}, NOW), vaultKeysByProvider([aKeyItem('key')]))
  // A missing key is a failure only where the rule lets calls through, so OpenRouter's line isn't
  // marked and OpenAI's is.
  expect(lines.map(({ id, rule, key, fails }) => [id, rule, key, fails])).toEqual([
    ['openrouter', 'never', 'No key yet', false],
    ['openai', 'allowed', 'No key yet, so calls will fail. Add one in Keys.', true],
    ['anthropic', 'allowed', 'Uses Anthropic, work from your vault', false],
  ])
})

it('lets a ticket that has ended be renewed, and then saved', () => {
  expect(ticketButtons('expired', null)).toMatchObject({
    save: { disabled: true, hint: 'Access has ended. Renew it first, then update the ticket.' },
    renew: { label: 'Renew for 7 days', disabled: false },
  })
  expect(ticketButtons('active', null).save).toEqual({ label: 'Update ticket', disabled: false, hint: null })
  expect(ticketButtons('revoked', null).save).toEqual({ label: 'Update ticket', disabled: true, hint: null })
  expect(ticketButtons('active', 'save').save).toMatchObject({ label: 'Saving…', disabled: true })
  // Renewing doesn't depend on the mode; only an action under way disables it.
  expect(ticketButtons('expired', 'renew').renew).toEqual({ label: 'Renewing…', disabled: true })
})

// Each case has the policy, the ids expected to be ticked, and the expected warning.
it.each<[string, Omit<FlowPolicy, 'revision'>, string[], string | null]>([
  ['no rule', { strict: false, allowedProviders: [] }, [], null],
  ['one provider', { strict: true, allowedProviders: ['openai', 'anthropic', 'openrouter'] }, ['anthropic'], null],
  [
    'no provider that the ticket allows',
    { strict: true, allowedProviders: ['openai'] },
    [],
    'Nothing ticked, so every call from this app is blocked.',
  ],
])('offers only allowed providers that can’t pass data on, with %s', (_what, policy, ticked, summary) => {
  const ticket = aTicket({ rules: { openai: 'never', anthropic: 'allowed', openrouter: 'allowed' } })
  const view = flowPolicyView(ticket, policy)
  expect(view.providers.map(({ id }) => id)).toEqual(['anthropic'])
  // Ids in the policy that aren't offered get no tick: the second case names three providers and
  // only Anthropic shows.
  expect(view.providers.filter((provider) => provider.ticked).map(({ id }) => id)).toEqual(ticked)
  expect(view.summary).toBe(summary)
})
