/** JSON exports that hold a plain list of objects much like our own items. */
import { isObject } from '../is-object.ts'
import { type ItemPayload, isItemType, textOf } from '../item-types/index.ts'
import { type OnLeftOut, reportLeftOut } from './left-out.ts'
import { assertRowCount, type ImportResult } from './result.ts'

// biome-ignore format: a list of words
const TEXT_FIELDS = [
  'title', 'username', 'password', 'url', 'notes', 'service', 'endpoint', 'secret', 'rotateUrl', 'totpSecret',
  'collection', 'cardholder', 'number', 'expiry', 'cvv', 'pin', 'fullName', 'email', 'phone', 'address', 'birthDate',
  'documentType', 'documentNumber', 'documentExpiry',
]

/** Taken as they are, since in a secret even a space counts. */
const EXACT_FIELDS = ['password', 'secret', 'notes', 'cvv', 'pin', 'number', 'totpSecret', 'documentNumber']

/** Deeper nesting holds up the parser for seconds, and no export has it. */
const MAX_DEPTH = 1000

type JsonObject = Record<string, unknown>

export function parseJsonExport(text: string, onLeftOut?: OnLeftOut): ImportResult {
  const content = parseJson(text)
  const entries = entriesOf(content)
  assertRowCount(entries)
  if (entries.some(isBitwardenItem)) {
    throw new Error('Bitwarden JSON exports are not supported; export unencrypted CSV instead')
  }
  if (!entries.every(isItemLike)) throw new Error('unsupported JSON export shape')
  const items = entries.map((entry) => {
    const item = mapEntry(entry)
    const kept = new Map(Object.entries(item))
    const isKept = (name: string, text: string) => text === textOf(kept.get(name === 'name' ? 'title' : name)).trim()
    if (onLeftOut) reportLeftOut(Object.entries(entry), isKept, onLeftOut)
    return item
  })
  if (onLeftOut) reportLeftOut(besideEntries(content), () => false, onLeftOut)
  return { format: 'json', items, skipped: [], warnings: [] }
}

function parseJson(text: string): unknown {
  try {
    if (!isDeeplyNested(text)) return JSON.parse(text)
  } catch {
    // The parser's own message quotes the text, so that error is dropped.
  }
  throw new Error('invalid JSON export')
}

function isDeeplyNested(json: string): boolean {
  let depth = 0
  let isText = false
  for (let at = 0; at < json.length; at++) {
    const sign = json[at]
    if (sign === '"') isText = !isText
    else if (sign === '\\') at++
    else if (isText) continue
    else if (sign === '[' || sign === '{') depth++
    else if (sign === ']' || sign === '}') depth--
    if (depth > MAX_DEPTH) return true
  }
  return false
}

function entriesOf(content: unknown): unknown[] {
  if (Array.isArray(content)) return content
  if (isObject(content)) {
    if (content.encrypted === true) {
      throw new Error('encrypted Bitwarden JSON exports are not supported; export unencrypted CSV instead')
    }
    if (Array.isArray(content.items)) return content.items
  }
  throw new Error('unsupported JSON export shape')
}

/** What the file holds beside its items, such as attachments. Its numbers and switches are about the file itself. */
function besideEntries(content: unknown): [string, unknown][] {
  if (!isObject(content)) return []
  const { items: _entries, ...others } = content
  return Object.entries(others).filter(
    ([name, value]) => name !== 'version' && !['number', 'boolean'].includes(typeof value),
  )
}

function isBitwardenItem(entry: unknown): boolean {
  return isObject(entry) && (typeof entry.type === 'number' || Boolean(entry.login))
}

function isItemLike(entry: unknown): entry is JsonObject {
  return isObject(entry) && ['name', 'type', ...TEXT_FIELDS].some((field) => typeof entry[field] === 'string')
}

function mapEntry(entry: JsonObject): ItemPayload {
  const payload: ItemPayload = { type: isItemType(entry.type) ? entry.type : 'login' }
  for (const field of TEXT_FIELDS) {
    const text = EXACT_FIELDS.includes(field) ? textAt(entry, field) : textAt(entry, field).trim()
    if (text) payload[field] = text
  }
  payload.title = (textAt(entry, 'title') || textAt(entry, 'name')).trim() || 'Imported item'
  return payload
}

function textAt(entry: JsonObject, field: string): string {
  const value = entry[field]
  return typeof value === 'string' ? value : ''
}
