/*
 * Checks that a price is found only by the exact id of a model or, at Anthropic and OpenAI, by
 * that id with one date in the provider's own format.
 */
import { expect, it } from 'vitest'
import { ANTHROPIC_PRICES, modelPrice, OPENAI_PRICES, openrouterPrice } from './price-tables.ts'

it.each([
  ['anthropic', 'claude-haiku-4-5', ANTHROPIC_PRICES['claude-haiku-4-5']],
  ['anthropic', 'claude-haiku-4-5-20251001', ANTHROPIC_PRICES['claude-haiku-4-5']],
  ['openai', 'gpt-4o', OPENAI_PRICES['gpt-4o']],
  ['openai', 'gpt-4o-2024-08-06', OPENAI_PRICES['gpt-4o']],
])('finds what %s charges for %s', (provider, model, price) => {
  // A row that is gone from the table fails here, before the lookup.
  expect(price).toBeDefined()
  expect(modelPrice(provider, model)).toBe(price)
})

// Only one date is cut off, so a doubled one leaves an id without a row. `['gpt-4o']` would work
// as a key if it weren't for the check that a model is a string.
it.each([
  ['anthropic', 'claude-haiku'],
  ['anthropic', 'claude-haiku-4-5-latest'],
  ['anthropic', 'claude-haiku-4-5-2025-10-01'],
  ['anthropic', 'claude-haiku-4-5-20251001-20251001'],
  ['anthropic', 'gpt-4o'],
  ['anthropic', 'constructor'],
  ['anthropic', '__proto__-20251001'],
  ['openai', 'gpt-4o-20240806'],
  ['openai', 'GPT-4o'],
  ['openai', ' gpt-4o'],
  ['openai', '__proto__'],
  ['openai', ['gpt-4o']],
  ['openai', undefined],
  ['openrouter', 'openai/gpt-5-mini'],
  ['constructor', 'name'],
])('knows no price at %s for %j', (provider, model) => {
  expect(modelPrice(provider, model)).toBeNull()
})

it.each([
  'openai/gpt-5-mini:online',
  '~openai/gpt-5-mini',
  'openai/gpt-5-mini-2025-08-07',
  'gpt-5-mini',
  '__proto__',
  null,
])('knows no price at OpenRouter for %j', (model) => expect(openrouterPrice(model)).toBeNull())
