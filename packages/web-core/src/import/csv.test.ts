/*
 * Pins down which texts `parseCsv` reads, with their exact records, and which it refuses, with the
 * exact message.
 */
import { expect, it } from 'vitest'
import { parseCsv } from './csv.ts'

// A blank line is a record with one empty field, but a line break at the very end starts no
// further record.
it.each([
  ['nothing', '', []],
  ['fields exactly as written', ' a , b\tc,=1+1,é😀\u0000', [[' a ', ' b\tc', '=1+1', 'é😀\u0000']]],
  ['both kinds of line break', 'a\r\nb\nc', [['a'], ['b'], ['c']]],
  [
    'a last record with and without a line break',
    'a,b\nc,d\n',
    [
      ['a', 'b'],
      ['c', 'd'],
    ],
  ],
  ['blank lines', 'a\n\n\r\nb', [['a'], [''], [''], ['b']]],
  [
    'empty fields at every place',
    ',a,,\n,',
    [
      ['', 'a', '', ''],
      ['', ''],
    ],
  ],
  [
    'quoted commas, quotes and line breaks',
    '"a,b","say ""hi""","1\r\n2\r3"\n""',
    [['a,b', 'say "hi"', '1\r\n2\r3'], ['']],
  ],
  ['nothing but quotes in quotes', '"""",""""""', [['"', '""']]],
])('reads %s', (_what, text, records) => {
  expect([...parseCsv(text)]).toEqual(records)
})

// In `"b""`, the second and third quotes count as one doubled quote, so the search for the closing
// one runs off the end.
it.each([
  ['a quote that never ends', 'a\n"b', 'unterminated quoted field'],
  ['a quote that ends with a doubled one', '"b""', 'unterminated quoted field'],
  ['more text after a quoted field', '"a"b', 'unexpected character after a quoted field'],
  ['a space after a quoted field', '"a" ,b', 'unexpected character after a quoted field'],
  ['a quote within a field', 'a"b', 'unexpected quote in an unquoted field'],
  ['a quote after a space', 'a, "b"', 'unexpected quote in an unquoted field'],
  ['a carriage return alone', 'a\rb', 'bare carriage return'],
  ['a carriage return alone after a quoted field', '"a"\r', 'bare carriage return'],
])('refuses %s', (_what, text, refusal) => {
  // `parseCsv` is a generator: without the spread it would read nothing and so never throw.
  expect(() => [...parseCsv(text)]).toThrow(new Error(`malformed CSV: ${refusal}`))
})
