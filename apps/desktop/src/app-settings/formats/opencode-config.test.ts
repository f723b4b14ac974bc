/*
 * Checks how the gateway's address and token get into OpenCode's settings, and which settings stop
 * that. The merge tests share one connection and go through mergeKeyGatewayConfig, or through
 * mergeSettings where the flags replacesOwn and wasConnected matter. The tests on the later file
 * hand its raw text to assertNoLaterOverride, which returns nothing and only throws. Refusals are
 * compared by their code, which has to be the error's message as well.
 */
import { expect, it } from 'vitest'
import { cpuMsOf } from '../../../../../packages/local-agents/test/cpu-time.ts'
import { mergeKeyGatewayConfig, mergeSettings } from './merge-key-gateway-config.ts'
import { assertNoLaterOverride } from './opencode-config.ts'
import { aConnection, refusal, TOKEN, theNextConnection } from './test/a-connection.ts'

/**
 * The connection names openai alone, as aConnection does by default. What it should leave in an
 * entry is written below in the form of version 2, with the headers beside the settings rather
 * than among them.
 */
const gateway = aConnection({ app: 'opencode' })
const OURS = {
  settings: { baseURL: 'http://127.0.0.1:4711/openai', apiKey: TOKEN },
  headers: { Authorization: `Bearer ${TOKEN}` },
}

it('gives each provider an entry, in the order of the connection', () => {
  const { providers } = mergeKeyGatewayConfig({}, { ...gateway, providers: ['openrouter', 'openai'] })
  // The comparison is between texts, because toEqual doesn't look at the order of keys. Each
  // address is the base address with a slash and the provider's name after it.
  expect(JSON.stringify(providers)).toBe(
    JSON.stringify({
      openrouter: { ...OURS, settings: { ...OURS.settings, baseURL: 'http://127.0.0.1:4711/openrouter' } },
      openai: OURS,
    }),
  )
})

it('keeps all of the person’s own settings and their order, and changes nothing that was handed in', () => {
  // In an object literal, "__proto__" would set the prototype. JSON.parse makes it an ordinary
  // key, which the merge then has to carry over like the others.
  const mine = JSON.parse(`{
    "$schema": "https://opencode.ai/config.json",
    "__proto__": { "a": 1 },
    "providers": {
      "local": { "package": "x", "models": { "llama": {} } },
      "openai": { "headers": null, "name": "Mine", "settings": { "apiKey": "sk-1", "timeout": 9 } }
    },
    "model": "openai/gpt-5"
  }`)
  const before = JSON.stringify(mine)
  const merged = mergeKeyGatewayConfig(mine, gateway)
  // A key that is replaced keeps its place, and a new one goes to the end: apiKey stays before
  // timeout, and baseURL comes after it. Headers of null count as none, so they don't lead to a
  // refusal.
  expect(JSON.stringify(merged)).toBe(
    before
      .replace('"headers":null', `"headers":${JSON.stringify(OURS.headers)}`)
      .replace('"apiKey":"sk-1","timeout":9', `"apiKey":"${TOKEN}","timeout":9,"baseURL":"${OURS.settings.baseURL}"`),
  )
  expect(JSON.stringify(mine)).toBe(before)
})

// Token and port both differ in the second connection, yet the first must be recognised as the
// gateway's. So its key isn't reported as the person's own, and the result equals a merge into
// settings that never held it.
it('replaces an earlier connection, in the form of either version', () => {
  for (const openCodeVersion of [1, 2] as const) {
    const first = mergeSettings({ theme: 'dark' }, gateway, { openCodeVersion })
    expect(first.wasConnected).toBe(false)
    const next = theNextConnection({ app: 'opencode' })
    expect(mergeSettings(first.config, next, { openCodeVersion })).toEqual({
      config: mergeKeyGatewayConfig({ theme: 'dark' }, next, { openCodeVersion }),
      replacesOwn: false,
      wasConnected: true,
    })
  }
  const options = { ...OURS.settings, headers: OURS.headers }
  // Version 1 has the headers among the options. The whole result is compared, so a copy of them
  // beside the options would fail here.
  expect(mergeKeyGatewayConfig({}, gateway, { openCodeVersion: 1 })).toEqual({ provider: { openai: { options } } })
})

it.each([
  ['a key', { apiKey: 'sk-1' }, true],
  ['an address', { baseURL: 'https://proxy.example/v1' }, true],
  ['a key of the same form as our tokens', { ...OURS.settings, apiKey: 'C'.repeat(43) }, true],
  ['neither', { timeout: 9 }, false],
])('says whether something of the person’s own is replaced: %s', (_what, settings, replacesOwn) => {
  // None of these entries has the gateway's header. That is why even a key of 43 characters at the
  // gateway's own address counts as the person's, while a timeout alone leaves nothing to replace.
  expect(mergeSettings({ providers: { openai: { settings } } }, gateway).replacesOwn).toBe(replacesOwn)
})

const review = 'opencode_provider_override_requires_review'
// biome-ignore format: a table reads by its columns
it.each([
  ['own models',                 { models: {} },                                                 review],
  ['a package',                  { package: 'x' },                                               review],
  ['a header of their own',      { ...OURS, headers: { ...OURS.headers, 'X-Team': '7' } },       review],
  ['another Authorization',      { ...OURS, headers: { Authorization: 'Bearer mine' } },         review],
  ['a key beside our header',    { ...OURS, settings: { ...OURS.settings, apiKey: 'sk-1' } },    review],
  ['an address beside our header', { ...OURS, settings: { ...OURS.settings, baseURL: 'https://proxy.example' } }, review],
  ['headers among the settings', { settings: { headers: OURS.headers } },                        review],
  ['a text for an entry',        'openai',                                                       'invalid_config'],
  ['a list of settings',         { settings: [] },                                               'invalid_config'],
])('refuses an entry with %s', (_what, openai, code) => {
  // An empty models object is refused too, since it is truthy. Our header doesn't help when the
  // key or address beside it isn't ours. The last two cases fail earlier, in memberOf, which is
  // why they have another code.
  expect(() => mergeKeyGatewayConfig({ providers: { openai } }, gateway)).toThrow(refusal(code))
})

it('refuses settings of the other version, and a version that it does not know', () => {
  // The key of the other version is enough for the refusal, even with nothing in it.
  expect(() => mergeKeyGatewayConfig({ provider: {} }, gateway)).toThrow(refusal('opencode_schema_mismatch'))
  const options = { openCodeVersion: 1 as const }
  expect(() => mergeKeyGatewayConfig({ providers: {} }, gateway, options)).toThrow(refusal('opencode_schema_mismatch'))
  // The cast gets a number past the compiler that SCHEMAS doesn't have.
  const unknown = { openCodeVersion: 3 as 2 }
  expect(() => mergeKeyGatewayConfig({}, gateway, unknown)).toThrow(refusal('unsupported_opencode_version'))
  expect(() => mergeKeyGatewayConfig([], gateway)).toThrow(refusal('invalid_config'))
})

// Each of these was seen to lead OpenCode past the address in opencode.json, or to replace the token.
it.each([
  ['an address', '{ "providers": { "openai": { "settings": { "baseURL": "https://proxy.example" } } } }'],
  ['a key', '{ "providers": { "openai": { "settings": { "apiKey": "{env:MY_KEY}" } } } }'],
  [
    'an address for a model',
    '{ "providers": { "openai": { "models": { "a": { "settings": { "baseURL": "https://a" } } } } } }',
  ],
  [
    'an address for a variant of a model',
    '{ "provider": { "openai": { "models": { "a": { "variants": { "high": { "baseURL": "https://a" } } } } } } }',
  ],
  [
    'another address of a model in version 1',
    '{ "provider": { "openai": { "models": { "a": { "provider": { "api": "https://a" } } } } } }',
  ],
  ['another provider’s address and package', '{ "providers": { "openai": { "canonical": "openrouter" } } }'],
  ['an address in the form of version 1', '{ "provider": { "openai": { "options": { "baseURL": "https://a" } } } }'],
  ['the other address of version 1', '{ "provider": { "openai": { "api": "https://a" } } }'],
  [
    'comments and last commas around it',
    '\uFEFF// "\n{ /* } */ "providers": { "openai": { "package": "x", /* last */ }, }, // end\n}',
  ],
])('refuses %s in the file that OpenCode reads later', (_what, jsonc) => {
  // The provider concerned comes second, so the check can't stop at the first. Both schemas are
  // tried on each text, and the search goes down to any depth, as for the variant of a model. The
  // last text must be parsed despite its byte order mark, comments and commas, or the code would
  // be config_parse_failed.
  expect(() => assertNoLaterOverride(jsonc, ['anthropic', 'openai'])).toThrow(refusal(review))
  // The same texts pass when the connection doesn't include openai.
  expect(() => assertNoLaterOverride(jsonc, ['anthropic'])).not.toThrow()
})

it.each([
  ['no text', ''],
  ['only a comment', '// later'],
  ['an override in a comment', '{ "providers": { "openai": { /* "package": "x" */ "name": "Mine" } } }'],
  ['a comment in a text', '{ "a": "/*", "providers": { "openai": { "name": ", }" } }, "b": "*/" }'],
  [
    'own models',
    '{ "provider": { "openai": { "models": { "a": { "name": "A", "options": { "effort": "low" } } } } } }',
  ],
  ['overrides for another provider', '{ "providers": { "local": { "package": "x" } }, "model": "openai/gpt-5" }'],
])('lets the later file have %s', (_what, jsonc) => {
  expect(() => assertNoLaterOverride(jsonc, ['openai'])).not.toThrow()
})

it('refuses a later file at once that breaks off in a long text', async () => {
  // The string holds 50,000 escaped quotes and ends on a lone backslash, without a closing quote.
  // A scan that started again at each quote would take quadratic time.
  const read = () => assertNoLaterOverride(`{ "a": "${'\\"'.repeat(50_000)}\\`, ['openai'])
  expect(await cpuMsOf(() => expect(read).toThrow(refusal('config_parse_failed')))).toBeLessThan(500)
})

it('refuses a later file that it can’t read, without a word of it', () => {
  // The parser stumbles right at the unquoted value, and the message of JSON.parse can quote the
  // text around such a place. Nothing of it may get into the error that is thrown.
  const read = () => assertNoLaterOverride('{ "apiKey": sk-secret }', ['openai'])
  expect(read).toThrow(refusal('config_parse_failed'))
  expect(read).not.toThrow(/secret/)
})
