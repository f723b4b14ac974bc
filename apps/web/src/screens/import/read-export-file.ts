import {
  drawnName,
  generateTotp,
  type ImportResult,
  importExport,
  MAX_IMPORT_BYTES,
  normaliseCollection,
  parseTotpInput,
  textOf,
  titleOf,
} from '@orvane-tavra/web-core'

export interface ReadExport extends Pick<ImportResult, 'format' | 'items'> {
  /** What can't be imported, a line for each reason. */
  leftOut: string[]
  /**
   * Whether anything is missing but the ids of entries and the times at which they were made, changed or used. Then the
   * person has to agree before the rest is saved.
   */
  isPartial: boolean
}

/** How many rows or fields a line names: enough for most exports, and still readable. */
const MAX_NAMED = 50

/**
 * Reads the items of another password manager's export, and lists what can't be imported: people delete the export
 * afterwards, so they have to know what was left out.
 */
export async function readExportFile(file: File): Promise<ReadExport> {
  // A film that was chosen by mistake is never loaded into memory.
  if (file.size > MAX_IMPORT_BYTES) throw new Error('the file is too large')
  const text = decode(await file.arrayBuffer())
  const fields = new Set<string>()
  let isPartial = false
  const result = importExport(text, {
    fileName: file.name,
    onLeftOut(name, isBookkeeping) {
      fields.add(name)
      isPartial ||= !isBookkeeping
    },
  })
  const notes = [...result.skipped, ...result.warnings]
  const leftOut = Array.from(
    Map.groupBy(notes, ({ reason }) => reason),
    ([reason, rows]) => `${reason}: ${rows.length === 1 ? 'row' : 'rows'} ${listOf(rows.map(({ row }) => row))}`,
  )
  const withoutCode = result.items.filter(({ totpSecret }) => totpSecret && !makesCodes(textOf(totpSecret)))
  for (const item of withoutCode) delete item.totpSecret
  if (withoutCode.length > 0) leftOut.push(`one-time codes not imported: ${listOf(withoutCode.map(titleOf))}`)
  const longNames = new Set(result.items.map(({ collection }) => textOf(collection)).filter(isCutByVault))
  if (longNames.size > 0) leftOut.push(`folder names cut after 40 characters: ${listOf([...longNames])}`)
  if (fields.size > 0) leftOut.push(`other fields not imported: ${listOf([...fields])}`)
  return {
    format: result.format,
    items: result.items.map((item) => (item.collection ? item : { ...item, collection: 'Imported' })),
    leftOut: leftOut.map((line) => line.charAt(0).toUpperCase() + line.slice(1)),
    isPartial: isPartial || notes.length + withoutCode.length + longNames.size > 0,
  }
}

/** Exports also hold links to codes of other kinds, such as those of 8 digits. The vault can't make these. */
function makesCodes(secret: string): boolean {
  for (const read of [parseTotpInput, generateTotp]) {
    try {
      read(secret)
      return true
    } catch {
      // The other one takes some secrets that this one refuses.
    }
  }
  return false
}

const isCutByVault = (name: string) => normaliseCollection(name) !== name.replace(/\s+/g, ' ').trim()

function listOf(names: (string | number)[]): string {
  const more = names.length - MAX_NAMED
  return names.slice(0, MAX_NAMED).map(String).map(drawnName).join(', ') + (more > 0 ? ` and ${more} more` : '')
}

/** Reads UTF-8, and UTF-16 as spreadsheets save it. Another encoding is refused: it would give wrong passwords. */
function decode(bytes: ArrayBuffer): string {
  const [first, second] = new Uint8Array(bytes)
  const isUtf16 = first === 0xff && second === 0xfe
  return new TextDecoder(isUtf16 ? 'utf-16le' : 'utf-8', { fatal: true }).decode(bytes)
}
