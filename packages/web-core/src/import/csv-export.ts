/**
 * CSV exports. Password managers name their columns differently, but no column name has two meanings, so one list of
 * aliases serves them all. Which manager wrote the file only matters for the name in messages.
 */
import { type ItemPayload, textOf } from '../item-types/index.ts'
import { parseCsv } from './csv.ts'
import { type OnLeftOut, reportLeftOut } from './left-out.ts'
import { assertRowCount, type CsvFormat, type ImportResult, MAX_DATA_ROWS } from './result.ts'

/** The columns in which each field can stand, in the order in which they are taken. */
const ALIASES = {
  title: ['title', 'name', 'account'],
  username: ['username', 'login_username', 'login', 'login name'],
  password: ['password', 'login_password', 'pwd'],
  url: ['url', 'login_uri', 'website', 'web site', 'website address'],
  notes: ['notes', 'note', 'extra', 'comments'],
  totpSecret: ['otpauth', 'totp', 'login_totp', 'otpurl'],
  collection: ['folder', 'vault', 'collections', 'grouping', 'group', 'category'],
}

type Field = keyof typeof ALIASES

/** The field of each column, also of those that often only repeat another one. */
const FIELD_OF = new Map<string, Field>([
  ...Object.entries(ALIASES).flatMap(([field, columns]) => columns.map((column) => [column, field as Field] as const)),
  ['email', 'username'],
  ['matchurl', 'url'],
  ['formactionorigin', 'url'],
  // Firefox writes the address here for a website that names no realm.
  ['httprealm', 'url'],
])

/** The columns of the managers below. A file with any other column comes from somewhere else. */
// biome-ignore format: a list of words
const KNOWN_CSV_HEADERS = [
  'title', 'name', 'url', 'login_uri', 'username', 'login_username', 'login', 'email', 'password', 'login_password',
  'notes', 'note', 'otpauth', 'totp', 'login_totp', 'folder', 'vault', 'type', 'fields', 'tags', 'favorite', 'archived',
  'reprompt', 'autofillurls', 'createtime', 'modifytime',
]

interface Dialect {
  format: CsvFormat
  provider: string
  /** `isKnown` says whether the file has only known columns. Some managers can't be told by a single column. */
  matches(has: (column: string) => boolean, isKnown: boolean): boolean
}

/** The first dialect that matches is taken. */
const DIALECTS: readonly Dialect[] = [
  { format: 'bitwarden-csv', provider: 'Bitwarden', matches: (has) => has('login_password') },
  { format: 'lastpass-csv', provider: 'LastPass', matches: (has) => has('extra') && has('grouping') },
  {
    format: 'proton-pass-csv',
    provider: 'Proton',
    matches: (has, isKnown) =>
      ['autofillurls', 'createtime', 'modifytime'].some(has) || (isKnown && ['vault', 'totp', 'email'].some(has)),
  },
  {
    format: '1password-csv',
    provider: '1Password',
    matches: (has, isKnown) => isKnown && ['tags', 'favorite', 'archived'].some(has),
  },
  { format: 'apple-csv', provider: 'Apple', matches: (has, isKnown) => isKnown && has('title') && has('otpauth') },
  { format: 'chrome-csv', provider: 'Chrome', matches: (has, isKnown) => isKnown && has('name') && has('note') },
]
const GENERIC: Dialect = { format: 'generic-csv', provider: 'Generic', matches: () => true }

const LOGIN_TYPES = ['login', 'password']

/** What LastPass writes as the address of a secure note. */
const LASTPASS_NOTE = 'http://sn'

/** What messages call the types of item that can't be imported. */
const UNSUPPORTED_TYPE_NAMES = new Map([
  ['alias', 'alias'],
  ['creditcard', 'card'],
  ['credit_card', 'card'],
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
    const isLastPassNote = format === 'lastpass-csv' && read('url') === LASTPASS_NOTE
    const type = read('type')?.trim().toLowerCase() || (isLastPassNote ? 'note' : 'login')
    if (!LOGIN_TYPES.includes(type) && type !== 'note') {
      const name = UNSUPPORTED_TYPE_NAMES.get(type) ?? 'unsupported item type'
      result.skipped.push({ row, reason: `${provider} ${name} not imported` })
      continue
    }
    const item = type === 'note' ? mapSecureNote(read) : mapLogin(read)
    result.items.push(item)
    const hasWarning = format === 'bitwarden-csv' && Boolean(read('fields')?.trim())
    if (hasWarning) result.warnings.push({ row, reason: 'custom fields not imported' })
    if (!onLeftOut) continue

    const isSaid = (column: string) =>
      column === 'type' || (column === 'fields' && hasWarning) || (column === 'url' && isLastPassNote)
    const isKept = (name: string, text: string) => isSaid(name.toLowerCase()) || holds(item, name.toLowerCase(), text)
    const entry = headers.map((name, place): [string, unknown] => [name.trim(), fields[place]])
    reportLeftOut(entry, isKept, onLeftOut)
  }
  return result
}

/** Whether an item has the text of a column in that column's field. */
function holds(item: ItemPayload, column: string, text: string): boolean {
  const field = FIELD_OF.get(column)
  return field !== undefined && text === textOf(item[field]).trim()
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
  const { title, url, password } = ALIASES
  if (![...KNOWN_CSV_HEADERS, ...Object.values(ALIASES).flat()].some(has)) {
    throw new Error('this file has no column names; export again with headers')
  }
  if (!password.some(has) || ![...title, ...url].some(has)) throw new Error('unsupported CSV headers')
  const isKnown = [...columns.keys()].every((column) => KNOWN_CSV_HEADERS.includes(column))
  return DIALECTS.find((dialect) => dialect.matches(has, isKnown)) ?? GENERIC
}

function mapLogin(read: ReadColumn): ItemPayload {
  const { title, username, password, url, totpSecret } = ALIASES
  const secret = firstPresent(read, totpSecret)
  return {
    type: 'login',
    title: firstFilled(read, [...title, ...url]) || 'Imported login',
    username: firstFilled(read, username) || firstPresent(read, ['email']).trim(),
    password: firstPresent(read, password),
    url: firstPresent(read, url).trim(),
    notes: firstPresent(read, ALIASES.notes),
    ...(secret && { totpSecret: secret }),
    ...collectionOf(read),
  }
}

function mapSecureNote(read: ReadColumn): ItemPayload {
  return {
    type: 'secure_note',
    title: firstFilled(read, ALIASES.title) || 'Imported note',
    notes: firstPresent(read, ALIASES.notes),
    ...collectionOf(read),
  }
}

function collectionOf(read: ReadColumn): { collection?: string } {
  const collection = firstPresent(read, ALIASES.collection).trim()
  return collection ? { collection } : {}
}

/** The value of the first column that the file has, exactly as written. */
function firstPresent(read: ReadColumn, columns: readonly string[]): string {
  return columns.map(read).find((value) => value !== undefined) ?? ''
}

/** The first value that is more than white space. */
function firstFilled(read: ReadColumn, columns: readonly string[]): string {
  return columns.map((column) => read(column)?.trim()).find(Boolean) ?? ''
}
