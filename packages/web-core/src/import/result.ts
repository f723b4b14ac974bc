import { type ItemPayload, textOf } from '../item-types/index.ts'

export type CsvFormat =
  'bitwarden-csv' | 'proton-pass-csv' | '1password-csv' | 'apple-csv' | 'chrome-csv' | 'generic-csv'

/** Says of one row what became of it. Rows are counted as records, the header being the first. */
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

/** Told the name of a column or field each time that an item comes without what it held. */
export type OnLeftOut = (name: string) => void

/** Says no more than that something wasn't set. */
const NOTHING = ['', '0', 'false', '[]', '{}']

/** Tells which fields of an entry hold something that isn't among what was kept, under whatever name. */
export function tellLeftOut(entry: Iterable<[string, unknown]>, kept: unknown[], onLeftOut: OnLeftOut): void {
  const known = new Set([...NOTHING, ...kept.map((value) => textOf(value).trim())])
  for (const [name, value] of entry) {
    if (!known.has(textOf(value).trim())) onLeftOut(name)
  }
}

export const MAX_DATA_ROWS = 10_000

export function assertRowCount(rows: readonly unknown[]): void {
  if (rows.length > MAX_DATA_ROWS) throw new Error('import exceeds the 10,000 data rows limit')
}
