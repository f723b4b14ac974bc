/*
 * Compares the stepwise parser with `JSON.parse`, which is the measure for both values and
 * refusals. Long inputs show that the work is really divided, a small text damaged in every place
 * covers the syntax, and the last table covers the limits that the parser adds.
 */
import { expect, it } from 'vitest'
import { finish } from '../lib/steps.ts'
import { parseLargeJson } from './large-json.ts'

/**
 * The text is full of quotes, brackets and backslashes, which must not be taken for structure
 * while the parser is inside a string.
 */
const records = Array.from({ length: 20_000 }, (_, n) => ({
  id: `é-${n}`,
  text: '",]}[{\\"'.repeat(20),
  list: [n, [n]],
}))

it.each<[string, unknown]>([
  ['a long list', records],
  ['long and short lists', { plan: { before: [1], items: records, after: [{ x: [] }], more: records }, last: null }],
  ['a list with a strange name', JSON.parse(`{"__proto__":${JSON.stringify(records)}}`)],
])('reads %s as JSON.parse does, in several steps', (_about, value) => {
  const body = Buffer.from(JSON.stringify(value, null, 1))
  expect(finish(parseLargeJson(body))).toEqual(value)
  // The texts alone take 220 bytes a record, 4.4 MB in all, so steps of 200,000 bytes yield more
  // than 20 times.
  expect([...parseLargeJson(body)].length).toBeGreaterThan(10)
})

it('reads or refuses every text as JSON.parse does, wherever something is missing, twice there or damaged', () => {
  const text = Buffer.from(
    '{"a":[1,[2,{"b":[]}],"],[\\"é\\\\"] , "[0]":[ ],"c":{"a":[{},[[3]]],"__proto__":[0,null]},"a":["\\u005b",-1e2]}',
  )
  const signs = [...'[]{},:"\\ 0', Buffer.from([0xe2])].map((sign) => Buffer.from(sign))
  for (let position = 0; position <= text.length; position++) {
    for (const sign of [Buffer.alloc(0), ...signs]) {
      // The three ends insert the sign, put it in place of one byte, or drop everything after it.
      // With the empty sign they leave the text as it is, delete a byte, or cut it short.
      for (const rest of [position, position + 1, text.length]) {
        const odd = Buffer.concat([text.subarray(0, position), sign, text.subarray(rest)])
        // A step of 1 makes nearly every comma in an outer list end a part, so a short text passes
        // through all the joins.
        expect(
          outcome(() => finish(parseLargeJson(odd, 1))),
          `${odd}`,
        ).toEqual(outcome(() => JSON.parse(`${odd}`)))
      }
    }
  }
})

/** As text, in which the order of names and one called "__proto__" count too. */
function outcome(parse: () => unknown) {
  try {
    return JSON.stringify(parse())
  } catch {
    return 'refused'
  }
}

const long = JSON.stringify(records)
const deep = '['.repeat(100) + ']'.repeat(100)
it.each([
  ['a list that never ends', long.slice(0, -1), 'invalid JSON'],
  ['deep nesting in a long list', `[${deep},${long.slice(1)}`, 'JSON is nested too deeply'],
  ['deep nesting around it', `{"a":${deep},"b":${long}}`, 'JSON is nested too deeply'],
  // Parsed in one step, these would hold everybody up.
  ['a long element', `[1,${long}]`, 'a part of the JSON is too long'],
  ['a long text', JSON.stringify('x'.repeat(3_000_000)), 'a part of the JSON is too long'],
  ['much around short lists', `{${'"a":[],"b":{},'.repeat(200_000)}"c":1}`, 'a part of the JSON is too long'],
])('refuses %s', (_about, text, refusal) => {
  expect(() => finish(parseLargeJson(Buffer.from(text)))).toThrow(refusal)
})
