/*
 * Checks the rules behind the key picker without rendering it: which choice it begins with, when a
 * choice can be used, and how pasted text becomes a vault item. The tables pair each input with
 * its expected result.
 */
import { expect, it } from 'vitest'
import { SHIELD_PROVIDERS } from '../pieces/apps-and-providers.ts'
import { vaultKeysByProvider } from '../pieces/vault-keys.ts'
import { aKeyItem } from '../test/shield-records.ts'
import { defaultKeyChoice, keyChoiceReady, pastedKeyItem } from './key-choice.ts'

const OPENAI = SHIELD_PROVIDERS.find(({ id }) => id === 'openai')!
/**
 * Both items land under Anthropic in the order given, so 'work' is the first key and 'old' the
 * second.
 */
const keys = vaultKeysByProvider(['work', 'old'].map((id) => aKeyItem(id)))
const vault = (pick: string | null) => ({ source: 'vault', pick, secret: '' })

// 'old' is in the list and is kept though it comes second, while 'gone' isn't and gives way to
// 'work'.
it.each([
  ['the key that Shield uses', keys.anthropic, 'old', true, vault('old')],
  ['the first key, where the vault has lost the one that Shield uses', keys.anthropic, 'gone', true, vault('work')],
  ['to paste one, where the vault has none', [], 'gone', true, { ...vault(null), source: 'paste' }],
  ['none, where nothing can be pasted', [], null, false, vault(null)],
])('begins with %s', (_what, candidates, assigned, canPaste, choice) => {
  expect(defaultKeyChoice(candidates, assigned, canPaste)).toEqual(choice)
})

// Only the field of the chosen source counts: a leftover secret doesn't make up for a missing
// pick, nor a leftover pick for a blank secret.
it.each([
  ['a key of the vault', { source: 'vault', pick: 'work', secret: '' }, true, true],
  ['no key at all', { source: 'vault', pick: null, secret: 'sk-1' }, true, false],
  ['a pasted key', { source: 'paste', pick: null, secret: 'sk-1' }, true, true],
  ['only blanks', { source: 'paste', pick: 'work', secret: ' \n' }, true, false],
  ['a pasted key that can’t be saved', { source: 'paste', pick: null, secret: 'sk-1' }, false, false],
] as const)('is ready or not with %s', (_what, choice, canPaste, isReady) => {
  expect(keyChoiceReady(choice, canPaste)).toBe(isReady)
})

it('makes a vault item of a pasted key, without the blanks around it', () => {
  const item = pastedKeyItem(OPENAI, ' sk-not-real\n')
  expect(item).toEqual({
    type: 'api_secret',
    title: 'OpenAI key',
    service: 'OpenAI',
    endpoint: 'https://api.openai.com/v1/',
    secret: 'sk-not-real',
  })
  // Sends the new item back through the sorting of the vault, which shows that a pasted key will
  // be offered for OpenAI afterwards.
  expect(vaultKeysByProvider([aKeyItem('new', item)]).openai).toHaveLength(1)
})

it.each([
  [' ', 'Paste your OpenAI key first.'],
  ['sk-one sk-two', 'That key has spaces in it. Copy it again from the provider and paste it here.'],
])('takes %j for no key', (text, sentence) => {
  // The call is wrapped in a function so that expect can catch what it throws.
  expect(() => pastedKeyItem(OPENAI, text)).toThrow(sentence)
})
