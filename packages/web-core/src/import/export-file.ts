/**
 * Reads the unencrypted export of another password manager into payloads for new items.
 *
 * An export that can't be read with certainty is refused whole: a guess could end up as a wrong password. No message
 * repeats what the file holds. The caller encrypts and saves the items.
 */
import { utf8 } from '../encoding.ts'
import type { ItemPayload } from '../item-types/index.ts'
import { importCsv } from './csv-export.ts'
import { parseJsonExport } from './json-export.ts'
import type { OnLeftOut } from './left-out.ts'
import type { ImportResult } from './result.ts'

export const MAX_IMPORT_BYTES = 10 * 1024 * 1024

interface ImportOptions {
  fileName?: string
  onLeftOut?: OnLeftOut
}

export function importExport(text: string, { fileName = '', onLeftOut }: ImportOptions = {}): ImportResult {
  const content = readableText(text, fileName)
  const isJson = /^\s*[[{]/.test(content) || hasEnding(fileName, '.json')
  return isJson ? parseJsonExport(content, onLeftOut) : importCsv(content, onLeftOut)
}

/** The items of a CSV export, all of them or none. */
export function importGenericCsv(text: string): ItemPayload[] {
  return allItems(importCsv(readableText(text)))
}

/** The items of a JSON export, all of them or none. */
export function importJsonExport(text: string): ItemPayload[] {
  return allItems(parseJsonExport(readableText(text)))
}

function allItems({ items, skipped, warnings }: ImportResult): ItemPayload[] {
  if (skipped.length + warnings.length === 0) return items
  throw new Error("This export has items Tavra can't import yet; nothing was imported.")
}

/** Checks what must hold for every export, and returns the text without its byte-order mark. */
function readableText(text: unknown, fileName = ''): string {
  if (typeof text !== 'string') throw new Error('import must be text')
  if (text.length > MAX_IMPORT_BYTES || utf8(text).length > MAX_IMPORT_BYTES) {
    throw new Error('import exceeds the 10 MB limit')
  }
  rejectUnsupportedContainer(text.trimStart(), fileName)
  return text.replace(/^\ufeff/, '')
}

function rejectUnsupportedContainer(content: string, fileName: string): void {
  if (hasEnding(fileName, '.1pux')) {
    throw new Error('1Password .1pux exports are not supported; export a CSV instead')
  }
  if (content.startsWith('PK')) throw new Error('ZIP archives are not supported; extract or export a CSV file')
  if (content.startsWith('-----BEGIN PGP')) {
    throw new Error('PGP-armoured exports are not supported; decrypt and export a CSV file')
  }
}

function hasEnding(fileName: string, ending: string): boolean {
  return fileName.toLowerCase().endsWith(ending)
}
