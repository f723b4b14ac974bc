import { once } from 'node:events'
import { PassThrough } from 'node:stream'
import { expect, it } from 'vitest'
import { createHeldMemory } from './held-memory.ts'

/** Stands for a request or a response. When it is cut off, it is destroyed with an error. */
const aStream = () => new PassThrough().on('error', () => {})

it('beyond the limit the largest stream is cut off, of equally large ones the one that moved least recently', () => {
  const hold = createHeldMemory(100)
  const [slow, moving, late] = [aStream(), aStream(), aStream()]
  hold(slow, 40)
  hold(moving, 30)
  hold(moving, 40)
  hold(late, 20)
  expect([slow, moving, late].map((stream) => stream.destroyed)).toEqual([false, false, false])
  hold(late, 25)
  expect([slow, moving, late].map((stream) => stream.destroyed)).toEqual([true, false, false])
})

it.each([
  ['strangers', undefined],
  ['another person', 'eve'],
])('a large stream does not give way to many smaller ones of %s', (_who, userId) => {
  const hold = createHeldMemory(100)
  const large = aStream()
  const small = Array.from({ length: 9 }, aStream)
  hold(large, 30, 'ada')
  for (const stream of small) hold(stream, 10, userId)
  expect([large, ...small].filter((stream) => stream.destroyed)).toEqual(small.slice(0, 2))
})

it('a closed stream does not count, whether it closed before or after its bytes were recorded', async () => {
  const hold = createHeldMemory(100)
  const gone = aStream().destroy()
  await once(gone, 'close')
  hold(gone, 90)
  const leaving = aStream()
  hold(leaving, 90)
  leaving.destroy()
  await once(leaving, 'close')
  const stream = aStream()
  hold(stream, 90)
  expect(stream.destroyed).toBe(false)
})
