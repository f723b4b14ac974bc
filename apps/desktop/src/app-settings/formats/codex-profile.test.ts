/*
 * Writes Codex profiles from a connection and renews existing ones, where the address and the
 * token are all that may change. The tests fix the border between two kinds of edits: what Codex
 * or a person has added outside the gateway's part is kept byte for byte, while a change to that
 * part is refused. Both kinds are made from `PROFILE` by replacing or appending text, so its exact
 * wording and blank lines matter to the cases.
 */
import { expect, it } from 'vitest'
import { cpuMsOf } from '../../../../../packages/local-agents/test/cpu-time.ts'
import { codexGatewayProfileToml } from './codex-profile.ts'
import { aConnection, NEXT_TOKEN, refusal, TOKEN, theNextConnection } from './test/a-connection.ts'

const gateway = aConnection({ app: 'codex' })
const next = theNextConnection({ app: 'codex' })

const PROFILE = `# Written by Orvane Tavra Shield. Start Codex with: codex -p tavra
# Tavra replaces this whole file when you reconnect. Your own settings stay in config.toml.
model_provider = "tavra_gateway"

[model_providers.tavra_gateway]
name = "Tavra local gateway"
base_url = "http://127.0.0.1:4711/openai"
wire_api = "responses"
experimental_bearer_token = "${TOKEN}"
requires_openai_auth = false
`
/**
 * `replace` changes the first match alone. That is enough, since the first `4711` is the port in
 * `base_url`.
 */
const renewed = (profile: string) => profile.replace('4711', '50123').replace(TOKEN, NEXT_TOKEN)

it('writes a profile, and renews it with another address and token', () => {
  // An empty text yields a new profile. A single line end is no longer empty, and is refused
  // further down.
  expect(codexGatewayProfileToml('', gateway)).toBe(PROFILE)
  expect(codexGatewayProfileToml(PROFILE, next)).toBe(renewed(PROFILE))
})

/** As Codex 0.177 leaves it once somebody has trusted a folder, chosen a model and saved a prompt. */
const USED = PROFILE.replace(
  '\n\n',
  `
model = "gpt-6.2-sol"
model_reasoning_effort = "low"

`,
).concat(`
[tui]
status_line = ["current-dir", "thread-name"]

[tui.presets.1]
input = """
[docs] = read first
second"""
label = ""

[projects.'C:\\Users\\ada\\tavra_gateway']
trust_level = "trusted"
`)

// The long values test speed as well as content. The first is 800,000 characters of escaped quotes
// on one line. The other repeats U+2028, which JavaScript's regular expressions take for a line
// end and TOML doesn't.
it.each([
  ['what Codex has saved', USED],
  [
    'another provider and comments',
    `${PROFILE}\n# Mine\n[model_providers.local] # here\nbase_url = "http://[::1]/v1"\n`,
  ],
  ['a list over several lines', `${PROFILE}[features]\nnotify = [\n  "a", # [b]\n]\r\n`],
  ['a very long value', `${PROFILE}[a]\nb = "${'\\"'.repeat(400_000)}"\n`],
  ['a value with very many line separators', `${PROFILE}[a]\nb = "${'\u2028'.repeat(100_000)}"\n`],
])('keeps %s byte for byte, in a moment', async (_what, profile) => {
  // The texts are compared before `expect` sees them, so that a failure reports a boolean and not
  // a difference between huge texts.
  const renew = () => expect(codexGatewayProfileToml(profile, next) === renewed(profile)).toBe(true)
  // The limit is on processor time, and a reader whose work grows with the square of the length
  // would run past it.
  expect(await cpuMsOf(renew)).toBeLessThan(1000)
})

const table = '[model_providers.tavra_gateway]\n'
// `PROFILE` ends within the provider's table, so a line appended without a heading of its own
// belongs to that table. That is why a setting, a comment or a blank line at the end is refused
// here, while a comment followed by another table is kept above. Several rows spell the provider's
// name in quotes or with spaces, or use `\r\n`, to show that a heading is recognised in those
// forms too.
it.each([
  ['white space alone', '\n'],
  ['a blank line at the end', `${PROFILE}\n`],
  ['a comment at the end', `${PROFILE}# Mine\n`],
  ['a space behind a line', PROFILE.replace('"\n', '" \n')],
  ['another comment', PROFILE.replace('Your own', 'My own')],
  ['a blank line less', PROFILE.replace('\n\n', '\n')],
  ['a blank line more', PROFILE.replace('\n\n', '\n\n\n')],
  ['a byte order mark', `\uFEFF${PROFILE}`],
  ['line ends of Windows', PROFILE.replaceAll('\n', '\r\n')],
  ['another provider chosen', PROFILE.replace('"tavra_gateway"', '"openai"')],
  ['the choice twice', PROFILE.replace('\n\n', '\n"model_provider" = "openai"\n\n')],
  ['an address elsewhere', PROFILE.replace('127.0.0.1', 'proxy.example')],
  ['a port that there is not', PROFILE.replace('4711', '99999')],
  ['a setting more for the provider', `${PROFILE}env_key = "MY_KEY"\n`],
  ['a setting more within its table', PROFILE.replace('wire_api', 'env_key = "MY_KEY"\nwire_api')],
  ['headers for the provider', `${PROFILE}\n[model_providers.tavra_gateway.http_headers]\nA = "1"\n`],
  ['headers behind a line end of Windows', `${PROFILE}\n[a]\r\n[model_providers.tavra_gateway.http_headers]\r\n`],
  ['the same in quotes', `${PROFILE}\n[a]\n[ "model_providers" . 'tavra_gateway' . auth ]\ncommand = "x"\n`],
  ['a table above the provider’s', PROFILE.replace(table, `[tui]\ntheme = "a"\n\n${table}`)],
  ['another file', 'model = "gpt-5"\n'],
])('refuses a profile with %s', (_what, profile) => {
  expect(() => codexGatewayProfileToml(profile, gateway)).toThrow(refusal('codex_profile_conflict'))
})

it('takes only a connection of Codex to OpenAI', () => {
  // The second list does contain `openai`, but a further provider beside it is refused as well.
  for (const providers of [['openrouter'], ['openai', 'openrouter']] as const) {
    const write = () => codexGatewayProfileToml('', { ...gateway, providers })
    expect(write).toThrow(refusal('codex_requires_openai_responses'))
  }
  const other = { ...gateway, app: 'opencode' as const }
  expect(() => codexGatewayProfileToml('', other)).toThrow(refusal('invalid_connection'))
  // A text that is `null` gets the same code as a connection for another app.
  expect(() => codexGatewayProfileToml(null as unknown as string, gateway)).toThrow(refusal('invalid_connection'))
})
