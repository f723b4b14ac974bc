/**
 * Reading an answer as JSON, whoever has sent it.
 *
 * A few kilobytes can unpack to millions of lists within each other. These take so much memory that the page ends, and
 * with it what the person has typed. The length alone says nothing: a large vault comes in one answer of 400 MB. But its
 * texts are long, and nothing in it is nested deeply.
 */

/** An honest answer has fewer than 70. */
const MAX_DEPTH = 1000
/** So many are never too much, however short they are. */
const MAX_SHORT_VALUES = 1_000_000
/** On average. Those of a vault are longer: keys, ids and encrypted texts. */
const MIN_LENGTH_PER_VALUE = 16

const [QUOTE, COMMA, OPEN_LIST, BACKSLASH, CLOSE_LIST, OPEN_OBJECT, CLOSE_OBJECT] = [34, 44, 91, 92, 93, 123, 125]

export interface AnswerBody {
  json(): Promise<unknown>
  /** Missing where a transport brings only what it has parsed itself. */
  text?(): Promise<string>
}

/** Fails with a `SyntaxError` when the answer is no JSON, or none that a server of ours would send. */
export async function readAnswer(response: AnswerBody): Promise<unknown> {
  if (!response.text) return response.json()
  const json = await response.text()
  assertParsable(json)
  return JSON.parse(json)
}

function assertParsable(json: string) {
  const maxValues = Math.max(MAX_SHORT_VALUES, json.length / MIN_LENGTH_PER_VALUE)
  let values = 0
  let depth = 0
  for (let position = 0; position < json.length; position++) {
    const sign = json.charCodeAt(position)
    if (sign === QUOTE) {
      position = endOfText(json, position + 1)
    } else if (sign === COMMA || sign === OPEN_LIST || sign === OPEN_OBJECT) {
      values++
      if (sign !== COMMA) depth++
      if (values > maxValues || depth > MAX_DEPTH) throw new SyntaxError('JSON holds too much for its length')
    } else if (sign === CLOSE_LIST || sign === CLOSE_OBJECT) {
      depth--
    }
  }
}

/** Returns the position of the quotation mark that ends a text. One behind an odd number of backslashes is part of it. */
function endOfText(json: string, start: number): number {
  // Searching is many times faster than looking at each sign, and nearly all of a vault is in its texts.
  let end = json.indexOf('"', start)
  while (end !== -1) {
    let firstBackslash = end
    while (json.charCodeAt(firstBackslash - 1) === BACKSLASH) firstBackslash--
    if ((end - firstBackslash) % 2 === 0) return end
    end = json.indexOf('"', end + 1)
  }
  return json.length
}
