import { type ImportResult, importExport, MAX_IMPORT_BYTES } from '@orvane-tavra/web-core'

const UNREADABLE = 'We could not read that export. Check that it is a supported CSV or JSON file and try again.'

/**
 * The items of another password manager's export, all of them or none: whoever deletes the export afterwards must not
 * lose what was left out. What is wrong with the file isn't told, since the messages of the importer are for developers.
 */
export async function readExportFile(file: File): Promise<Pick<ImportResult, 'format' | 'items'>> {
  try {
    // A film that was chosen by mistake never gets into the memory.
    if (file.size > MAX_IMPORT_BYTES) throw new Error('the file is too large')
    const text = decode(await file.arrayBuffer())
    const { format, items, skipped, warnings } = importExport(text, { fileName: file.name })
    if (skipped.length + warnings.length > 0) throw new Error('some of the export would be lost')
    return { format, items: items.map((item) => (item.collection ? item : { ...item, collection: 'Imported' })) }
  } catch (error) {
    throw new Error(UNREADABLE, { cause: error })
  }
}

/** Spreadsheets save UTF-16 with its mark. Any other encoding would turn into wrong passwords, so it is refused. */
function decode(bytes: ArrayBuffer): string {
  const [first, second] = new Uint8Array(bytes)
  const isUtf16 = first === 0xff && second === 0xfe
  return new TextDecoder(isUtf16 ? 'utf-16le' : 'utf-8', { fatal: true }).decode(bytes)
}
