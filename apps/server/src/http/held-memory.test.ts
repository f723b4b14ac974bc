/*
 * Checks which streams are cut off once the bytes recorded for them exceed a limit. Each test
 * makes its own counter with a limit of 100, so small numbers do and no total carries over from
 * one test to the next.
 */
import { once } from 'node:events'
import type { IncomingMessage } from 'node:http'
import { PassThrough } from 'node:stream'
import { expect, it } from 'vitest'
import { countedAs, type KnownCaller } from './callers.ts'
import { createHeldMemory } from './held-memory.ts'

/** Stands for a request or a response. When it is cut off, it is destroyed with an error. */
const aStream = () => new PassThrough().on('error', () => {})

const groupOf = (caller?: KnownCaller) => countedAs({} as IncomingMessage, caller).group

it('beyond the limit the largest stream is cut off, of equally large ones the one that moved least recently', () => {
  const hold = createHeldMemory(100)
  const [slow, moving, late] = [aStream(), aStream(), aStream()]
  hold(slow, 40, 'ada')
  hold(moving, 30, 'ada')
  hold(moving, 40, 'ada')
  hold(late, 20, 'ada')
  expect([slow, moving, late].map((stream) => stream.destroyed)).toEqual([false, false, false])
  // The total was exactly 100, which is still allowed. Now it is 105, and `slow` and `moving` tie
  // at 40. `moving` was recorded again later, so `slow` goes and 65 remain.
  hold(late, 25, 'ada')
  expect([slow, moving, late].map((stream) => stream.destroyed)).toEqual([true, false, false])
})

it.each<[string, KnownCaller | undefined]>([
  ['strangers', undefined],
  ['another person', { kind: 'user', userId: 'eve' }],
  ['the person’s own agent', { kind: 'agent', userId: 'ada', credentialId: 'bot' }],
])('a large stream does not give way to many smaller ones of %s', (_who, caller) => {
  const hold = createHeldMemory(100)
  const large = aStream()
  const small = Array.from({ length: 9 }, aStream)
  hold(large, 30, groupOf({ kind: 'user', userId: 'ada' }))
  for (const stream of small) hold(stream, 10, groupOf(caller))
  // Seven small streams and the large one make 100. The eighth and the ninth each bring 110, and
  // their group holds 80 against 30, so each time its oldest stream goes.
  expect([large, ...small].filter((stream) => stream.destroyed)).toEqual(small.slice(0, 2))
})

it('a closed stream does not count, whether it closed before or after its bytes were recorded', async () => {
  const hold = createHeldMemory(100)
  const gone = aStream().destroy()
  await once(gone, 'close')
  hold(gone, 90, 'ada')
  const leaving = aStream()
  hold(leaving, 90, 'ada')
  leaving.destroy()
  // `hold` added its own 'close' listener before this one, so the 90 bytes are already released
  // when the test goes on.
  await once(leaving, 'close')
  const stream = aStream()
  hold(stream, 90, 'ada')
  expect(stream.destroyed).toBe(false)
})
