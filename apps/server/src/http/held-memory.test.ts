import { once } from 'node:events'
import { PassThrough } from 'node:stream'
import { expect, it } from 'vitest'
import { createHeldMemory } from './held-memory.ts'

/** Requests as they are held: those that give way are destroyed. */
const aStream = () => new PassThrough().on('error', () => {})

it('beyond the limit the largest gives way, of equal ones the one that has not moved for longest', () => {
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

it('nothing counts that is closed, before or after it was held', async () => {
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
