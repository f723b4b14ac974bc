import { expect, it } from 'vitest'
import { finish } from '../lib/steps.ts'
import { parseLargeJson } from './large-json.ts'

const parse = (text: string) => finish(parseLargeJson(Buffer.from(text)))
const records = Array.from({ length: 20_000 }, (_, n) => ({
  id: `é-${n}`,
  text: '",]}[{\\"'.repeat(20),
  list: [n, [n]],
}))

it.each<[string, unknown]>([
  ['a long list within others', { plan: { before: [1], items: records, after: [{ x: [] }] }, last: null }],
  ['two long lists', [records, { more: records }]],
  ['a long list in a long list', [records, records, 'end']],
  ['a short text', { a: '[', b: [] }],
  ['a list with a strange name', JSON.parse(`{"__proto__":${JSON.stringify(records)}}`)],
])('reads %s as JSON.parse does, in several steps', (_about, value) => {
  expect(parse(JSON.stringify(value, null, 1))).toEqual(value)
  const steps = [...parseLargeJson(Buffer.from(JSON.stringify(value)))]
  expect(steps.length > 3).toBe(JSON.stringify(value).length > 1000)
})

const long = JSON.stringify(records)
it.each([
  ['a comma too many', `${long.slice(0, -1)},]`],
  ['a list that ends as an object', `${long.slice(0, -1)}}`],
  ['a list that never ends', long.slice(0, -1)],
  ['something after its end', `${long}]`],
  ['two values without a comma', `[${long}${long}]`],
])('refuses %s', (_about, text) => {
  expect(() => parse(text)).toThrow('invalid JSON')
})

it('refuses what is nested too deeply, within a long list and around it', () => {
  const deep = '['.repeat(100) + ']'.repeat(100)
  for (const text of [`[${deep},${long.slice(1)}`, `{"a":${deep},"b":${long}}`]) {
    expect(() => parse(text)).toThrow('JSON is nested too deeply')
  }
})
