import type { ItemPayload } from '../item-types/index.ts'

export type CsvFormat =
  'bitwarden-csv' | 'lastpass-csv' | 'proton-pass-csv' | '1password-csv' | 'apple-csv' | 'chrome-csv' | 'generic-csv'

/** Why a row was skipped or imported in part. Rows are numbered by record, not by line; the header is row 1. */
export interface RowNote {
  row: number
  reason: string
}

export interface ImportResult {
  format: CsvFormat | 'json'
  items: ItemPayload[]
  /** Rows that were not imported. */
  skipped: RowNote[]
  /** Rows that were imported without some of their content. */
  warnings: RowNote[]
}

export const MAX_DATA_ROWS = 10_000

export function assertRowCount(rows: readonly unknown[]): void {
  if (rows.length > MAX_DATA_ROWS) throw new Error('import exceeds the 10,000 data rows limit')
}
