/*
 * Walks through the order in which providerInEffect falls back, from the owner's choice to the
 * first provider offered.
 */
import { expect, it } from 'vitest'
import { vaultKeysByProvider } from '../pieces/vault-keys.ts'
import { aKeyItem } from '../test/shield-records.ts'
import { appProviderChoices, providerInEffect } from './provider-choice.ts'

/**
 * The only key is Anthropic's, so an assigned id such as 'gone' matches nothing and OpenAI is
 * passed over for Anthropic.
 */
const keys = vaultKeysByProvider([aKeyItem('old')])

it.each([
  ['what the owner has chosen', 'opencode', 'openai', { anthropic: 'old' }, 'openai'],
  ['nothing that the app can’t call', 'codex', 'anthropic', { anthropic: 'old' }, 'openai'],
  ['the provider whose key Shield has', 'opencode', null, { openai: 'gone', anthropic: 'old' }, 'anthropic'],
  ['a provider with a key in the vault', 'opencode', null, {}, 'anthropic'],
])('offers first %s', (_what, app, chosen, providerKeys, provider) => {
  const offered = appProviderChoices(app)
  expect(providerInEffect({ offered, chosen, keys, providerKeys }).id).toBe(provider)
})
