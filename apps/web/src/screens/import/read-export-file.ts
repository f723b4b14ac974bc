import { type ImportResult, importExport, MAX_IMPORT_BYTES } from '@orvane-tavra/web-core'

export interface ReadExport extends Pick<ImportResult, 'format' | 'items'> {
  /** What doesn't come along, a line for each kind of it. */
  leftOut: string[]
  /** Whether rows are missing, or custom fields. Then somebody has to agree before the rest is saved. */
  isPartial: boolean
}

/** Long enough for most exports, short enough to be read. */
const MAX_NAMED = 50

/**
 * The items of another password manager's export, and what can't be made into items: whoever deletes the export
 * afterwards has to know what was left out.
 */
export async function readExportFile(file: File): Promise<ReadExport> {
  // A film that was chosen by mistake never gets into the memory.
  if (file.size > MAX_IMPORT_BYTES) throw new Error('the file is too large')
  const text = decode(await file.arrayBuffer())
  const fields = new Set<string>()
  const result = importExport(text, { fileName: file.name, onLeftOut: (name) => fields.add(name) })
  const notes = [...result.skipped, ...result.warnings]
  const leftOut = Array.from(
    Map.groupBy(notes, ({ reason }) => reason),
    ([reason, rows]) => `${reason}: ${rows.length === 1 ? 'row' : 'rows'} ${listOf(rows.map(({ row }) => row))}`,
  )
  if (fields.size > 0) leftOut.push(`other fields not imported: ${listOf([...fields])}`)
  return {
    format: result.format,
    items: result.items.map((item) => (item.collection ? item : { ...item, collection: 'Imported' })),
    leftOut: leftOut.map((line) => line.charAt(0).toUpperCase() + line.slice(1)),
    isPartial: notes.length > 0,
  }
}

function listOf(names: (string | number)[]): string {
  const more = names.length - MAX_NAMED
  return names.slice(0, MAX_NAMED).join(', ') + (more > 0 ? ` and ${more} more` : '')
}

/** Spreadsheets save UTF-16 with its mark. Any other encoding would turn into wrong passwords, so it is refused. */
function decode(bytes: ArrayBuffer): string {
  const [first, second] = new Uint8Array(bytes)
  const isUtf16 = first === 0xff && second === 0xfe
  return new TextDecoder(isUtf16 ? 'utf-16le' : 'utf-8', { fatal: true }).decode(bytes)
}
