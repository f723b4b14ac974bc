/*
 * Checks which shape an address is reduced to, that the memory compares addresses by that shape
 * alone, and which page texts count as the result of a change.
 */
import { expect, it } from 'vitest'
import { changePattern, createChangeMemory, looksLikeChangeResult } from './change-memory.ts'

// Query keys are put in lower case, sorted and kept once, and the "?" stays even without a query.
// The date remains as it is: its 10 characters are too few for the 12 that digits and hyphens need
// to become ":t".
it.each([
  ['https://H.example:444/Orders/12345/cancel?id=1&Token=2&id=3', 'h.example:444/orders/:n/cancel?id&token'],
  ['https://h.example/2f1e0c9a-1b2c-4d3e-8f4a-5b6c7d8e9f00', 'h.example/:t?'],
  ['https://h.example/2024-01-01', 'h.example/2024-01-01?'],
  ['https://h.example', 'h.example/?'],
  ['no address', null],
])('gives %s the shape %s', (address, shape) => {
  expect(changePattern(address)).toBe(shape)
})

it('knows other addresses of the same shape again', () => {
  const memory = createChangeMemory()
  expect(memory.add('https://h.example/items/12/archive?from=list')).toBe(true)
  expect(memory.has('https://h.example/items/7/archive?from=start')).toBe(true)
  expect(memory.has('https://h.example/items/7')).toBe(false)
  expect([memory.add('no address'), memory.has('no address'), memory.size()]).toEqual([false, false, 1])
})

it.each(['Done', 'Success!', 'Successfully saved', 'Payment successful', 'Canceled', 'Cancelled', 'Order\nplaced'])(
  'takes "%s" for the result of a change',
  (text) => {
    expect(looksLikeChangeResult(text)).toBe(true)
    // The filler is 2000 characters long, so the text begins just behind the part that is
    // searched.
    expect(looksLikeChangeResult(`${'. '.repeat(1000)}${text}`)).toBe(false)
  },
)

// "successful" counts only after "payment"; "success" alone must end there or go on as
// "successfully".
it('takes "Upload successful" for none', () => {
  expect(looksLikeChangeResult('Upload successful')).toBe(false)
})
