/**
 * Refuses JSON that takes long to parse for its length, since all other requests wait meanwhile.
 *
 * Two things are slow: many tiny values, and many different names of fields. Honest requests have neither. The longest
 * ones give a vault new keys: thousands of records, each with the same few names and with 25 bytes or more for each of
 * its values.
 */
import { ValidationError } from './checks.ts'

/** So few are never slow, however tiny they are. */
export const MAX_TINY_VALUES = 10_000
const MIN_LENGTH_PER_VALUE = 16
/** All records together have some forty. */
const MAX_NAMES = 200

export function assertQuickToParse(json: string, maxTinyValues = MAX_TINY_VALUES): void {
  // Most requests are this short, and then the check would take longer than it could save.
  if (json.length <= maxTinyValues) return
  const maxValues = Math.max(maxTinyValues, json.length / MIN_LENGTH_PER_VALUE)
  const names = new Set<string>()
  let values = 0
  let [textStart, textEnd] = [0, 0]
  for (let position = 0; position < json.length; position++) {
    const sign = json[position]
    if (sign === '"') {
      textStart = position + 1
      textEnd = endOfText(json, textStart)
      position = textEnd
    } else if (sign === ':') {
      names.add(json.slice(textStart, textEnd))
      if (names.size > MAX_NAMES) throw new ValidationError('JSON holds too many different names')
    } else if (sign === ',' || sign === '[' || sign === '{') {
      values++
      if (values > maxValues) throw new ValidationError('JSON holds too many values')
    }
  }
}

/** Returns the position of the quotation mark that ends a text. A backslash escapes the sign after it. */
function endOfText(json: string, start: number): number {
  let position = start
  while (position < json.length && json[position] !== '"') position += json[position] === '\\' ? 2 : 1
  return position
}
