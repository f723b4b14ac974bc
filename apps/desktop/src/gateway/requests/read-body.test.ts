/*
 * Measures what `readBody` holds on to while a body of 262,144 single-byte chunks is still being
 * read.
 */
import type { IncomingMessage } from 'node:http'
import { Readable } from 'node:stream'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { expect, it } from 'vitest'
import { readBody } from './read-body.ts'

const LENGTH = 2 ** 18

function bytesInUse(): number {
  // The flag only reaches contexts made after it is set, hence the new one.
  setFlagsFromString('--expose-gc')
  runInNewContext('gc')()
  const { heapUsed, external } = process.memoryUsage()
  return heapUsed + external
}

it('keeps only the bytes of a body that comes byte by byte, not the object around each', async () => {
  let kept = 0
  async function* bytes() {
    const before = bytesInUse()
    for (let n = 0; n < LENGTH; n++) yield Buffer.from('a')
    // Gives the reader a turn to take the last chunks. Measuring inside the generator catches
    // `readBody` before it returns, while it still holds everything.
    await nextTurn()
    kept = bytesInUse() - before
  }
  const request = Object.assign(Readable.from(bytes()), { headers: {} }) as unknown as IncomingMessage
  const body = await readBody(request, LENGTH, () => new Error('too large'))
  expect(body.equals(Buffer.alloc(LENGTH, 'a'))).toBe(true)
  // The objects would take over a hundred times the length.
  expect(kept / LENGTH).toBeLessThan(32)
})
