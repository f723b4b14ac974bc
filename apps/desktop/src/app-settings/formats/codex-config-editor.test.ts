/*
 * Edits Codex settings as text and compares the results byte for byte, since a person's comments,
 * spacing and line ends have to survive. An accepted edit is the settings with the gateway chosen,
 * followed by the marked block. It is then edited again with another connection, to show that
 * reconnecting leaves no trace of the earlier one. The refusals cover what the line reader can't
 * take, names with two meanings, damaged blocks and rival choices of a provider.
 */
import { expect, it } from 'vitest'
import { mergeCodexGatewayToml } from './codex-config-editor.ts'
import { aConnection, refusal, TOKEN, theNextConnection } from './test/a-connection.ts'

const gateway = aConnection({ app: 'codex' })
/**
 * The choice has to stand ahead of all table headings, because below one it would be a key of that
 * table. That is why it goes to the top when the settings have none.
 */
const CHOICE = 'model_provider = "tavra_gateway"'
const BLOCK = `# BEGIN TAVRA LOCAL GATEWAY
[model_providers.tavra_gateway]
name = "Tavra local gateway"
base_url = "http://127.0.0.1:4711/openai"
wire_api = "responses"
experimental_bearer_token = "${TOKEN}"
requires_openai_auth = false
# END TAVRA LOCAL GATEWAY
`

// Each row holds the settings before the edit and what has to stand ahead of the block after it.
// In the row with another choice, the line is written anew without its leading space, quotes and
// tab, but its comment and `\r\n` stay. In the row with values of every kind, `model_provider =
// "mine"` belongs to the table `d."e f"`, so it is kept and a choice is added at the top.
it.each([
  ['nothing', '', `${CHOICE}\n`],
  ['a comment and no end of the last line', '# Mine\nmodel = "a"', `${CHOICE}\n# Mine\nmodel = "a"\n`],
  [
    'another choice',
    'a = 1\n "model_provider"="openai"\t#  cheap \r\nb = 2\r\n',
    `a = 1\n${CHOICE} #  cheap \r\nb = 2\r\n`,
  ],
  ['a choice without a comment at the very end', "model_provider = 'mine'", `${CHOICE}\n`],
  ['a byte order mark', '\uFEFFa = 1\n', `\uFEFF${CHOICE}\na = 1\n`],
  [
    'values of every kind',
    `a.b = "\\u00e9 # = \\"" # "\na.c = 'C:\\x'\n\n[ d . "e f" ] # g\nh = [ 1_000, -2.5e-3, 'i', true, ]\nj = []\nmodel_provider = "mine"\n[d.k]\n`,
    `${CHOICE}\na.b = "\\u00e9 # = \\"" # "\na.c = 'C:\\x'\n\n[ d . "e f" ] # g\nh = [ 1_000, -2.5e-3, 'i', true, ]\nj = []\nmodel_provider = "mine"\n[d.k]\n`,
  ],
  [
    'other providers',
    '[model_providers]\nlocal.name = "a"\n[profiles.b]\nmodel = "c"\n',
    `${CHOICE}\n[model_providers]\nlocal.name = "a"\n[profiles.b]\nmodel = "c"\n`,
  ],
])('chooses the gateway in settings with %s, and leaves every other byte', (_what, existing, settings) => {
  const edited = mergeCodexGatewayToml(existing, gateway)
  expect(edited).toBe(settings + BLOCK)
  const next = theNextConnection({ app: 'codex' })
  // Editing an edited file has to give the same as editing the person's original with the new
  // connection: the old block is cut off and the choice isn't added twice.
  expect(mergeCodexGatewayToml(edited, next)).toBe(mergeCodexGatewayToml(existing, next))
  // An editor on Windows may have written it anew.
  expect(mergeCodexGatewayToml(settings + BLOCK.trimEnd().replaceAll('\n', '\r\n'), gateway)).toBe(edited)
})

/**
 * These codes mark four stages. `CODEC` is for text beyond plain lines, and `TWICE` for a name
 * that would get a second meaning. `MANAGED` is for markers that don't enclose exactly our table
 * at the end of the file, and `TAKEN` for names that would define our provider or all providers at
 * once.
 */
const CODEC = 'codex_toml_requires_codec'
const TWICE = 'codex_toml_conflict'
const MANAGED = 'codex_managed_block_conflict'
const TAKEN = 'codex_provider_namespace_conflict'

// biome-ignore format: a table reads by its columns
it.each([
  ['a text over several lines',          'a = """\nb"""',                               CODEC],
  ['line ends that TOML has not',        'a = 1\rb = 2',                                CODEC],
  ['a list over several lines',          'a = [\n1]',                                   CODEC],
  ['a list in a list',                   'a = [[1]]',                                   CODEC],
  ['an inline table',                    'a = { b = 1 }',                               CODEC],
  ['a listed table',                     '[[a]]',                                       CODEC],
  ['a date',                             'a = 2026-01-01',                              CODEC],
  ['a hexadecimal number',               'a = 0xff',                                    CODEC],
  ['a number that begins with 0',        'a = 07',                                      CODEC],
  ['a text without an end',              'a = "b',                                      CODEC],
  ['an escape that JSON has not',        'a = "\\U0000002D"',                           CODEC],
  ['an escape in a name',                '"a\\u002Db" = 1',                             CODEC],
  ['an empty name',                      '"" = 1',                                      CODEC],
  ['no value',                           'a =',                                         CODEC],
  ['a text behind a heading',            '[a] b',                                       CODEC],
  ['a key twice',                        'a = 1\n"a" = 2',                              TWICE],
  ['a table twice',                      '[a]\n[b]\n["a"]',                             TWICE],
  ['a table below another',              '[a]\n[a.b]',                                  TWICE],
  ['a table above another',              '[a.b]\n[a]',                                  TWICE],
  ['a table that is a key',              'a = 1\n[a]',                                  TWICE],
  ['a key within a key',                 'a = 1\na.b = 2',                              TWICE],
  ['a key that has keys',                'a.b = 1\na = 2',                              TWICE],
  ['the choice as a table',              '[model_provider]',                            TWICE],
  ['the choice with names below it',     'model_provider.a = 1',                        TWICE],
  ['a marker in a comment',              'a = 1 # BEGIN TAVRA LOCAL GATEWAY\n',         MANAGED],
  ['only the end of a block',            '# END TAVRA LOCAL GATEWAY\n',                 MANAGED],
  ['a setting behind the block',         `${BLOCK}a = 1\n`,                             MANAGED],
  ['a setting in the block',             BLOCK.replace('wire_api', 'a = 1\nwire_api'),  MANAGED],
  ['a block for another address',        BLOCK.replace('127.0.0.1', 'proxy.example'),   MANAGED],
  ['our provider in a table',            '[model_providers.tavra_gateway]',             TAKEN],
  ['a table below our provider',         '[model_providers.tavra_gateway.auth]',        TAKEN],
  ['our provider among the others',      '[model_providers]\ntavra_gateway.name = "a"', TAKEN],
  ['a value for all providers',          'model_providers = 1',                         TAKEN],
  ['a profile with a choice of its own', '[profiles.a.b]\nmodel_provider = "openai"',   'codex_profile_override_requires_review'],
])('refuses settings with %s', (_what, existing, code) => {
  // Some of these are valid TOML, such as `[a]` followed by `[a.b]`, and are refused all the same
  // because the editor keeps to a narrower form. In the last row the heading is cut to `profiles`,
  // `a`. With the key behind it the path still begins with `profiles` and ends with
  // `model_provider`, which is what the check asks for.
  expect(() => mergeCodexGatewayToml(existing, gateway)).toThrow(refusal(code))
})

it('takes only a connection of Codex to OpenAI, and a text', () => {
  // This returns a function, since `toThrow` has to make the call itself to catch the error.
  const edit = (existing: unknown, changes: Partial<Parameters<typeof mergeCodexGatewayToml>[1]>) => () =>
    mergeCodexGatewayToml(existing as string, { ...gateway, ...changes })
  expect(edit('', { app: 'opencode' })).toThrow(refusal('invalid_connection'))
  expect(edit('', { providers: ['openrouter'] })).toThrow(refusal('codex_requires_openai_responses'))
  // The cast lets `null` past the type check. The editor tests the type before it looks for line
  // ends, so the caller gets a `ConfigError` and not a `TypeError`.
  expect(edit(null, {})).toThrow(refusal(CODEC))
})
