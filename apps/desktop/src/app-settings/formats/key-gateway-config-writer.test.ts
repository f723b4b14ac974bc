/*
 * Runs the config writer on files in memory, from the connection it is given to the text that
 * would be stored. `aWriter` puts a mock in the updater's place, and the mock stores a text once
 * the transform has returned it, so a refusal inside the transform shows as an unchanged file. The
 * tests follow the writer's order: checks before a file is opened, then reading, merging, laying
 * out, the hook for a backup, and storing. Codex's own settings go through the same steps once a
 * TOML codec is given.
 */
import { expect, it, vi } from 'vitest'
import { cpuMsOf } from '../../../../../packages/local-agents/test/cpu-time.ts'
import type { ConfigUpdater } from '../updaters/config-updater.ts'
import {
  type ConfigWriterHooks,
  type ConfigWriterOptions,
  createKeyGatewayConfigWriter,
} from './key-gateway-config-writer.ts'
import { aConnection, refusal, TOKEN, theNextConnection } from './test/a-connection.ts'

const gateway = aConnection({ app: 'opencode' })
/**
 * Cline has no path here, and the case "no path" relies on that.
 */
const paths = { opencode: '/opencode.json', codex: '/tavra.config.toml', 'orvane-code': '/tavra-gateway.json' }

/** Files in memory, and a writer for them. */
function aWriter(files: Record<string, string> = {}, options: Partial<ConfigWriterOptions> = {}) {
  // A file that isn't there is read as an empty text. The assignment comes after the transform, so
  // one that throws leaves the old text. The third argument is ignored: the refusals for a session
  // come from the writer's own check before this call.
  const nativeUpdater = vi.fn<ConfigUpdater>((file, transform) => {
    files[file] = transform(files[file] ?? '')
  })
  // The options stand last, so that a case can replace any of the defaults.
  const write = createKeyGatewayConfigWriter({ paths, nativeUpdater, ...options })
  return { files, nativeUpdater, write }
}

/**
 * The layout that the writer gives to settings without one of their own: two spaces and a single
 * line end.
 */
const merged = (settings: object) => `${JSON.stringify(settings, null, 2)}\n`
/**
 * Texts are compared character by character, so the order of keys counts here: `settings` before
 * `headers`, `baseURL` before `apiKey`.
 */
const OURS = {
  settings: { baseURL: 'http://127.0.0.1:4711/openai', apiKey: TOKEN },
  headers: { Authorization: `Bearer ${TOKEN}` },
}

it('writes the file of each app, and hands on the test of the session', async () => {
  const { files, nativeUpdater, write } = aWriter()
  const validateSession = () => true
  for (const app of ['opencode', 'codex', 'orvane-code'] as const) await write({ ...gateway, app, validateSession })
  expect(files).toEqual({
    '/opencode.json': merged({ providers: { openai: OURS } }),
    '/tavra.config.toml': expect.stringContaining('\n[model_providers.tavra_gateway]\n'),
    '/tavra-gateway.json': expect.stringContaining('"version": 1'),
  })
  // The writer asks once before the file is opened, and the updater has to get the same function
  // to be able to ask again.
  for (const [, , options] of nativeUpdater.mock.calls) expect(options).toEqual({ validateSession })
})

// None of these texts has a line break within it, so they are laid out anew. Numbers pass if their
// digits and place agree: `1e3` and its new spelling `1000` both come down to `1e3` in `digitsOf`,
// and so nothing is lost.
it.each([
  ['nothing but white space', ' \n', {}, ''],
  ['a byte order mark', '\uFEFF{"a":1}', { a: 1 }, '\uFEFF'],
  ['numbers in any spelling', '{"a":[1.0,1e3,-0.50,12E-2,0.0,100]}', { a: [1, 1000, -0.5, 0.12, 0, 100] }, ''],
  ['texts in any spelling', '{"\\u0061":"\\/\\u00e9\\ud83d\\ude00 1.0"}', { a: '/é😀 1.0' }, ''],
])('writes settings anew that hold %s', async (_what, text, settings, mark) => {
  const { files, write } = aWriter({ '/opencode.json': text })
  await write(gateway)
  expect(files['/opencode.json']).toBe(mark + merged({ ...settings, providers: { openai: OURS } }))
})

// What stands between ‹ and › is new.
it.each([
  [
    'four spaces, lists on one line and blank lines',
    `{
    "instructions": ["a.md", "{,}\\""],

    "providers": {
        "local": { "package": "x", "settings": {} },
        "openai": {
            "settings": { "timeout": 9.0‹, "baseURL": "http://127.0.0.1:4711/openai", "apiKey": "${TOKEN}"› }‹,
            "headers": {
                "Authorization": "Bearer ${TOKEN}"
            }›
        }
    },
    "model": "openai/gpt-5" }

`,
  ],
  [
    'tabs and the line ends of Windows',
    `{
\t"model": "openai/gpt-5"‹,
\t"providers": {
\t\t"openai": {
\t\t\t"settings": {
\t\t\t\t"baseURL": "http://127.0.0.1:4711/openai",
\t\t\t\t"apiKey": "${TOKEN}"
\t\t\t},
\t\t\t"headers": {
\t\t\t\t"Authorization": "Bearer ${TOKEN}"
\t\t\t}
\t\t}
\t}›
}
`.replaceAll('\n', '\r\n'),
  ],
])('leaves every other line of settings with %s', async (_what, marked) => {
  // Without the marked parts this is the file before the first connection. With only the marks
  // taken out, it is the file expected after it.
  const { files, write } = aWriter({ '/opencode.json': marked.replace(/‹[^›]*›/g, '') })
  const connected = marked.replace(/[‹›]/g, '')
  await write(gateway)
  // Unchanged values are copied from the old text, which is why `9.0` doesn't become `9`. The text
  // with brackets, a comma and an escaped quote has to be passed over as one token, or the depth
  // in `placesOfValues` would be wrong from there on.
  expect(files['/opencode.json']).toBe(connected)
  const next = theNextConnection({ app: 'opencode' })
  await write(next)
  // Every key has its place by now, so the second connection adds no line and swaps just the
  // address and the token, which stands in both the settings and the header.
  expect(files['/opencode.json']).toBe(
    connected.replaceAll(gateway.baseUrl, next.baseUrl).replaceAll(TOKEN, next.token),
  )
})

// `JSON.parse` accepts several of these and silently changes them: of two equal keys the last one
// wins, `1e999` becomes `Infinity` and is written as `null`, and the key `7` moves before `b`.
// Comparing the tokens finds that.
it.each([
  ['a comment', '{} // sk-secret'],
  ['a key without quotes', '{"a": sk-secret}'],
  ['a key that stands twice', '{"a":{"sk-secret":1,"b":2,"sk-secret":1}}'],
  ['the same key in two spellings', '{"a":1,"\\u0061":1}'],
  ['more digits than a number holds', '{"a":12345678901234567890}'],
  ['more digits behind the point', '{"a":0.12345678901234567891}'],
  ['a number beyond all', '{"a":1e999}'],
  ['keys that would change places', '{"b":1,"7":2}'],
  ['very many lists in each other', `{"a":${'['.repeat(400_000)}${']'.repeat(400_000)}}`],
])('refuses settings with %s, and repeats nothing of them', async (_what, text) => {
  const { files, write } = aWriter({ '/opencode.json': text })
  const failure = await write(gateway).catch((error) => error)
  expect(failure).toEqual(refusal('config_parse_failed'))
  // The parser's error can quote the file, so it mustn't travel along as the cause either.
  expect(failure).not.toHaveProperty('cause')
  expect(files['/opencode.json']).toBe(text)
})

it('writes almost 1 MiB of settings without holding up the app', async () => {
  const models = Array.from({ length: 9000 }, (_, index) => ({ name: `Model "${index}"`, price: index * 1.5 }))
  const { files, write } = aWriter({ '/opencode.json': merged({ models }) })
  const readOpenCodeJsonc = () => '/* '.repeat(300_000).concat('*/')
  expect(await cpuMsOf(() => write(gateway, { readOpenCodeJsonc }))).toBeLessThan(500)
  expect(files['/opencode.json']).toBe(merged({ models, providers: { openai: OURS } }))
})

it('asks for a backup right before it writes, and says when one is due in any case', async () => {
  const mine = merged({ providers: { openai: { settings: { apiKey: 'sk-mine' } } } })
  const { files, write } = aWriter({ '/opencode.json': mine })
  const backups: unknown[] = []
  const onConfigValidated: ConfigWriterHooks['onConfigValidated'] = ({ replacesOwn }) => {
    // Noting the file's text at this moment shows that the hook runs before the new text is
    // stored, while a copy can still be made.
    backups.push([replacesOwn, files['/opencode.json']])
  }
  await write(gateway, { onConfigValidated })
  const first = files['/opencode.json']
  await write(theNextConnection({ app: 'opencode' }), { onConfigValidated })
  expect(backups).toEqual([
    [true, mine],
    [false, first],
  ])

  // An error from the hook reaches the caller as it is, and it stops the write, since the updater
  // gets no text. The file holds the next connection by now, so writing `gateway` would have
  // changed it.
  const refuse = () => {
    throw new Error('The disk is full')
  }
  const renewed = files['/opencode.json']
  await expect(write(gateway, { onConfigValidated: refuse })).rejects.toThrow('The disk is full')
  expect(files['/opencode.json']).toBe(renewed)
})

it('writes and backs up nothing while opencode.jsonc leads past the gateway', async () => {
  const { files, write } = aWriter({ '/opencode.json': '{}' })
  const onConfigValidated = vi.fn()
  const readOpenCodeJsonc = () => '{ "providers": { "openai": { "settings": { "baseURL": "https://a" } } } }'
  const writing = write(gateway, { onConfigValidated, readOpenCodeJsonc })
  await expect(writing).rejects.toThrow(refusal('opencode_provider_override_requires_review'))
  // The check of `opencode.jsonc` comes before the hook, so a refused write doesn't leave a
  // needless backup.
  expect(onConfigValidated).not.toHaveBeenCalled()
  expect(files['/opencode.json']).toBe('{}')
})

// Cline is refused for its unknown format before its path is looked up. With `providers-v1` it
// gets past that, and the missing path is what stops it. The codec is checked while the transform
// is built, which is still before the updater is called.
it.each<[string, object, object, string]>([
  ['an unsound connection', { token: '' }, {}, 'invalid_connection'],
  ['a vault that was locked', { validateSession: () => false }, {}, 'gateway_session_invalidated'],
  ['an answer that isn’t quite yes', { validateSession: () => 1 }, {}, 'gateway_session_invalidated'],
  ['no way to ask', { validateSession: true }, {}, 'gateway_session_invalidated'],
  ['a vault that can’t say', { validateSession: () => JSON.parse('') }, {}, 'gateway_session_invalidated'],
  ['Cline', { app: 'cline' }, {}, 'cline_extension_secret_storage_required'],
  ['no path', { app: 'cline' }, { clineFormat: 'providers-v1' }, 'app_config_path_required'],
  ['a codec that can’t write', {}, { jsonCodec: { parse: JSON.parse } }, 'config_codec_required'],
])('doesn’t open a file with %s', async (_what, changes, options, code) => {
  const { nativeUpdater, write } = aWriter({}, options)
  await expect(write({ ...gateway, ...changes })).rejects.toThrow(refusal(code))
  expect(nativeUpdater).not.toHaveBeenCalled()
})

// The writer parses the codec's answer again and wants an object, so `[]` and `{` fail as surely
// as an error does.
it.each([
  ['no text', () => undefined],
  ['a text that isn’t an object', () => '[]'],
  ['a text that it can’t read', () => '{'],
  [
    'an error',
    () => {
      throw new Error('sk-secret')
    },
  ],
])('writes nothing when a codec answers with %s', async (_what, stringify) => {
  const jsonCodec = { parse: JSON.parse, stringify } as ConfigWriterOptions['jsonCodec']
  const { files, write } = aWriter({ '/opencode.json': '{}' }, { jsonCodec })
  await expect(write(gateway)).rejects.toThrow(refusal('config_serialize_failed'))
  expect(files['/opencode.json']).toBe('{}')
})

// `JSON` stands in as the codec because the merging is tested here, not the syntax of TOML. Having
// any codec for it turns the writer from the profile to the merge.
it('changes Codex’s own settings when it is given a codec for them', async () => {
  const mine = { model_provider: 'mine', model_providers: { mine: { name: 'Mine' } } }
  const { files, write } = aWriter({ '/tavra.config.toml': merged(mine) }, { tomlCodec: JSON })
  const onConfigValidated = vi.fn()
  await write({ ...gateway, app: 'codex' }, { onConfigValidated })
  // The earlier choice `mine` gives way to the gateway, hence `replacesOwn`. No entry
  // `tavra_gateway` was there before, hence no earlier connection.
  expect(onConfigValidated).toHaveBeenCalledExactlyOnceWith({ replacesOwn: true, wasConnected: false })
  expect(JSON.parse(files['/tavra.config.toml']!)).toEqual({
    model_provider: 'tavra_gateway',
    model_providers: {
      mine: { name: 'Mine' },
      tavra_gateway: {
        name: 'Tavra local gateway',
        base_url: 'http://127.0.0.1:4711/openai',
        wire_api: 'responses',
        experimental_bearer_token: TOKEN,
        requires_openai_auth: false,
      },
    },
  })
})

// An entry `tavra_gateway` counts as an earlier connection by its `name`. With `Mine` in it, it
// belongs to the person and isn't overwritten.
it.each([
  [
    'a provider of that name',
    { model_providers: { tavra_gateway: { name: 'Mine' } } },
    'codex_provider_namespace_conflict',
  ],
  ['a list of providers', { model_providers: [] }, 'invalid_config'],
  [
    'a profile with its own choice',
    { profiles: { a: { model_provider: 'b' } } },
    'codex_profile_override_requires_review',
  ],
])('refuses Codex’s own settings with %s', async (_what, settings, code) => {
  const { write } = aWriter({ '/tavra.config.toml': merged(settings) }, { tomlCodec: JSON })
  await expect(write({ ...gateway, app: 'codex' })).rejects.toThrow(refusal(code))
})

it('needs an updater', () => {
  // It has to be `null`, since `undefined` would bring in the default updater for Linux.
  const nativeUpdater = null as unknown as ConfigUpdater
  expect(() => createKeyGatewayConfigWriter({ paths, nativeUpdater })).toThrow(refusal('invalid_config_backend'))
})
