/** Reads other password managers' exports on the device, and saves their items in the vault. */
export * from './export-file.ts'
export { importItems } from './import-items.ts'
export { missingItems } from './missing-items.ts'
export type { CsvFormat, ImportResult, RowNote } from './result.ts'
