/**
 * Lists of records as JSON text, in pieces between which other work may run.
 *
 * Other people decide how long some lists are. So no list is read or sent in one go.
 */
import { PIECE_LENGTH } from '../change-feed.ts'

/** How many rows a list's query returns at once. Even the largest records then make no piece much longer than others. */
export const ROWS_AT_ONCE = 50

export interface ListedRow {
  id: string
  record_json: string
}

/** `rowsAfter` returns the next rows after an id, in the order of their ids. */
export function* rowsInParts(rowsAfter: (id: string) => ListedRow[]): Generator<ListedRow[], void> {
  for (let rows = rowsAfter(''); rows.length > 0; rows = rowsAfter(rows.at(-1)!.id)) yield rows
}

/** Rows that change between two pieces are sent as they are by then. */
export function* recordListText(parts: Iterable<ListedRow[]>): Generator<string, void> {
  let text = '{"records":['
  let separator = ''
  for (const rows of parts) {
    for (const { record_json } of rows) {
      text += separator + record_json
      separator = ','
    }
    if (text.length >= PIECE_LENGTH) {
      yield text
      text = ''
    }
  }
  yield `${text}]}`
}

/** Returns the records of such a text. */
export function recordsOf<Entity>(pieces: Iterable<string>): Entity[] {
  return JSON.parse([...pieces].join('')).records
}
