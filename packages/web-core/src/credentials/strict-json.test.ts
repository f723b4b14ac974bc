import { expect, it } from 'vitest'
import { cpuMsOf } from '../../../local-agents/test/cpu-time.ts'
import { utf8 } from '../encoding.ts'
import { CredentialReason, CredentialRequestError } from './reasons.ts'
import { parseStrictJson } from './strict-json.ts'
import { refusalOf } from './test/refusal.ts'

const refusalOfReading = (bytes: Uint8Array) => refusalOf(() => parseStrictJson(bytes))
const nested = (levels: number) => '['.repeat(levels) + ']'.repeat(levels)
const listOf = (members: number) => `[${Array(members).fill('1').join()}]`
const padded = (bytes: number) => '1'.padEnd(bytes)

it.each([
  ['a lone number', ' 12 ', 12],
  ['every kind of value', '{"a":[true,false,null,-0.5e1,"b",{},[]]}', { a: [true, false, null, -5, 'b', {}, []] }],
  ['whitespace around everything', '\t{ "a" : [ 1 , 2 ] }\r\n', { a: [1, 2] }],
  ['escapes', String.raw`"\"\\\/\b\f\n\r\t\u00E9"`, '"\\/\b\f\n\r\té'],
  ['a character written as two escapes', String.raw`"\ud83d\uDE00"`, '😀'],
  ['a raw character of two units', '"😀"', '😀'],
  ['keys that differ in case', '{"a":1,"A":2}', { a: 1, A: 2 }],
  ['one key in different objects', '{"a":{"a":1}}', { a: { a: 1 } }],
  ['a number too small for a double', '1e-400', 0],
  ['one byte-order mark', '\uFEFF1', 1],
  ['a byte-order mark inside a text', '"\uFEFF"', '\uFEFF'],
])('reads %s', (_what, text, value) => {
  expect(parseStrictJson(utf8(text))).toEqual(value)
})

it.each([
  ['bytes', padded(65_536), padded(65_537), 'SIZE: JSON input is too large'],
  ['levels', nested(16), nested(17), 'DEPTH: JSON nesting is too deep'],
  ['members', listOf(1024), listOf(1025), 'MEMBER_LIMIT: JSON has too many members'],
])('reads as many %s as allowed, and not one more', (_what, most, tooMany, refusal) => {
  expect(() => parseStrictJson(utf8(most))).not.toThrow()
  expect(refusalOfReading(utf8(tooMany))).toBe(refusal)
})

it('takes other limits, and counts the members of all levels together', () => {
  const document = utf8('{"a":[1,2]}')
  expect(parseStrictJson(document, { maxBytes: 11, maxDepth: 2, maxMembers: 3 })).toEqual({ a: [1, 2] })
  expect(() => parseStrictJson(document, { maxMembers: 2 })).toThrow('too many members')
  expect(() => parseStrictJson(document, { maxDepth: 1 })).toThrow('too deep')
  expect(() => parseStrictJson(document, { maxBytes: 10 })).toThrow('too large')
  // However deep a caller allows, nothing overflows.
  expect(parseStrictJson(utf8(nested(30_000)), { maxDepth: 30_000, maxMembers: 30_000 })).toHaveLength(1)
})

const SYNTAX = 'SYNTAX: JSON syntax is invalid'
const TEXT = 'SYNTAX: JSON string is invalid'
const SURROGATE = 'SYNTAX: JSON string has an unpaired surrogate'
const NUMBER = 'SYNTAX: JSON number is invalid'
const RANGE = 'NUMBER: JSON number is outside the supported range'
const DUPLICATE = 'DUPLICATE_KEY: JSON contains a duplicate key'
const FORBIDDEN = 'FORBIDDEN_KEY: JSON contains a forbidden key'

it.each([
  ['nothing', '', SYNTAX],
  ['whitespace alone', ' \n', SYNTAX],
  ['whitespace that JSON does not know', '\u00A01', SYNTAX],
  ['a second byte-order mark', '\uFEFF\uFEFF1', SYNTAX],
  ['a second value', '1 2', SYNTAX],
  ['words in capitals', 'True', SYNTAX],
  ['what only JavaScript knows', 'NaN', SYNTAX],
  ['a comma before the end of a list', '[1,]', SYNTAX],
  ['a comma before the end of a full list', listOf(1024).replace(']', ',]'), SYNTAX],
  ['a comma before the end of an object', '{"a":1,}', SYNTAX],
  ['a comma without a value before it', '[,1]', SYNTAX],
  ['a missing comma', '[1 2]', SYNTAX],
  ['a missing colon', '{"a" 1}', SYNTAX],
  ['a key without quotes', '{a:1}', SYNTAX],
  ['a closing bracket of the wrong kind', '[1}', SYNTAX],
  ['a list without an end', '[[1]', SYNTAX],
  ['a text without an end', '"a', TEXT],
  ['a text that ends in a backslash', '"a\\', TEXT],
  ['a raw tab in a text', '"\t"', TEXT],
  ['an unknown escape', String.raw`"\x41"`, TEXT],
  ['an escape of three digits', String.raw`"\u123"`, TEXT],
  ['a first surrogate before a letter', String.raw`"\ud83da"`, SURROGATE],
  ['a first surrogate before another one', String.raw`"\ud83d\ud83d"`, SURROGATE],
  ['a first surrogate before a broken escape', String.raw`"\ud83d\u12g4"`, TEXT],
  ['a second surrogate alone', String.raw`"\ude00"`, SURROGATE],
  ['a leading zero', '01', NUMBER],
  ['a minus alone', '-', NUMBER],
  ['a point without digits', '[1.]', NUMBER],
  ['an exponent without digits', '1e+', NUMBER],
  ['a plus sign', '+1', SYNTAX],
  ['a number too large for a double', '[1e400]', RANGE],
  ['a number too far below zero', '-1e400', RANGE],
  ['a key twice', '{"a":1,"b":2,"a":3}', DUPLICATE],
  ['a key twice in two spellings', String.raw`{"a":1,"\u0061":2}`, DUPLICATE],
  ['a reserved key deep inside', '[{"a":{"__proto__":1}}]', FORBIDDEN],
  ['a reserved key in escapes', String.raw`{"\u0063onstructor":1}`, FORBIDDEN],
  ['a reserved key twice', '{"prototype":1,"prototype":1}', FORBIDDEN],
  ['a key twice, then too many levels', `{"a":1,"a":${nested(17)}}`, DUPLICATE],
  ['too many levels, then a key twice', `{"a":${nested(17)},"a":1}`, 'DEPTH: JSON nesting is too deep'],
])('refuses %s', (_what, text, refusal) => {
  expect(refusalOfReading(utf8(text))).toBe(refusal)
})

it.each([
  ['an overlong zero', [0x22, 0xc0, 0x80, 0x22]],
  ['half a character', [0x22, 0xed, 0xa0, 0x80, 0x22]],
  ['a character cut off', [0x22, 0xe2, 0x82]],
])('refuses bytes that are no UTF-8: %s', (_what, bytes) => {
  expect(refusalOfReading(Uint8Array.from(bytes))).toBe('UTF8: JSON input is not valid UTF-8')
})

it('refuses anything but bytes', () => {
  expect(refusalOfReading('{}' as never)).toBe('INVALID_INPUT: JSON input must be UTF-8 bytes')
})

// A document of full size is read in under a millisecond. The bound leaves room for a busy machine, not for a reader
// whose work grows faster than its input.
it.each([
  ['a huge document', new Uint8Array(200_000_000)],
  ['nothing but openings', utf8('['.repeat(65_536))],
  ['nothing but keys', utf8(`{${Array.from({ length: 6000 }, (_, i) => `"${i}":1`).join()}}`)],
  ['escapes up to a broken one', utf8(`"${String.raw`\u0041`.repeat(10_900)}\\"`)],
  ['a number of 64 kB', utf8('9'.repeat(65_536))],
])('refuses %s at next to no cost', async (_what, bytes) => {
  const read = () => expect(refusalOfReading(bytes)).not.toBe('')
  const times = [await cpuMsOf(read), await cpuMsOf(read), await cpuMsOf(read)]
  expect(Math.min(...times)).toBeLessThan(25)
})

it('has 28 reasons for errors, and takes no other', () => {
  expect(Object.keys(CredentialReason)).toHaveLength(28)
  expect(() => new CredentialRequestError('OTHER' as never, 'refused')).toThrow(
    new TypeError('credential error reason is not registered'),
  )
})
