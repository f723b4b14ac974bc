/*
 * Tries `readAnswer` from both sides of its limits: large but honest JSON comes back unchanged,
 * while countless short values or deep nesting end in a refusal.
 */
import { expect, it } from 'vitest'
import { readAnswer } from './read-answer.ts'

it.each([
  ['a full log', Array(900_000).fill(1)],
  ['a text full of brackets', ['['.repeat(5000), `"${'[{'.repeat(5000)}`, `\\"${'[{'.repeat(5000)}\\`, '{']],
  ['a note in a note in a note', JSON.parse(`${'{"a":['.repeat(40)}${']}'.repeat(40)}`)],
  [
    'many records',
    Array.from({ length: 100_000 }, (_, n) => ({ id: `${n}`.padStart(30, '0'), revision: 1, items: [] })),
  ],
])('reads %s', async (_about, value) => {
  const json = JSON.stringify(value)
  expect(JSON.stringify(await readAnswer(new Response(json))) === json).toBe(true)
})

// The third case is refused only if the escaped quotation mark stays part of its text. If the text
// ended there, each later pair of marks would enclose `,[` and hide the nesting.
it.each([
  ['lists within each other', '['.repeat(60_000_000)],
  ['objects within each other', '{"a":'.repeat(12_000_000)],
  ['levels behind a long text', `["${'a'.repeat(1_000_000)}\\"",${'["",'.repeat(1001)}`],
  ['countless empty texts', `[${'"",'.repeat(20_000_000)}""]`],
])('refuses %s, which would take more memory than a page has', async (_about, json) => {
  await expect(readAnswer({ json: async () => null, text: async () => json })).rejects.toThrow(
    'too much for its length',
  )
})
