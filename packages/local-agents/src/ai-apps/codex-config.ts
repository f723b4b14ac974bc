/**
 * Codex's settings: a TOML file, in which each MCP server has a table of its own.
 *
 * When a table is defined twice, Codex can read none of its settings any more. So a file is changed only if every line of it
 * is clear, and if our server stands there in the form in which it is written here, or not at all. For any other file the
 * person gets the table to paste in.
 */
import { isUtf8 } from 'node:buffer'
import { join } from 'node:path'
import { atomicWritePrivate, readPrivateFile, refuseSymlink } from '../private-files/private-files.ts'
import { keepPreviousSettings } from './keep-previous-settings.ts'
import { readTomlLines, type TomlLine } from './toml-lines.ts'

export type CodexServer = CodexCommand | CodexAddress

/** Codex starts a program and talks to it. */
interface CodexCommand {
  id: string
  command: string
  args?: readonly string[]
}

interface CodexAddress {
  id: string
  command?: null
  url: string
  /** The command that prints the agent's token, for a shell. */
  headersHelper: string
}

export class UnsafeCodexConfigError extends Error {
  readonly code = 'UNSAFE_CODEX_CONFIG'
  /** The table for the person to paste in. */
  readonly block: string

  constructor(reason: string, block: string) {
    super(`Codex config ${reason}; refusing to edit it automatically.`)
    this.block = block
  }
}

const BYTE_ORDER_MARK = '\uFEFF'
/** The tables of the person's own that may stand below a server's. Codex reads no settings at all when one doesn't fit. */
const TABLES_BELOW = {
  command: ['env', 'env_vars', 'tools'],
  url: ['http_headers', 'env_http_headers', 'oauth', 'tools'],
}
/** A list whose end isn't on its line, or stands behind a "#". */
const OPEN_LIST = /^[^#=]+=\s*\[[^\]#]*(?:#|$)/

export function codexConfigBlock(server: CodexServer): string {
  const heading = `[mcp_servers.${tomlString(server.id)}]\n`
  if (server.command == null) {
    const { url, headersHelper } = server
    return `${heading}url = ${tomlString(url)}\nhttp_headers_helper = ${tomlString(headersHelper)}\n`
  }
  const { command, args = [] } = server
  const isComplete = isText(command) && command !== '' && Array.isArray(args) && args.every(isText)
  if (!isComplete) throw new Error('Codex command server needs a command and string args')
  return `${heading}command = ${tomlString(command)}\nargs = [${args.map(tomlString).join(', ')}]\n`
}

/**
 * Returns the settings with this server in them. An earlier table of the server goes up to the next heading, since one
 * setting that only fits the other form would keep Codex from starting. Everything else stays as it is.
 */
export function mergeCodexConfig(existing: string, server: CodexServer): string {
  if (existing.startsWith(BYTE_ORDER_MARK)) return BYTE_ORDER_MARK + mergeCodexConfig(existing.slice(1), server)
  const block = codexConfigBlock(server)
  const lines = readTomlLines(existing)
  const reason = reasonToRefuse(existing, lines, server)
  if (reason) throw new UnsafeCodexConfigError(reason, block)

  const start = lines.findIndex((line) => isOwnHeading(line, server.id))
  if (start === -1) {
    if (existing === '') return block
    return `${existing}${existing.endsWith('\n') ? '' : '\n'}\n${block}`
  }
  const next = lines.findIndex((line, index) => index > start && isHeading(line))
  const textOf = (part: TomlLine[]) => part.map(({ text }) => text).join('')
  return textOf(lines.slice(0, start)) + block + (next === -1 ? '' : textOf(lines.slice(next)))
}

export function codexConfigPath(home: string): string {
  return join(home, '.codex', 'config.toml')
}

export async function writeCodexConfig(server: CodexServer, path: string): Promise<{ path: string; changed: boolean }> {
  const previous = (await refuseSymlink(path)) ? await readPrivateFile(path) : null
  if (previous && !isUtf8(previous)) throw new UnsafeCodexConfigError('is not UTF-8 text', codexConfigBlock(server))
  const existing = previous?.toString() ?? ''
  const merged = mergeCodexConfig(existing, server)
  if (merged === existing) return { path, changed: false }
  const hasServer = readTomlLines(existing.replace(BYTE_ORDER_MARK, '')).some((line) => isOwnHeading(line, server.id))
  if (previous) await keepPreviousSettings(path, previous, { hasServer })
  await atomicWritePrivate(path, merged)
  return { path, changed: true }
}

function reasonToRefuse(existing: string, lines: TomlLine[], server: CodexServer): string | null {
  if (/"""|'''/.test(existing)) return 'contains a multi-line string'
  if (lines.some(({ text }) => OPEN_LIST.test(text))) return 'contains a multi-line array'
  const tables = lines.filter(({ kind }) => kind === 'table').map(({ names }) => JSON.stringify(names))
  if (new Set(tables).size < tables.length) return 'contains duplicate headings'
  if (lines.some(({ kind }) => kind === 'unclear')) return 'contains an unclear line'
  if (definesServerOtherwise(lines, server)) return 'defines MCP servers in another form'
  return null
}

/**
 * Whether our table would define again what inline tables, dotted keys, lists or another spelling define already, or would
 * stand above a table that only fits the other form.
 */
function definesServerOtherwise(lines: TomlLine[], { id, command }: CodexServer): boolean {
  const tablesBelow = TABLES_BELOW[command == null ? 'url' : 'command']
  let heading: string[] = []
  return lines.some((line) => {
    const { kind, names } = line
    if (kind === 'value') {
      // Below "[mcp_servers]", other servers may stand in any form.
      const [first, second] = [...heading, ...names]
      return first === 'mcp_servers' && (heading.length === 0 || (heading.length === 1 && second === id))
    }
    if (!isHeading(line)) return false
    heading = names
    if (names[0] !== 'mcp_servers') return false
    if (names.length === 1) return kind === 'listed table'
    if (names[1] !== id) return false
    return names.length === 2 ? !isOwnHeading(line, id) : !tablesBelow.includes(names[2]!)
  })
}

function isOwnHeading({ kind, names, written }: TomlLine, id: string): boolean {
  const forms = [`mcp_servers.${tomlString(id)}`, `mcp_servers.${id}`]
  return kind === 'table' && names.length === 2 && forms.includes(written)
}

function isHeading({ kind }: TomlLine): boolean {
  return kind === 'table' || kind === 'listed table'
}

/** TOML reads the texts of JSON. */
function tomlString(text: string): string {
  return JSON.stringify(text)
}

function isText(value: unknown): value is string {
  return typeof value === 'string'
}
