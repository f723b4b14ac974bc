/*
 * Checks the text of Orvane Code's gateway file and what may stand there beforehand. The function
 * takes an empty text or one in exactly its own form, and returns a new text that keeps nothing of
 * the old one.
 */
import { expect, it } from 'vitest'
import { mergeKeyGatewayConfig } from './merge-key-gateway-config.ts'
import { orvaneCodeGatewayConfigJson } from './orvane-code-config.ts'
import { aConnection, refusal, TOKEN, theNextConnection } from './test/a-connection.ts'

const gateway = aConnection({ app: 'orvane-code', providers: ['openai', 'anthropic'] })
const FILE = `{
  "version": 1,
  "baseUrl": "http://127.0.0.1:4711",
  "token": "${TOKEN}",
  "providers": [
    "openai",
    "anthropic"
  ]
}
`

it('writes the file, and replaces it as a whole', () => {
  // The slash at the end of the address has to be gone from the text.
  expect(orvaneCodeGatewayConfigJson('', { ...gateway, baseUrl: `${gateway.baseUrl}/` })).toBe(FILE)
  const next = theNextConnection({ app: 'orvane-code', providers: ['openrouter'] })
  expect(orvaneCodeGatewayConfigJson(FILE, next)).toBe(orvaneCodeGatewayConfigJson('', next))
  // The key "other" is dropped, because for this app the existing settings aren't merged.
  expect(mergeKeyGatewayConfig({ other: 1 }, gateway)).toEqual(JSON.parse(FILE))
})

it.each([
  ['no end of the last line', FILE.trimEnd()],
  ['another indentation', `${JSON.stringify(JSON.parse(FILE))}\n`],
  ['the keys in another order', FILE.replace('  "version": 1,\n', '').replace('\n  ]\n', '\n  ],\n  "version": 1\n')],
  ['a key more', FILE.replace('{', '{\n  "theme": "dark",')],
  ['a key twice', FILE.replace('{', '{\n  "version": 1,')],
  ['a provider twice', FILE.replace('anthropic', 'openai')],
  ['no provider', FILE.replace(/\[.*\]/s, '[]')],
  ['an address elsewhere', FILE.replace('127.0.0.1', 'proxy.example')],
  ['a last "/" in the address', FILE.replace('4711', '4711/')],
  ['white space alone', ' '],
  ['a list', '[]'],
  ['null', 'null'],
])('refuses a file with %s', (_what, file) => {
  // The parsed connection is written anew and compared with the text, so a missing line end is
  // enough for a refusal.
  expect(() => orvaneCodeGatewayConfigJson(file, gateway)).toThrow(refusal('orvane_code_config_conflict'))
})

it('takes only a connection of Orvane Code', () => {
  const other = { ...gateway, app: 'opencode' as const }
  expect(() => orvaneCodeGatewayConfigJson('', other)).toThrow(refusal('invalid_connection'))
})
