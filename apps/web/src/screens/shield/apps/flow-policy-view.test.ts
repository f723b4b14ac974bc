/*
 * Checks which providers flowPolicyView offers, which of them are ticked, and when it warns that
 * all calls are blocked. The ticket stays the same and the policy varies.
 */
import type { FlowPolicy } from '@orvane-tavra/desktop-bridge'
import { expect, it } from 'vitest'
import { aTicket } from '../test/shield-records.ts'
import { flowPolicyView } from './flow-policy-view.ts'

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
  // OpenAI drops out by its rule and OpenRouter by its id, though the ticket allows it.
  const ticket = aTicket({ rules: { openai: 'never', anthropic: 'allowed', openrouter: 'allowed' } })
  const view = flowPolicyView(ticket, policy)
  expect(view.providers.map(({ id }) => id)).toEqual(['anthropic'])
  expect(view.providers.filter((provider) => provider.ticked).map(({ id }) => id)).toEqual(ticked)
  // An empty list alone gives no warning: the policy must be strict too.
  expect(view.summary).toBe(summary)
})
