/** Other password managers' exports, read on the device, and the way of their items into the vault. */
export * from './export-file.ts'
export { importItems } from './import-items.ts'
export type { CsvFormat, ImportResult, RowNote } from './result.ts'
