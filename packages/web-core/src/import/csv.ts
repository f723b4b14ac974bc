/** Far more than any export has. Millions of columns would hold up the page for seconds. */
const MAX_COLUMNS = 10_000

/**
 * Yields the records of a CSV text. It follows RFC 4180 strictly, except that a bare line feed ends a record too.
 * Fields are taken exactly as written.
 */
export function* parseCsv(text: string): Generator<string[], void> {
  let at = 0

  function readRecord(): string[] {
    const fields = [readField()]
    while (text[at] === ',') {
      at++
      fields.push(readField())
      if (fields.length > MAX_COLUMNS) throw new Error('unsupported CSV headers')
    }
    if (text[at] === '\r' && text[++at] !== '\n') throw new Error('malformed CSV: bare carriage return')
    at++
    return fields
  }

  function readField(): string {
    if (text[at] === '"') return readQuotedField()
    const start = at
    while (at < text.length && !isSpecial(text.charCodeAt(at))) at++
    if (text[at] === '"') throw new Error('malformed CSV: unexpected quote in an unquoted field')
    return text.slice(start, at)
  }

  function readQuotedField(): string {
    const start = at + 1
    at = text.indexOf('"', start)
    while (at !== -1 && text[at + 1] === '"') at = text.indexOf('"', at + 2)
    if (at === -1) throw new Error('malformed CSV: unterminated quoted field')
    const field = text.slice(start, at).replaceAll('""', '"')
    at++
    if (at < text.length && !/[,\r\n]/.test(text[at]!)) {
      throw new Error('malformed CSV: unexpected character after a quoted field')
    }
    return field
  }

  while (at < text.length) yield readRecord()
}

/** A comma, a line break or a double quote. */
function isSpecial(code: number): boolean {
  return code === 0x2c || code === 0x0a || code === 0x0d || code === 0x22
}
