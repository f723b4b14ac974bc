/**
 * Points the person's own `config.toml` of Codex at the gateway: by the choice of the provider, and by a marked block at the
 * end. Every other byte stays. Only plain lines of TOML are read; what goes beyond them is refused, not guessed.
 *
 * Shield connects Codex by a profile of its own instead (`codex-profile.ts`), and asks people to remove such a block.
 */
import { readTomlLines, type TomlLine } from '@orvane-tavra/local-agents/ai-apps'
import { ConfigError } from '../config-error.ts'
import { CODEX_PROVIDER, codexProviderTable, isCodexProviderTable } from './codex-provider.ts'
import { connection, type GatewayConnection } from './connection.ts'

export const TOML_START = '# BEGIN TAVRA LOCAL GATEWAY'
export const TOML_END = '# END TAVRA LOCAL GATEWAY'

const MARKER = new RegExp(`${TOML_START}|${TOML_END}`)
const BLOCK = new RegExp(`^${TOML_START}\n([^]*)${TOML_END}\n?$`)
const SELECTION = `model_provider = "${CODEX_PROVIDER}"`
const BYTE_ORDER_MARK = '\uFEFF'
/** Line ends that TOML doesn't have, and texts over several lines. */
const BEYOND_LINES = /\r(?!\n)|\0|"""|'''/

const TEXT = String.raw`"(?:[^"\\\p{Cc}]|\\(?:["\\/bfnrt]|u[\da-fA-F]{4}))*"|'(?:[^'\p{Cc}]|\t)*'`
const DIGITS = String.raw`\d(?:_?\d)*`
const NUMBER = String.raw`[+-]?(?:0|[1-9](?:_?\d)*)(?:\.${DIGITS})?(?:[eE][+-]?${DIGITS})?`
const SINGLE = String.raw`(?:${TEXT}|true|false|${NUMBER})[ \t]*`
const LIST = String.raw`\[[ \t]*(?:${SINGLE}(?:,[ \t]*${SINGLE})*(?:,[ \t]*)?)?\][ \t]*`
/** A name with a value on one line, its comment and its end. */
const VALUE = new RegExp(String.raw`^(?:[^"'=]|"[^"]*"|'[^']*')*=[ \t]*(?:${SINGLE}|${LIST})(#.*)?(\r?\n)?$`, 'u')

/** A name in the settings, and the names below it. */
interface Place {
  kind?: 'key' | 'table'
  below: Map<string, Place>
}

export function mergeCodexGatewayToml(existing: string, input: GatewayConnection): string {
  const gateway = connection(input)
  if (gateway.app !== 'codex') throw new ConfigError('invalid_connection')
  const table = codexProviderTable(gateway)
  if (typeof existing !== 'string' || BEYOND_LINES.test(existing)) throw beyondLines()
  // Codex reads the mark at the very start alone.
  if (existing.startsWith(BYTE_ORDER_MARK)) return BYTE_ORDER_MARK + mergeCodexGatewayToml(existing.slice(1), input)

  const settings = withSelection(withoutBlock(existing))
  return `${settings}${settings.endsWith('\n') ? '' : '\n'}${TOML_START}\n${table}${TOML_END}\n`
}

function withoutBlock(toml: string): string {
  const start = toml.search(MARKER)
  if (start === -1) return toml
  const [, table = ''] = BLOCK.exec(toml.slice(start).replaceAll('\r\n', '\n')) ?? []
  const beginsLine = start === 0 || toml[start - 1] === '\n'
  if (!beginsLine || !isCodexProviderTable(table)) throw new ConfigError('codex_managed_block_conflict')
  return toml.slice(0, start)
}

/** Lets the settings choose the gateway, and refuses what would contradict that or make them unreadable. */
function withSelection(toml: string): string {
  const root: Place = { below: new Map() }
  let table = root
  let heading: string[] = []
  let isSelected = false

  const lines = readTomlLines(toml).map((line) => {
    const { text, kind, names } = line
    if (kind === 'blank' || kind === 'comment') return text
    const value = kind === 'value' && VALUE.exec(text)
    if ((!value && kind !== 'table') || !hasPlainName(line)) throw beyondLines()
    if (!value) {
      table = define(root, names, 'table')
      // What the checks below ask for stands in the first two.
      heading = names.slice(0, 2)
      assertLeavesChoice(heading, 'table')
      return text
    }
    const path = [...heading, ...names]
    define(table, names, 'key')
    assertLeavesChoice(path, 'key')
    if (path.join() !== 'model_provider') return text
    isSelected = true
    const [, comment, lineEnd = ''] = value
    return `${SELECTION}${comment ? ` ${comment}` : ''}${lineEnd}`
  })
  return `${isSelected ? '' : `${SELECTION}\n`}${lines.join('')}`
}

function hasPlainName({ names, written }: TomlLine): boolean {
  return !names.includes('') && !written.includes('\\')
}

/** Gives a name its meaning. Codex can't read settings in which one has two. */
function define(from: Place, names: string[], kind: 'key' | 'table'): Place {
  let place = from
  for (const name of names) {
    if (place.kind === 'key' || (place.kind === 'table' && kind === 'table')) throw conflict()
    const next = place.below.get(name) ?? { below: new Map() }
    place.below.set(name, next)
    place = next
  }
  if (place.kind || place.below.size > 0) throw conflict()
  place.kind = kind
  return place
}

/** Refuses names that would choose a provider elsewhere, or define ours. */
function assertLeavesChoice(path: string[], kind: 'key' | 'table'): void {
  const [first, second] = path
  const isAlone = path.length === 1 && kind === 'key'
  if (first === 'model_provider' && !isAlone) throw conflict()
  if (first === 'model_providers' && (isAlone || second === CODEX_PROVIDER)) {
    throw new ConfigError('codex_provider_namespace_conflict')
  }
  if (first === 'profiles' && kind === 'key' && path.at(-1) === 'model_provider') {
    throw new ConfigError('codex_profile_override_requires_review')
  }
}

const beyondLines = () => new ConfigError('codex_toml_requires_codec')
const conflict = () => new ConfigError('codex_toml_conflict')
