/**
 * Reads a TOML file (https://toml.io/en/v1.0.0) line by line. This only works where no text, list or inline table goes over
 * several lines: such lines are unclear, or look like others.
 */

export interface TomlLine {
  /** With its line end. */
  text: string
  /** The heading of a "listed table" stands in double brackets, and may come again. */
  kind: 'blank' | 'comment' | 'table' | 'listed table' | 'value' | 'unclear'
  /** The dotted key of a heading or a value, part by part. Other lines have none. */
  names: string[]
  /** The same key as it stands in the file, but without white space between its parts. */
  written: string
}

const TEXT = String.raw`"[^"\\]*(?:\\.[^"\\]*)*"|'[^']*'`
const KEY = String.raw`(?:[\w-]+|${TEXT})`
const DOTTED_KEY = String.raw`[ \t]*${KEY}(?:[ \t]*\.[ \t]*${KEY})*[ \t]*`
const REST = String.raw`[ \t]*(?:#.*)?$`

// biome-ignore format: a table reads by its columns
const FORMS: [TomlLine['kind'], RegExp][] = [
  ['blank',        /^[ \t]*$/],
  ['comment',      /^[ \t]*#.*$/],
  ['table',        new RegExp(String.raw`^[ \t]*\[(${DOTTED_KEY})\]${REST}`)],
  ['listed table', new RegExp(String.raw`^[ \t]*\[\[(${DOTTED_KEY})\]\]${REST}`)],
  ['value',        new RegExp(`^(${DOTTED_KEY})=(.+)$`)],
]
const KEYS = new RegExp(KEY, 'g')
/** What decides whether a value ends on its line. A quote alone begins a text that has no end there. */
const MARKS = new RegExp(String.raw`${TEXT}|["'#[\]{}]`, 'g')

export function readTomlLines(toml: string): TomlLine[] {
  return toml.split(/(?<=\n)/).map(readLine)
}

function readLine(text: string): TomlLine {
  const line = text.replace(/\r?\n$/, '')
  const [kind, form] = FORMS.find(([, wanted]) => wanted.test(line)) ?? []
  const [, dottedKey = '', value = ''] = form?.exec(line) ?? []
  const parts = dottedKey.match(KEYS) ?? []
  const names = parts.map(nameOf)
  if (!kind || names.includes(null) || !isWhole(value)) return { text, kind: 'unclear', names: [], written: '' }
  return { text, kind, names: names as string[], written: parts.join('.') }
}

/** Returns null for a key with one of the few escapes that JSON doesn't have. */
function nameOf(key: string): string | null {
  if (key.startsWith("'")) return key.slice(1, -1)
  if (!key.startsWith('"')) return key
  try {
    return JSON.parse(key)
  } catch {
    return null
  }
}

/** Whether a value ends on its line: every text and bracket in it is closed. */
function isWhole(value: string): boolean {
  let open = 0
  for (const [mark] of value.matchAll(MARKS)) {
    if (mark === '#') break
    if (mark === '"' || mark === "'") return false
    if (mark === '[' || mark === '{') open++
    if (mark === ']' || mark === '}') open--
    if (open < 0) return false
  }
  return open === 0
}
