/*
 * Pins down the edges of the basic checks in checks.ts: which values pass, which are refused, and
 * the exact words of several refusals. Tables of values cover the simple forms, and very long or
 * very deep input shows that the checks stay usable at those sizes.
 */
import { expect, it } from 'vitest'
import {
  assertGeneration,
  assertKeyId,
  assertOpaqueId,
  assertRevision,
  assertShallow,
  isBase64,
  rejectUnexpected,
  ValidationError,
} from './checks.ts'

/**
 * A million is a multiple of four, so this text needs no padding.
 */
const MEGABYTE = 'A'.repeat(1_000_000)

// Several refused texts, such as "ab=c" and "abc" with a line feed, are four characters long. They
// get past the length test and fail only on what follows the first character outside the alphabet.
it.each([
  ['the empty text', '', true],
  ['no padding', 'ab+/', true],
  ['one sign of padding', 'abc=', true],
  ['two signs of padding', 'ab==', true],
  ['three signs of padding', 'a===', false],
  ['padding in the middle', 'ab=c', false],
  ['a length that is no multiple of four', 'abcde', false],
  ['the URL alphabet', 'ab-_', false],
  ['a line feed at the end', 'abc\n', false],
  ['a list that reads as base64', ['abcd'], false],
  ['a megabyte', MEGABYTE, true],
  ['a megabyte with one wrong character at its end', `${MEGABYTE.slice(1)}!`, false],
])('base64: %s', (_case, value, expected) => {
  expect(isBase64(value)).toBe(expected)
})

it.each(['a', 'x'.repeat(128), 'personal-7f.A_b:c', '__proto__', 'constructor'])('accepts the opaque id %s', (id) => {
  expect(() => assertOpaqueId(id, 'vaultId')).not.toThrow()
})

// The list holding "a" would read as a valid id if a pattern turned it into text, so the type must
// be tested first.
it.each(['', 'x'.repeat(129), 'a/b', 'a b', 'é', 'a\n', 7, null, ['a']])('refuses %j as an opaque id', (id) => {
  expect(() => assertOpaqueId(id, 'vaultId')).toThrow('vaultId must be an opaque id')
})

// 2 ** 53 is the first whole number beyond the safe range.
it.each([0, -1, 1.5, 2 ** 53, '1', null, undefined, [1]])('refuses %j as a revision and as a generation', (value) => {
  expect(() => assertRevision(value)).toThrow('revision must be a positive safe integer')
  expect(() => assertGeneration(value)).toThrow('generation must be a positive safe integer')
})

it('accepts the largest safe integer as a revision', () => {
  expect(() => assertRevision(2 ** 53 - 1)).not.toThrow()
})

it('takes key ids in lower-case hexadecimal digits only', () => {
  expect(() => assertKeyId(`sha256:${'a1'.repeat(32)}`)).not.toThrow()
  expect(() => assertKeyId(`sha256:${'A1'.repeat(32)}`)).toThrow('keyId is invalid')
  expect(() => assertKeyId(`sha256:${'a1'.repeat(33)}`, 'signerKeyId')).toThrow('signerKeyId is invalid')
})

// JSON.parse makes "__proto__" a field of its own, where an object literal would set the prototype
// instead.
it.each([
  ['three fields in the order they arrived', { zeta: 1, kind: 1, note: 1, alpha: 1 }, 'zeta, note, alpha'],
  ['a field that names the prototype', JSON.parse('{"__proto__": {"kind": 1}}'), '__proto__'],
  ['a field that every object inherits', { constructor: 1 }, 'constructor'],
  ['a text by its positions', 'ab', '0, 1'],
  ['a list by its positions', [7], '0'],
])('names unexpected fields: %s', (_case, record, names) => {
  expect(() => rejectUnexpected(record, ['kind'])).toThrow(new ValidationError(`unexpected record fields: ${names}`))
})

// Only the first 1000 characters are looked at, hence positions 0 to 999.
it('names the first positions of a text that is as long as a whole body', () => {
  expect(() => rejectUnexpected('a'.repeat(60_000_000), [])).toThrow(/^unexpected record fields: 0, 1, .*, 999$/)
})

// Null and undefined are treated as an object without fields, and numbers and booleans have none.
it.each([null, undefined, 5, true, {}, { kind: 1 }])('finds no unexpected field in %j', (record) => {
  expect(() => rejectUnexpected(record, ['kind'])).not.toThrow()
})

// Each repeat opens an object and a list, so it adds two levels. nested(64) uses up the limit
// exactly, and one object around it makes 65.
it('refuses JSON that would exhaust the stack when it is written out again', () => {
  const nested = (levels: number) => JSON.parse(`${'{"a":['.repeat(levels / 2)}${']}'.repeat(levels / 2)}`)
  expect(() => assertShallow(nested(40_000))).toThrow('JSON is nested too deeply')
  expect(() => assertShallow({ record: nested(64) })).toThrow('JSON is nested too deeply')
  expect(() => assertShallow(nested(64))).not.toThrow()
})
