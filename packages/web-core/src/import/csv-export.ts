/**
 * CSV exports. Password managers name their columns differently, but no column name has two meanings, so one list of
 * aliases serves them all. Which manager wrote the file only matters for the name in messages.
 */
import type { ItemPayload } from '../item-types/index.ts'
import { parseCsv } from './csv.ts'
import {
  assertRowCount,
  type CsvFormat,
  type ImportResult,
  MAX_DATA_ROWS,
  type OnLeftOut,
  reportLeftOut,
} from './result.ts'

// biome-ignore format: a list of words
const KNOWN_CSV_HEADERS = [
  'title', 'name', 'url', 'login_uri', 'username', 'login_username', 'login', 'email', 'password', 'login_password',
  'notes', 'note', 'otpauth', 'totp', 'login_totp', 'folder', 'vault', 'type', 'fields', 'tags', 'favorite', 'archived',
  'reprompt', 'autofillurls', 'createtime', 'modifytime',
]

interface Dialect {
  format: CsvFormat
  provider: string
  matches(has: (column: string) => boolean): boolean
}

/** The first dialect that matches is taken. */
const DIALECTS: readonly Dialect[] = [
  { format: 'bitwarden-csv', provider: 'Bitwarden', matches: (has) => has('login_password') },
  {
    format: 'proton-pass-csv',
    provider: 'Proton',
    matches: (has) => ['autofillurls', 'vault', 'totp', 'email'].some(has),
  },
  { format: '1password-csv', provider: '1Password', matches: (has) => ['tags', 'favorite', 'archived'].some(has) },
  { format: 'apple-csv', provider: 'Apple', matches: (has) => has('title') && has('otpauth') },
  { format: 'chrome-csv', provider: 'Chrome', matches: (has) => has('name') && has('note') },
]
const GENERIC: Dialect = { format: 'generic-csv', provider: 'Generic', matches: () => true }

/** What messages call the types of item that can't be imported. */
const UNSUPPORTED_TYPE_NAMES = new Map([
  ['alias', 'alias'],
  ['creditcard', 'card'],
  ['card', 'card'],
  ['identity', 'identity'],
  ['sshkey', 'SSH key'],
  ['wifi', 'Wi-Fi'],
  ['custom', 'custom item'],
])

interface DataRow {
  row: number
  fields: string[]
}

/** Returns the value of a column in one row, if there is such a column. */
type ReadColumn = (column: string) => string | undefined

export function importCsv(text: string, onLeftOut?: OnLeftOut): ImportResult {
  const { headers, rows } = readRecords(text)
  if (!headers) return { format: GENERIC.format, items: [], skipped: [], warnings: [] }

  const columns = normaliseHeaders(headers)
  assertRowCount(rows)
  const { format, provider } = detectCsvFormat(columns)
  if (rows.length > 0 && rows.every(({ fields }) => fields.length !== columns.size)) {
    throw new Error('CSV has no data rows with the expected number of columns')
  }

  const result: ImportResult = { format, items: [], skipped: [], warnings: [] }
  for (const { row, fields } of rows) {
    if (fields.length !== columns.size) {
      result.skipped.push({ row, reason: 'wrong number of columns' })
      continue
    }
    const read: ReadColumn = (column) => fields[columns.get(column) ?? -1]
    const type = read('type')?.trim().toLowerCase() || 'login'
    if (type !== 'login' && type !== 'note') {
      const name = UNSUPPORTED_TYPE_NAMES.get(type) ?? 'unsupported item type'
      result.skipped.push({ row, reason: `${provider} ${name} not imported` })
      continue
    }
    const item = type === 'note' ? mapSecureNote(read) : mapLogin(read)
    result.items.push(item)
    const customFields = format === 'bitwarden-csv' && read('fields')?.trim()
    if (customFields) result.warnings.push({ row, reason: 'custom fields not imported' })
    if (onLeftOut) {
      const entry = headers.map((name, place): [string, unknown] => [name.trim(), fields[place]])
      reportLeftOut(entry, [...Object.values(item), read('type'), customFields], onLeftOut)
    }
  }
  return result
}

/**
 * Returns the header and the rows that aren't blank, each with its number among all records. Rows past the limit are
 * read, to find out whether the file is well-formed, but not kept: millions of them would fill the memory.
 */
function readRecords(text: string): { headers?: string[]; rows: DataRow[] } {
  const rows: DataRow[] = []
  let headers: string[] | undefined
  let row = 0
  for (const fields of parseCsv(text)) {
    row++
    if (!headers) headers = fields
    else if (rows.length <= MAX_DATA_ROWS && fields.some((field) => field !== '')) rows.push({ row, fields })
  }
  return { headers, rows }
}

/** The place of each column by its name. */
function normaliseHeaders(headers: string[]): Map<string, number> {
  const names = headers.map((header) => header.trim().toLowerCase())
  if (names.includes('')) throw new Error('unsupported CSV headers')
  const columns = new Map(names.map((name, place) => [name, place]))
  if (columns.size < names.length) throw new Error('malformed CSV: duplicate headers')
  return columns
}

function detectCsvFormat(columns: Map<string, number>): Dialect {
  const has = (column: string) => columns.has(column)
  if (!KNOWN_CSV_HEADERS.some(has)) {
    throw new Error('this file has no column names; export again with headers')
  }
  if (!['password', 'login_password'].some(has) || !['title', 'name', 'url', 'login_uri'].some(has)) {
    throw new Error('unsupported CSV headers')
  }
  return DIALECTS.find((dialect) => dialect.matches(has)) ?? GENERIC
}

function mapLogin(read: ReadColumn): ItemPayload {
  const totpSecret = firstPresent(read, 'otpauth', 'totp', 'login_totp')
  return {
    type: 'login',
    title: firstFilled(read, 'title', 'name', 'url', 'login_uri') || 'Imported login',
    username: firstFilled(read, 'username', 'login_username', 'login') || firstPresent(read, 'email').trim(),
    password: firstPresent(read, 'password', 'login_password'),
    url: firstPresent(read, 'url', 'login_uri').trim(),
    notes: firstPresent(read, 'notes', 'note'),
    ...(totpSecret && { totpSecret }),
    ...collectionOf(read),
  }
}

function mapSecureNote(read: ReadColumn): ItemPayload {
  return {
    type: 'secure_note',
    title: firstFilled(read, 'title', 'name') || 'Imported note',
    notes: firstPresent(read, 'notes', 'note'),
    ...collectionOf(read),
  }
}

function collectionOf(read: ReadColumn): { collection?: string } {
  const collection = firstPresent(read, 'folder', 'vault').trim()
  return collection ? { collection } : {}
}

/** The value of the first column that the file has, exactly as written. */
function firstPresent(read: ReadColumn, ...columns: string[]): string {
  return columns.map(read).find((value) => value !== undefined) ?? ''
}

/** The first value that is more than white space. */
function firstFilled(read: ReadColumn, ...columns: string[]): string {
  return columns.map((column) => read(column)?.trim()).find(Boolean) ?? ''
}
