export type PassportMode = 'allowed' | 'ask' | 'never'

/** The owner's rule for one item or vault and one install of an agent. */
export interface PassportRow {
  targetType: 'item' | 'vault'
  targetId: string
  operation: 'USE'
  mode: PassportMode
}

type RowKeyFields = Pick<PassportRow, 'targetType' | 'targetId' | 'operation'>

/** Client and server have to sort alike, wherever they run: rows in another order would look like a change. */
const { compare } = new Intl.Collator('en')

/** A passport has one row at most with the same key. */
export function passportRowKey({ targetType, targetId, operation }: RowKeyFields): string {
  return `${targetType}:${targetId}:${operation}`
}

/** Returns the rows in the order in which passports are stored. */
export function sortPassportRows<Row extends RowKeyFields>(rows: readonly Row[]): Row[] {
  return rows
    .map((row) => ({ row, key: passportRowKey(row) }))
    .sort((a, b) => compare(a.key, b.key))
    .map(({ row }) => row)
}
