/*
 * Checks the reader of request bodies from both sides. What it accepts must equal the result of
 * `JSON.parse` on the same text, so being strict changes no value. What it refuses ends in one and
 * the same error, whichever step has noticed it, since the reader catches what is thrown inside
 * it.
 */
import { expect, it } from 'vitest'
import { MAX_NODES, parseStrictJsonBody } from './strict-json.ts'

/**
 * The braces are the first level, so the last of 128 lists opens at depth 128, which is still
 * allowed. The last of 129 opens at depth 129 and is refused.
 */
const nested = (depth: number) => `{"a":${'['.repeat(depth)}${']'.repeat(depth)}}`

it.each([
  ['members with special names', '{"__proto__":{"constructor":1},"constructor":2,"toJSON":3}'],
  ['the same name in several objects', '{"a":{"a":[{"a":1},{"a":1}]}}'],
  ['colons, quotation marks and backslashes in texts', String.raw`{"\":":"\\","b:\\\"":"\":\"","c":":"}`],
  ['a character written as two escapes', String.raw`{"\ud83d\ude00":"\uD83D\uDE00","a":"\\ud83d"}`],
  ['white space', ' \t\r\n{ "a" : [ 1 , -0.5e+3 ] } '],
  ['128 levels below the outermost', nested(128)],
])('reads %s', (_what, json) => {
  expect(parseStrictJsonBody(Buffer.from(json))).toStrictEqual(JSON.parse(json))
})

// A repeated name shows in the numbers: the first text has three colons, but two members are left
// after parsing.
it.each([
  ['a member that stands there twice', '{"a":1,"b":2,"a":1}'],
  ['one that is spelled in two ways', String.raw`{"a":1,"\u0061":2}`],
  ['one named "__proto__" twice', '{"__proto__":1,"__proto__":1}'],
  ['one twice in an object within', '{"a":[{"b":{"c":1,"c":{"d":1}}}]}'],
  ['the first half of a character', String.raw`{"a":"\ud83d😀"}`],
  ['the second half of a character', String.raw`{"a":"\ude00"}`],
  ['half a character in a name', String.raw`{"\ud83d":1}`],
  ['129 levels below the outermost', nested(129)],
  ['half a million levels', nested(MAX_NODES)],
  ['too many values', `{"a":[0${',0'.repeat(MAX_NODES)}]}`],
  ['a byte order mark', '\ufeff{}'],
  ['bytes that are no UTF-8', Buffer.from([...Buffer.from('{"a":"'), 0xff, ...Buffer.from('"}')])],
  ['a tab in a text', '{"a":"\t"}'],
  ['a comma too many', '{"a":1,}'],
  ['a zero at the front', '{"a":01}'],
  ['something after the object', '{}{}'],
  ['a list', '[]'],
  ['null', 'null'],
  ['nothing', ''],
])('refuses %s', (_what, json) => {
  expect(() => parseStrictJsonBody(Buffer.from(json))).toThrow(
    expect.objectContaining({ status: 400, code: 'invalid_json' }),
  )
})
