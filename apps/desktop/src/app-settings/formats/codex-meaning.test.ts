/**
 * Thousands of settings that Codex can read, with all that TOML allows. Whatever is written into them, Codex still reads the
 * same from them, and the gateway as its provider.
 */
import { parse } from 'smol-toml'
import { expect, it } from 'vitest'
import { mergeCodexGatewayToml } from './codex-config-editor.ts'
import { codexGatewayProfileToml } from './codex-profile.ts'
import { aConnection, theNextConnection } from './test/a-connection.ts'

/**
 * A fixed seed gives the same files on each run, so a failure can be repeated.
 */
const SEED = 20_270_101
const FILES = 10_000

/**
 * The profile is written for the first connection and later rewritten for `next`. The expected
 * provider has the address and token of `next`, so one left unrenewed would fail.
 */
const PROFILE = codexGatewayProfileToml('', aConnection({ app: 'codex' }))
const next = theNextConnection({ app: 'codex' })
const PROVIDER = {
  name: 'Tavra local gateway',
  base_url: `${next.baseUrl}/openai`,
  wire_api: 'responses',
  experimental_bearer_token: next.token,
  requires_openai_auth: false,
}

const OURS = ['model_provider', 'model_providers', 'tavra_gateway', "'tavra_gateway'", '"tavra\\u005fgateway"']
const NAMES = [...OURS, 'a', 'b', 'profiles', '"a=b"', '"["', '"#"', '"\\""']
/**
 * These values hold signs that look like headings, comments or the end of a text, to mislead a
 * reader that goes line by line.
 */
const TEXTS = [
  '"a # b"',
  '"\\"["',
  "'\"'",
  '"\\u00e9"',
  '"[a]"',
  '"""\n[docs] = "\n"""',
  "'''\n\n[model_providers.a]\n'''",
]
const LISTS = ['[ 1, "]", ]', '[[1], []]', '[\n  "a", # [b]\n]', '{ a = 1 }']
const VALUES = [...TEXTS, ...LISTS, '1', '-2.5e3', '0xff', 'true', '2026-01-01']
/**
 * The plain line end is listed twice, so it comes up in two of five draws.
 */
const LINE_ENDS = ['\n', '\n', '\r\n', ' # [c] = "\n', '\n\n']

const random = randomNumbers(SEED)
const oneOf = <T>(values: readonly T[]): T => values[Math.floor(random() * values.length)]!
/**
 * Each count from 0 to `most` is equally likely: with `most` 2, a draw of 0.5 gives 1.5, rounded
 * down to 1.
 */
const upTo = (most: number, make: () => string) =>
  Array.from({ length: Math.floor(random() * (most + 1)) }, make).join('')

const aName = () => oneOf(NAMES) + upTo(2, () => oneOf(['.', ' . ']) + oneOf(NAMES))
const aSetting = () => oneOf([`${aName()} = ${oneOf(VALUES)}${oneOf(LINE_ENDS)}`, `# ${aName()}\n`, '\n'])
const aTable = () => oneOf([`[${aName()}]`, `[ ${aName()} ]`, `[[${aName()}]]`]) + oneOf(LINE_ENDS) + upTo(2, aSetting)

it.each([
  ['the profile', PROFILE, codexGatewayProfileToml],
  ['Codex’s own file', '\n\n', mergeCodexGatewayToml],
])('changes nothing but the provider in %s', (_what, start, write) => {
  let written = 0
  for (let n = 0; n < FILES; n++) {
    // The first empty line is replaced because keys without a table can still go there. In the
    // profile it lies ahead of the provider's table.
    const file = start.replace('\n\n', `\n${upTo(2, aSetting)}\n`) + upTo(3, aTable)
    const before = attempt(() => parse(file))
    const changed = before && attempt(() => write(file, next))
    if (!changed) continue
    written++
    // `Object(undefined)` is an empty object, so files without other providers need no case of
    // their own. The file is passed along to be shown on failure.
    expect(parse(changed), file).toEqual({
      ...before,
      model_provider: 'tavra_gateway',
      model_providers: { ...Object(before.model_providers), tavra_gateway: PROVIDER },
    })
  }
  // Most files are refused. Without a good many others, this would prove nothing.
  expect(written).toBeGreaterThan(FILES / 20)
})

/** Returns null for what can't be read, or is refused. */
function attempt<T>(act: () => T): T | null {
  try {
    // A refusal and a crash both end as null here.
    return act()
  } catch {
    return null
  }
}

function randomNumbers(seed: number) {
  let state = seed
  return () => {
    // The product stays below 2^53, so it is exact. The state never becomes 0, which would repeat
    // for ever, and the result lies strictly between 0 and 1. The seed gives 1,352,985,986 first,
    // or about 0.63.
    state = (state * 48_271) % 2_147_483_647
    return state / 2_147_483_647
  }
}
