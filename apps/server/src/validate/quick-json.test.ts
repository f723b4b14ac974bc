/*
 * Checks both sides of assertQuickToParse: long lists of honest records pass, while long texts
 * that are slow to parse are refused with the message of the limit they break. The samples exceed
 * 10,000 characters, since up to that length the function returns without scanning. Unfinished
 * text must pass too.
 */
import { describe, expect, it } from 'vitest'
import { aMembership, anItemShare, aVaultKeyEnvelope } from '../store/test/a-share.ts'
import { anItem } from '../store/test/records.ts'
import { assertQuickToParse } from './quick-json.ts'

const listOf = (length: number, entry: (number: number) => string) => Array.from({ length }, (_, n) => entry(n)).join()

describe('a request of thousands of', () => {
  const tiny = { version: 1, algorithm: 1, nonce: 'AAECAwQFBgcICQoL', ciphertext: 'c2VhbGVk'.repeat(8) } as const
  it.each([
    ['items with hardly any text', anItem({ encryptedItemKey: tiny, encryptedPayload: tiny })],
    ['memberships', aMembership('ben')],
    ['vault keys for members', aVaultKeyEnvelope('ben')],
    ['shares', anItemShare('ben')],
    ['ended shares', anItemShare('ben', { status: 'revoked' })],
  ])('%s is accepted', (_about, record) => {
    expect(() => assertQuickToParse(`{"plan":{"items":[${listOf(5000, () => JSON.stringify(record))}]}}`)).not.toThrow()
  })
})

// One value is allowed per 16 characters: the second text has 1.6 million, which allows 100,000
// values, and holds about 400,000.
it.each([
  ['tiny values', `[${listOf(20_000, () => '{}')}]`, 'too many values'],
  ['tiny values in front of a long text', `[${listOf(200_000, () => '{}')},"${'a'.repeat(1e6)}"]`, 'too many values'],
  ['names', `{${listOf(2000, (n) => `"a name of some length ${n}":0`)}}`, 'too many different names'],
  ['names before a space', `{${listOf(2000, (n) => `"a name of some length ${n}" :0`)}}`, 'too many different names'],
  ['names with a quote', `{${listOf(2000, (n) => `"${n} name of some length\\"a":0`)}}`, 'too many different names'],
  [
    'names after a text',
    `{"a":"\\\\",${listOf(2000, (n) => `"name of some length ${n}":0`)}}`,
    'too many different names',
  ],
])('a request of thousands of %s is refused', (_about, json, message) => {
  // Throws if a sample is not valid JSON, so the refusal below cannot be about syntax.
  JSON.parse(json)
  expect(() => assertQuickToParse(json)).toThrow(message)
})

it('a request with a text that never ends is left to the parser', () => {
  // The escape in the second ending makes the scan step past the end, where it must still stop.
  for (const end of ['"', '"\\', '"a\\"'])
    expect(() => assertQuickToParse(`[${'"some text of a record",'.repeat(2000)}${end}`)).not.toThrow()
})
