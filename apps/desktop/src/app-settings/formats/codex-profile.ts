/**
 * The profile with which Codex calls the gateway. People start it by name, and their own `config.toml` stays untouched.
 *
 * Codex saves in it what they choose while it runs: the model below the choice of the provider, and tables such as those of
 * trusted folders at the end. A new connection keeps all that byte for byte, and changes only the address and the token.
 */
import { readTomlLines, type TomlLine } from '@orvane-tavra/local-agents/ai-apps'
import { ConfigError } from '../config-error.ts'
import { CODEX_PROVIDER, codexProviderTable, isCodexProviderTable } from './codex-provider.ts'
import { connection, type GatewayConnection } from './connection.ts'

/** Its name, as in "codex -p tavra". */
export const CODEX_PROFILE = 'tavra'

// Profiles are known again by these lines, so they can't change.
const START = `# Written by Orvane Tavra Shield. Start Codex with: codex -p ${CODEX_PROFILE}
# Tavra replaces this whole file when you reconnect. Your own settings stay in config.toml.
model_provider = "${CODEX_PROVIDER}"
`
/** What Codex has added below the start, the provider's table, and what Codex has added at the end. */
const PARTS = new RegExp(String.raw`^((?:[^]*?\n)??)\n(\[model_providers\.${CODEX_PROVIDER}\]\n(?:.+\n){5})([^]*)$`)

/** What stands behind the names of settings. It can be long, and only the names count here. */
const VALUES = /(?<=^|\n)([^[=\n]*=)[^\n]+/g
/** A heading, or a line of a value that looks like one. */
const HEADINGS = /(?<=^|\n)[ \t]*\[[^\n]*\n?/g
const FIRST_COMMENTS = /^(?:[ \t]*(?:#[^\n]*)?\r?\n)*/

/** Returns the new text of the profile. One that was changed in any other way than Codex does it is refused. */
export function codexGatewayProfileToml(existing: string, input: GatewayConnection): string {
  const gateway = connection(input)
  if (gateway.app !== 'codex' || typeof existing !== 'string') throw new ConfigError('invalid_connection')
  const table = codexProviderTable(gateway)
  if (existing === '') return `${START}\n${table}`

  const [, settings = '', earlierTable = '', tables = ''] = PARTS.exec(existing.slice(START.length)) ?? []
  const isOurs = existing.startsWith(START) && isCodexProviderTable(earlierTable)
  if (!isOurs || (settings && !areSettings(settings)) || (tables && !areTables(tables))) {
    throw new ConfigError('codex_profile_conflict')
  }
  return `${START}${settings}\n${table}${tables}`
}

/** Whether lines above the provider's table are settings, and none about the provider. */
function areSettings(toml: string): boolean {
  const lines = readTomlLines(toml.replace(VALUES, '$1 0')).filter(({ kind }) => kind !== 'blank' && kind !== 'comment')
  return lines.length > 0 && !lines.some((line) => isHeading(line) || isAboutProvider(line))
}

/** Whether lines behind the provider's table belong to other tables. There can be thousands, so only headings are read. */
function areTables(toml: string): boolean {
  const headings = toml.match(HEADINGS)
  if (!headings || !toml.replace(FIRST_COMMENTS, '').startsWith(headings[0])) return false
  return !headings.flatMap(readTomlLines).some(isAboutProvider)
}

function isAboutProvider({ names: [first, second = CODEX_PROVIDER] }: TomlLine): boolean {
  return first === 'model_provider' || (first === 'model_providers' && second === CODEX_PROVIDER)
}

function isHeading({ kind }: TomlLine): boolean {
  return kind === 'table' || kind === 'listed table'
}
