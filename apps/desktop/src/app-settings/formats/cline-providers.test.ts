/*
 * Merges a gateway connection into a Cline store through `mergeSettings`, which needs to be told
 * the form of the store. The first test feeds the result of one merge into a second, to show that
 * the gateway's own entries are recognised later. The refusals start from the same valid store and
 * spoil one thing at a time.
 */
import { expect, it } from 'vitest'
import { mergeSettings } from './merge-key-gateway-config.ts'
import { aConnection, refusal, TOKEN, theNextConnection } from './test/a-connection.ts'

const gateway = aConnection({ app: 'cline', providers: ['anthropic', 'openai'] })
const known = { clineFormat: 'providers-v1' } as const
/**
 * `timeout` is a known setting and `note` lies outside the settings, so both have to outlive the
 * merge. The key `sk-1` is what makes `replacesOwn` true.
 */
const entryOf = (provider: string) => ({ settings: { apiKey: 'sk-1', provider, model: 'a', timeout: 9 }, note: 'mine' })
/**
 * `gemini` isn't set up, yet causes no refusal: the merge looks only at providers that the
 * connection names.
 */
const store = {
  version: 1,
  lastUsedProvider: 'gemini',
  providers: { gemini: {}, openai: entryOf('openai'), anthropic: entryOf('anthropic') },
  modes: {},
}

it('gives the providers that are set up in Cline the gateway’s address and token', () => {
  const { config, replacesOwn } = mergeSettings(store, gateway, known)
  const entry = (provider: string, protocol: string, client: string) => ({
    settings: {
      apiKey: TOKEN,
      provider,
      model: 'a',
      timeout: 9,
      baseUrl: `http://127.0.0.1:4711/${provider}`,
      headers: { Authorization: `Bearer ${TOKEN}` },
      protocol,
      client,
    },
    note: 'mine',
    updatedAt: expect.stringMatching(/^\d{4}-\d\d-\d\dT.+Z$/),
    tokenSource: 'manual',
  })
  expect(replacesOwn).toBe(true)
  // The connection doesn't serve `gemini`, so the last used provider becomes the first that it
  // names, `anthropic`.
  expect(config).toEqual({
    version: 1,
    lastUsedProvider: 'anthropic',
    providers: {
      gemini: {},
      openai: entry('openai', 'openai-chat', 'openai-compatible'),
      anthropic: entry('anthropic', 'anthropic', 'anthropic'),
    },
    modes: {},
  })

  const next = theNextConnection({ app: 'cline' })
  // The entries now carry the gateway's address and token, so renewing them replaces nothing of
  // the person's. `openai` is served by the gateway and therefore stays the last used provider.
  const renewed = mergeSettings({ ...config, lastUsedProvider: 'openai' }, next, known)
  expect(renewed).toMatchObject({
    replacesOwn: false,
    config: { lastUsedProvider: 'openai', providers: { openai: { settings: { apiKey: next.token } } } },
  })
})

const withOpenai = (openai: object) => ({ ...store, providers: { ...store.providers, openai } })
/**
 * The other settings stay valid, so a refusal can only come from the one that is changed.
 */
const withSetting = (setting: object) => withOpenai({ settings: { ...entryOf('openai').settings, ...setting } })
it.each([
  ['another version', { ...store, version: 2 }, 'cline_provider_schema_mismatch'],
  ['no modes', { ...store, modes: null }, 'cline_provider_schema_mismatch'],
  ['a provider that isn’t set up', withOpenai({}), 'cline_existing_provider_model_required'],
  ['a blank model', withSetting({ model: ' ' }), 'cline_existing_provider_model_required'],
  ['an entry of another provider', withSetting({ provider: 'gemini' }), 'cline_existing_provider_model_required'],
  ['an unknown setting', withSetting({ region: 'eu' }), 'cline_provider_override_requires_review'],
  ['a header of their own', withSetting({ headers: { A: '1' } }), 'cline_provider_override_requires_review'],
])('refuses a store with %s', (_what, existing, code) => {
  expect(() => mergeSettings(existing, gateway, known)).toThrow(refusal(code))
})

it('refuses a store whose form nobody has named', () => {
  // Without the third argument even the store that was accepted above is refused.
  expect(() => mergeSettings(store, gateway)).toThrow(refusal('cline_extension_secret_storage_required'))
})
