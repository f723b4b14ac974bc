/*
 * Feeds friendly with failures of many shapes: refusals, codes, bare messages, line numbers and
 * null. Each row names the case, the failure and a part of the sentence that the owner must get.
 */
import { expect, it } from 'vitest'
import { friendly, refusal } from './shield-error.ts'

const LEGACY = 'delete everything from # BEGIN TAVRA LOCAL GATEWAY'
const secret = 'sk-secret in /home/ada'

it.each<[string, unknown, string]>([
  ['a sentence', refusal('Unlock Tavra first.'), 'Unlock Tavra first.'],
  ['a code', { code: 'relay_offline', message: secret }, "Tavra couldn't reach the relay, so no ticket was made."],
  ['a code as the only text', new Error('vault_locked'), 'Unlock Tavra first.'],
  ['a full disk', Object.assign(new Error(secret), { code: 'ENOSPC' }), "This computer's disk is full"],
  ['a code that is no name of an own row', { code: 'constructor', message: secret }, "Shield couldn't do that."],
  ['the lines of an old block', { code: 'codex_legacy_config', lines: [12, 14] }, 'Delete lines 12–14 of'],
  ['lines that start nowhere', { code: 'codex_legacy_config', lines: [0, 3] }, LEGACY],
  ['one line', { code: 'codex_legacy_config', lines: [12] }, LEGACY],
  [
    'settings that nobody foresaw',
    { code: 'codex_provider_conflict', message: 'App configuration was not saved.' },
    'App configuration was not saved. The new connection has been revoked. Try again, or restart Tavra.',
  ],
  ['a text of the vault', new Error('Vault session changed.'), "Shield couldn't do that."],
  ['no error at all', null, "Shield couldn't do that."],
])('puts %s into a sentence, and keeps nothing else', (_what, failure, sentence) => {
  const told = friendly(failure)
  expect(told.message).toContain(sentence)
  // This is how a failure travels to the page.
  expect(String(told)).toBe(`Error: ${told.message}`)
  // An error's own message and stack aren't enumerable, so an empty list means that no code or
  // lines were copied onto it.
  expect(Object.keys(told)).toEqual([])
})
