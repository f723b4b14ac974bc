import { type ItemPayload, textOf } from '../item-types/index.ts'

export type CsvFormat =
  'bitwarden-csv' | 'proton-pass-csv' | '1password-csv' | 'apple-csv' | 'chrome-csv' | 'generic-csv'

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

/** Called with the name of a column or field each time that an item is imported without its content. */
export type OnLeftOut = (name: string) => void

/** Values that only say that something isn't set. */
const UNSET_VALUES = ['', '0', 'false', '[]', '{}']

/** Reports each field of an entry whose value isn't among the kept values, whatever names those are kept under. */
export function reportLeftOut(entry: Iterable<[string, unknown]>, kept: unknown[], onLeftOut: OnLeftOut): void {
  const known = new Set([...UNSET_VALUES, ...kept.map((value) => textOf(value).trim())])
  for (const [name, value] of entry) {
    if (!known.has(textOf(value).trim())) onLeftOut(name)
  }
}

export const MAX_DATA_ROWS = 10_000

export function assertRowCount(rows: readonly unknown[]): void {
  if (rows.length > MAX_DATA_ROWS) throw new Error('import exceeds the 10,000 data rows limit')
}
